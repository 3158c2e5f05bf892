import { dequal } from 'dequal';
import { isSameList } from '../objects';
import type { EditorBlock } from '../records';

/*
 * Blocks and block lists are immutable, so what is derived from one is worked out once and kept with it.
 * On a long page this is what makes comparing, recording and saving an edit cost as much as the edited block.
 */

const listIds = new WeakMap<readonly EditorBlock[], readonly string[]>();
const blockTexts = new WeakMap<EditorBlock, string>();

/** The ids of a list in order. Two lists that differ in content only share one array when made by `replaceAt`. */
export function blockIdsOf(blocks: readonly EditorBlock[]): readonly string[] {
  let ids = listIds.get(blocks);
  if (!ids) {
    ids = blocks.map((block) => block.id);
    listIds.set(blocks, ids);
  }
  return ids;
}

export function sameIds(first: readonly string[], second: readonly string[]): boolean {
  return first === second || isSameList(first, second);
}

/** The list with one block replaced by another version of it. */
export function replaceAt(blocks: EditorBlock[], index: number, block: EditorBlock): EditorBlock[] {
  const next = blocks.with(index, block);
  if (blocks[index]?.id === block.id) listIds.set(next, blockIdsOf(blocks));
  return next;
}

/** A block's JSON text. */
export function blockToJson(block: EditorBlock): string {
  let text = blockTexts.get(block);
  if (text === undefined) {
    text = JSON.stringify(block);
    blockTexts.set(block, text);
  }
  return text;
}

/** The JSON text of a page's content. */
export function blocksToJson(blocks: readonly EditorBlock[]): string {
  return `[${blocks.map(blockToJson).join(',')}]`;
}

export function sameBlock(first: EditorBlock | undefined, second: EditorBlock | undefined): boolean {
  return first === second || (!!first && !!second && blockToJson(first) === blockToJson(second));
}

/** What two versions of a list hold between their common start and their common end. */
export function findChangedParts<Block>(
  before: readonly Block[],
  after: readonly Block[],
): [before: readonly Block[], after: readonly Block[]] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  return [before.slice(start, before.length - end), after.slice(start, after.length - end)];
}

export interface BlockListDiff {
  /** Both lists hold the same ids in the same order. */
  sameOrder: boolean;
  removed: EditorBlock[];
  added: EditorBlock[];
  /** Blocks of the later list that have another value than before. */
  changed: EditorBlock[];
}

export function diffBlockLists(before: readonly EditorBlock[], after: readonly EditorBlock[]): BlockListDiff {
  const changed: EditorBlock[] = [];
  if (before.length === after.length) {
    let index = 0;
    for (; index < after.length; index += 1) {
      const old = before[index];
      const now = after[index];
      if (old === now) continue;
      if (!old || !now || old.id !== now.id) break;
      if (!sameBlock(old, now)) changed.push(now);
    }
    if (index === after.length) return { sameOrder: true, removed: [], added: [], changed };
  }
  const old = new Map(before.map((block) => [block.id, block]));
  const kept = new Set(blockIdsOf(after));
  return {
    sameOrder: false,
    removed: before.filter((block) => !kept.has(block.id)),
    added: after.filter((block) => !old.has(block.id)),
    changed: after.filter((block) => old.has(block.id) && !sameBlock(old.get(block.id), block)),
  };
}

/** A row of a block gives it properties where it had none. */
const withProperties = (block: EditorBlock) => ({ ...block, properties: block.properties ?? {} });

export const isSame = (one: EditorBlock, other: EditorBlock) =>
  one === other || blockToJson(one) === blockToJson(other) || dequal(withProperties(one), withProperties(other));

export const areSameBlocks = (one: readonly EditorBlock[], other: readonly EditorBlock[]) =>
  one.length === other.length && one.every((block, index) => isSame(block, other[index] ?? block));
