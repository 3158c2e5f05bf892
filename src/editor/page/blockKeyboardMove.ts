/*
 * Runs the move from the handle's own key events. The list of ids and the starting index are fixed
 * at pickup; the keys change only the target index, and the page stays as it is until the end,
 * when dropBlock gets the place that the line showed. Each step is also announced, so the move can
 * be followed without seeing the line.
 */
import { createDropLine } from './blockDrag';
import type { EditorContextValue } from './EditorContext';

/**
 * Moves a block without a pointer: after Space on its handle the arrow keys choose the place, Space or Enter puts the
 * block there, Escape or leaving the handle gives up.
 */
export function moveBlockByKeyboard(blockId: string, handle: HTMLElement, context: EditorContextValue): void {
  const { editor, operations, announce } = context;
  const list = handle.closest<HTMLElement>('.block-editor-container');
  const ids = editor.store.order();
  const from = ids.indexOf(blockId);
  if (!list || from === -1 || !editor.mayEdit()) return;

  const line = createDropLine(list);
  const listening = new AbortController();
  editor.store.pinControls(blockId);
  let to = from;

  // The ids still include the block itself, so the side depends on the direction: in a, b, c, b
  // goes to index 2 below c, but to index 0 above a.
  const place = () => {
    const besideId = ids[to] ?? blockId;
    return { besideId, placement: to > from ? ('below' as const) : ('above' as const) };
  };
  const show = () => {
    const { besideId, placement } = place();
    const element = document.getElementById(`block-${besideId}`);
    element?.scrollIntoView({ block: 'nearest' });
    const rect = element?.getBoundingClientRect();
    if (rect) line.show((placement === 'above' ? rect.top : rect.bottom) - list.getBoundingClientRect().top);
    announce(`Position ${to + 1} of ${ids.length}`);
  };

  const end = (drop: boolean) => {
    // Listening stops first, since moving the focus later blurs the handle, which would call this
    // again and announce that nothing moved.
    listening.abort();
    line.remove();
    editor.store.pinControls(null);
    const { besideId, placement } = place();
    if (!drop || !operations.dropBlock(blockId, besideId, placement)) {
      announce('The block stays where it was');
      return;
    }
    // The caret goes back into the text, where a key must not act on all that moved.
    operations.clearBlockSelection();
    announce(`Moved to position ${to + 1} of ${ids.length}`);
    editor.returnToBlock(blockId);
  };

  // Home and End overshoot and are clamped: with 5 blocks at index 3, Home gives -2, so 0, and End
  // gives 8, so 4.
  const steps: Readonly<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1, Home: -ids.length, End: ids.length };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = steps[event.key];
    if (step === undefined && !['Escape', 'Enter', ' '].includes(event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    if (step === undefined) {
      end(event.key !== 'Escape');
      return;
    }
    to = Math.min(Math.max(to + step, 0), ids.length - 1);
    show();
  };
  const { signal } = listening;
  handle.addEventListener('keydown', onKeyDown, { signal, capture: true });
  handle.addEventListener('blur', () => end(false), { signal });
  announce('Block picked up. Choose its place with the arrow keys, then press Space. Escape leaves it where it was.');
}
