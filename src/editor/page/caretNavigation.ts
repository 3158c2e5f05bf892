import { leaveCaretHint } from '../text/caretHints';
import type { CaretMove, CaretNavigator } from '../text/editing';
import type { PageEditor } from './pageEditor';

/** Every place in the page where text is shown or written, in document order. */
const TEXT_PLACES = '[data-rich-text-display], .rich-text-editor, [data-field-text]';

function hasBox(element: HTMLElement): boolean {
  return element.getClientRects().length > 0;
}

/** The nearest text before or after an element that is a text itself, or a block without one. */
function neighbourOf(element: HTMLElement, list: HTMLElement, step: 1 | -1): HTMLElement | null {
  const wanted = step === 1 ? Node.DOCUMENT_POSITION_FOLLOWING : Node.DOCUMENT_POSITION_PRECEDING;
  const places = Array.from(list.querySelectorAll<HTMLElement>(TEXT_PLACES));
  const isBeyond = (place: HTMLElement) =>
    !element.contains(place) && (element.compareDocumentPosition(place) & wanted) !== 0 && hasBox(place);
  return (step === 1 ? places.find(isBeyond) : places.findLast(isBeyond)) ?? null;
}

/** The arrow keys' way from one block's text into the next one's. */
export function createCaretNavigator(editor: PageEditor): CaretNavigator {
  return ({ element, direction, x }: CaretMove) => {
    const list = element.closest<HTMLElement>('.block-editor-container');
    if (!list || editor.isLocked) return false;
    const neighbour = neighbourOf(element, list, direction === 'up' || direction === 'left' ? -1 : 1);
    const block = neighbour?.closest<HTMLElement>('[data-block-id]');
    if (!neighbour || !block?.dataset.blockId) return false;
    if (direction === 'right') leaveCaretHint(block, { offset: 0 });
    else if (direction === 'left') leaveCaretHint(block, { offset: Number.MAX_SAFE_INTEGER });
    else leaveCaretHint(block, { direction, x });
    editor.store.setActive(block.dataset.blockId);
    return true;
  };
}
