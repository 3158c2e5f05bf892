import { createBlockOfType, isSplittableTextBlock } from '../../shared/blocks/blocks';
import { caretAt } from '../../shared/blocks/textSelection';
import { insertBlock } from '../model/blockLists';
import { leaveCaretHint } from '../text/caretHints';
import type { CaretMove, CaretNavigator } from '../text/editing';
import { enterField, placeFieldCaret } from '../text/fieldCaret';
import { findNearestBlockByY } from './blockGeometry';
import type { PageEditor } from './pageEditor';
import { textAt, turnScreen } from './selectedText';

/** Every place in the page where text is shown or written, in document order. */
const TEXT_PLACES =
  '[data-rich-text-display], .rich-text-editor, [data-field-text], .toggle-body, [data-caption]:not(:placeholder-shown)';

function hasBox(element: HTMLElement): boolean {
  return element.getClientRects().length > 0;
}

/** Up and down lead through the nearest of several columns side by side; any of those one below the other is as near. */
function isInNearestColumn(place: HTMLElement, x: number): boolean {
  const column = place.closest('.column-block')?.closest('.block-container');
  if (!column?.parentElement) return true;
  const distanceTo = (other: Element) => {
    const { left, right } = other.getBoundingClientRect();
    return Math.max(left - x, x - right, 0);
  };
  return Math.min(...Array.from(column.parentElement.children, distanceTo)) === distanceTo(column);
}

const isVertical = (direction: CaretMove['direction']): direction is 'up' | 'down' =>
  direction === 'up' || direction === 'down';

const isBack = (direction: CaretMove['direction']) => direction === 'up' || direction === 'left';

const placesIn = (list: HTMLElement) => Array.from(list.querySelectorAll<HTMLElement>(TEXT_PLACES));

/** The nearest text before or after an element that is a text itself, or a block without one. */
function neighborOf({ element, direction, x }: CaretMove, list: HTMLElement): HTMLElement | undefined {
  const wanted = isBack(direction) ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const isNext = (place: HTMLElement) =>
    !element.contains(place) &&
    (element.compareDocumentPosition(place) & wanted) !== 0 &&
    hasBox(place) &&
    (!isVertical(direction) || isInNearestColumn(place, x));
  return isBack(direction) ? placesIn(list).findLast(isNext) : placesIn(list).find(isNext);
}

/** Enter stays inside a callout, a quote, a toggle or code. Where one ends the page, "down" begins a paragraph. */
function appendParagraph(editor: PageEditor): boolean {
  const last = editor.blocks.at(-1);
  if (!last || isSplittableTextBlock(last)) return false;
  const paragraph = createBlockOfType('paragraph');
  editor.change(insertBlock(editor.blocks, paragraph));
  editor.focusBlock(paragraph.id);
  return true;
}

function enterTextarea(field: HTMLTextAreaElement, offset: number): true {
  field.focus();
  field.setSelectionRange(offset, offset);
  return true;
}

/** The arrow keys' way from one block's text into the next one's. */
export function createCaretNavigator(editor: PageEditor): CaretNavigator {
  return function moveCaretOverBlocks(move) {
    const { direction, x, unit } = move;
    const list = move.element.closest<HTMLElement>('.block-editor-container');
    if (!list || editor.isLocked) return false;
    const place = unit === 'screen' ? turnScreen(list, direction === 'up') : null;
    const text = place && textAt(list, place.x, place.y);
    if (text) {
      editor.requestFocus(caretAt(text.blockId, text.offset));
      return true;
    }
    const isToEnd = unit === 'documentboundary' || (unit === 'screen' && !place);
    const isLine = isVertical(direction) && !isToEnd;
    const element = (place && findNearestBlockByY(list, place.y)) ?? move.element;
    const findEnd = () => (direction === 'up' ? placesIn(list).find(hasBox) : placesIn(list).findLast(hasBox));
    const neighbor = isToEnd ? findEnd() : neighborOf({ ...move, element }, list);
    const block = neighbor?.closest<HTMLElement>('[data-block-id]');
    if (!neighbor || !block?.dataset.blockId) {
      if (direction === 'down') return appendParagraph(editor);
      const title = list.closest('.notion-page-wrapper')?.querySelector<HTMLTextAreaElement>('.page-title-editable');
      return direction === 'up' && title ? enterTextarea(title, title.value.length) : false;
    }
    const offset = isBack(direction) !== isToEnd ? Number.MAX_SAFE_INTEGER : 0;
    if (neighbor instanceof HTMLTextAreaElement)
      return enterTextarea(neighbor, Math.min(offset, neighbor.value.length));
    if (neighbor.matches('.toggle-body')) {
      // The block's own editor is that of its heading.
      neighbor.focus();
      if (isLine) enterField(neighbor, direction, x);
      else placeFieldCaret(neighbor, offset);
      return true;
    }
    if (isLine) leaveCaretHint(block, { direction, x });
    if (isLine && editor.store.get().activeId !== block.dataset.blockId) editor.store.setActive(block.dataset.blockId);
    else editor.requestFocus(caretAt(block.dataset.blockId, offset));
    return true;
  };
}
