import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { getNestedBlocks, getTextRuns, isToggleOpen, toggleBody } from './blocks';
import { editSiblings, findBlockPlace } from './blockTree';
import { joinsText } from './pasteBlocks';
import { holdsOnlyText, runsLength, type StructuralChange, sliceTextRuns } from './splitMerge';
import { caretAt } from './textSelection';

/** A selection that begins in the text of one block and ends in that of a later one. */
export interface TextRange {
  first: { blockId: string; offset: number };
  last: { blockId: string; offset: number };
}

/** The range's blocks in their list, or null where its ends have no list or no text in common. */
function findRange(blocks: EditorBlock[], { first, last }: TextRange) {
  const siblings = findBlockPlace(blocks, first.blockId)?.siblings ?? [];
  const from = siblings.findIndex((block) => block.id === first.blockId);
  const to = siblings.findIndex((block) => block.id === last.blockId);
  const [start, end] = [siblings[from], siblings[to]];
  if (!start || !end || to <= from || !joinsText(start) || !joinsText(end)) return null;
  return { siblings, from, to, start, end };
}

/** What a closed toggle hides was not selected. */
const isClosed = (block: EditorBlock) => block.type === 'toggle' && !isToggleOpen(block);

/** A toggle with its heading only. */
function withoutBody({ content: _content, ...toggle }: EditorBlock): EditorBlock {
  const { content: _stored, ...properties } = asRecord(toggle.properties);
  return { ...toggle, properties };
}

/** What the range holds, as blocks to copy; of the first and the last one only the selected text. */
export function copyTextRange(blocks: EditorBlock[], range: TextRange): EditorBlock[] {
  const found = findRange(blocks, range);
  if (!found) return [];
  const { siblings, from, to, start, end } = found;
  const runs = getTextRuns(start);
  const head = [
    ...sliceTextRuns(runs, range.first.offset, runsLength(runs)),
    ...(isClosed(start) ? [] : getNestedBlocks(start)),
  ];
  const shown = isClosed(start) ? withoutBody(start) : start;
  // The rest of a heading is no heading, unless it stands over a text that was selected too.
  const isWhole = range.first.offset === 0 || (shown.type === 'toggle' && toggleBody(shown) !== '');
  return [
    isWhole ? { ...shown, children: head } : { id: start.id, type: 'paragraph', children: head },
    ...siblings.slice(from + 1, to),
    { ...end, children: sliceTextRuns(getTextRuns(end), 0, range.last.offset) },
  ];
}

/** The text before the range and the text after it become one; a last block that holds more than text stays. */
export function removeTextRange(blocks: EditorBlock[], range: TextRange): StructuralChange | null {
  const found = findRange(blocks, range);
  if (!found) return null;
  const { from, to, start, end } = found;
  const { offset } = range.first;
  const before = sliceTextRuns(getTextRuns(start), 0, offset);
  const after = sliceTextRuns(getTextRuns(end), range.last.offset, runsLength(getTextRuns(end)));
  const isJoined = holdsOnlyText(end);
  const joined = [...before, ...(isJoined ? after : [])].filter((run) => run.text !== '');
  const hidden = isClosed(start) ? getNestedBlocks(start) : [];
  const kept = {
    ...(start.type === 'toggle' && !isClosed(start) ? withoutBody(start) : start),
    children: [...(joined.length > 0 ? joined : [{ text: '' }]), ...hidden],
  };
  const rest = isJoined ? [] : [{ ...end, children: [...after, ...getNestedBlocks(end)] }];
  return {
    blocks: editSiblings(blocks, start.id, (siblings) => siblings.toSpliced(from, to - from + 1, kept, ...rest)),
    selection: caretAt(start.id, Math.min(offset, runsLength(before))),
  };
}
