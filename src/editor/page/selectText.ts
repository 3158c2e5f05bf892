import type { TextRange } from '../model/textRange';
import { placeAtOffset } from '../text/fieldCaret';

/** Where a character stands in a displayed text, which is one that nobody writes in; or the edge of a whole block. */
export function displayedPlace({ blockId, offset, isWhole }: TextRange['first']) {
  const block = document.getElementById(`block-${blockId}`);
  if (block && isWhole) return { node: block, offset: offset && block.childNodes.length };
  const text = block?.querySelector<HTMLElement>('[data-rich-text-display]');
  return text && placeAtOffset(text, offset);
}

/** Selects text that reaches over several blocks. */
export function selectText(range: TextRange): void {
  const [first, last] = [displayedPlace(range.first), displayedPlace(range.last)];
  const selection = document.getSelection();
  if (!first || !last || !selection) return;
  selection.setBaseAndExtent(first.node, first.offset, last.node, last.offset);
  const { top, bottom } = selection.getRangeAt(0).getBoundingClientRect();
  if (bottom < 0 || top > window.innerHeight) last.node.parentElement?.scrollIntoView({ block: 'nearest' });
}
