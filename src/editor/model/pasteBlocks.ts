import type { EditorBlock, RichTextSpan } from '../../data/records';
import { cloneBlockWithFreshIds, createBlockOfType, getNestedBlocks, getTextRuns, isBlockLike } from './blocks';
import { filterBodyMarkup, filterCodeMarkup } from './markupFilter';
import { runsLength, sliceTextRuns } from './splitMerge';

const JOINS_TEXT = new Set([
  ...['paragraph', 'heading-1', 'heading-2', 'heading-3', 'bulleted-list', 'numbered-list', 'to_do', 'quote'],
  ...['callout', 'toggle'],
]);

/** A block from outside, with new ids and without markup that could run. */
export function adoptPastedBlock(block: EditorBlock): EditorBlock {
  const clean = (entry: EditorBlock): EditorBlock => ({
    ...entry,
    ...(entry.type === 'toggle' && typeof entry.content === 'string' && { content: filterBodyMarkup(entry.content) }),
    ...(Array.isArray(entry.children) && {
      children: entry.children.map((child) => {
        if (isBlockLike(child)) return clean(child);
        return entry.type === 'code' && typeof child.text === 'string'
          ? { ...child, text: filterCodeMarkup(child.text) }
          : child;
      }),
    }),
  });
  return clean(cloneBlockWithFreshIds(block));
}

function joinRuns(...parts: RichTextSpan[][]): RichTextSpan[] {
  const runs = parts.flat().filter((run) => run.text !== '');
  return runs.length > 0 ? runs : [{ text: '' }];
}

function withText(block: EditorBlock, runs: RichTextSpan[]): EditorBlock {
  return { ...block, children: [...runs, ...getNestedBlocks(block)] };
}

/**
 * Copied blocks pasted into a block's text. The first takes the current block's place and id; what stood before the
 * caret joins it and what stood after joins the last one, or stays in a block of its own where that holds no text.
 */
export function pasteBlocksIntoText(
  current: EditorBlock,
  pasted: readonly EditorBlock[],
  start: number,
  end: number,
): EditorBlock[] {
  const runs = getTextRuns(current);
  const length = runsLength(runs);
  const before = start > 0 ? sliceTextRuns(runs, 0, start) : [];
  const after = end < length ? sliceTextRuns(runs, end, length) : [];
  const result = [...pasted];

  const first = result[0];
  if (!first) return [current];
  if (before.length === 0) {
    result[0] = { ...first, id: current.id };
  } else if (JOINS_TEXT.has(first.type)) {
    result[0] = { ...withText(first, joinRuns(before, getTextRuns(first))), id: current.id };
  } else {
    result.unshift(withText(current, before));
  }

  const last = result.at(-1);
  if (last && after.length > 0) {
    if (JOINS_TEXT.has(last.type)) result[result.length - 1] = withText(last, joinRuns(getTextRuns(last), after));
    else result.push({ ...createBlockOfType('paragraph'), children: after });
  }
  return result;
}
