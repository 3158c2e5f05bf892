import { dequal } from 'dequal';
import { asRecord } from '../json';
import { intersectTexts, mergeText } from '../mergeText';
import { isSameList } from '../objects';
import type { EditorBlock, JsonRecord, RichTextSpan } from '../records';
import { runsToText } from '../textRuns';
import { isSame } from './blockIdentity';
import {
  cloneBlockWithFreshIds,
  getNestedBlocks,
  getTextRuns,
  getToggleContent,
  isSplittableTextBlock,
} from './blocks';
import { withNestedBlocks } from './blockTree';
import { mergeLineBreaks } from './lineBreaks';
import { alignMovedBlocks } from './movedBlocks';
import { getBlockPlainText, getRichTextPlainText } from './plainText';

type Blocks = readonly EditorBlock[];

const byId = (blocks: Blocks) => new Map(blocks.map((block) => [block.id, block]));

const isSynced = ({ type }: EditorBlock) => type === 'synced_block';

const isSyncedCopy = (block: EditorBlock) => isSynced(block) && Boolean(asRecord(block.properties).synced_from);

/** What only the other side changed is taken from there. */
function mergeFields<Fields extends JsonRecord>(was: Fields, own: Fields, stored: Fields): Fields {
  const merged = { ...own };
  for (const field in { ...own, ...stored }) if (dequal(own[field], was[field])) merged[field] = stored[field];
  return merged;
}

/** A block with the changes of both sides; where they rewrote the same words, with `disputed` as its text, or null. */
export function mergeBlock(
  was: EditorBlock,
  own: EditorBlock,
  stored: EditorBlock,
  disputed: RichTextSpan[] | null = null,
  mayHoldOurs = true,
): EditorBlock | null {
  const text = mergeText(getTextRuns(was), getTextRuns(own), getTextRuns(stored), mayHoldOurs) ?? disputed;
  if (!text) return null;
  const merged = mergeFields(was, own, stored);
  if (own.properties && stored.properties) {
    merged.properties = mergeFields(asRecord(was.properties), own.properties, stored.properties);
  }
  if (own.type === 'toggle' && stored.type === 'toggle') {
    const [before, ours, theirs] = [was, own, stored].map((block) => [{ text: getToggleContent(block) }]);
    merged.content = runsToText(mergeText(before ?? [], ours ?? [], theirs ?? [], mayHoldOurs) ?? ours);
  }
  if (!own.children || !stored.children) return merged;
  const nested = mergeBlocks(getNestedBlocks(was), getNestedBlocks(own), getNestedBlocks(stored), mayHoldOurs);
  return withNestedBlocks({ ...merged, children: text }, nested);
}

/**
 * A synced block is written in from several pages, which do not see each other's caret. So it is merged line by line and
 * within a line. Only a line in which both sides rewrote the same place stands there in both versions.
 */
export function mergeSyncedBlock(was: EditorBlock, own: EditorBlock, stored: EditorBlock): EditorBlock {
  const rewritten = new Map<string, EditorBlock>();
  const lines = mergeBlocks(getNestedBlocks(was), getNestedBlocks(own), getNestedBlocks(stored), true, rewritten);
  const children = lines.flatMap((line) => {
    const rival = rewritten.get(line.id);
    const isKept = !rival || getRichTextPlainText(line.children).includes(getRichTextPlainText(rival.children));
    return isKept ? [line] : [line, cloneBlockWithFreshIds(rival)];
  });
  return withNestedBlocks({ ...own, children: [] }, children);
}

/**
 * A block that both sides have and the earlier version lacks was brought back by both, or the earlier version is not known:
 * what both say of it was there before.
 */
function withSharedBlocks(common: Blocks, ours: Blocks, theirs: Blocks): Blocks {
  const [known, mine] = [byId(common), byId(ours)];
  if (!theirs.some(({ id }) => !known.has(id) && mine.has(id))) return common;
  let group: EditorBlock[] = [];
  const groups = new Map([['', group], ...common.map((block): [string, EditorBlock[]] => [block.id, [block]])]);
  for (const stored of theirs) {
    const own = mine.get(stored.id);
    if (known.has(stored.id)) group = groups.get(stored.id) ?? group;
    else if (own && isSplittableTextBlock(own) && isSplittableTextBlock(stored)) {
      const text = intersectTexts(getTextRuns(own), getTextRuns(stored));
      group.push(withNestedBlocks({ ...stored, children: text }, getNestedBlocks(stored)));
    } else if (own) group.push(stored);
  }
  return [...groups.values()].flat();
}

/**
 * Two versions of a page that were made from a common one: what either side changed, added, moved or removed. Where both
 * rewrote the same words, ours stay, and `rewritten` gets theirs. A changed block outlives its removal by the other side.
 */
export function mergeBlocks(
  earlier: Blocks,
  here: Blocks,
  there: Blocks,
  mayHoldOurs = true,
  rewritten?: Map<string, EditorBlock>,
): EditorBlock[] {
  const [common = [], ours = [], theirs = []] = mergeLineBreaks(
    alignMovedBlocks([withSharedBlocks(earlier, here, there), here, there]),
    mayHoldOurs,
  );
  const [base, mine, other] = [byId(common), byId(ours), byId(theirs)];

  const pick = (id: string): EditorBlock | null => {
    const [was, own, stored] = [base.get(id), mine.get(id), other.get(id)];
    if (own && stored) {
      if (isSame(own, stored)) return own;
      if (!was) return own;
      if (isSame(own, was)) return stored;
      if (isSame(stored, was)) return own;
      if ([was, own, stored].every(isSynced)) return mergeSyncedBlock(was, own, stored);
      const merged = mergeBlock(was, own, stored, null, mayHoldOurs);
      if (merged) return merged;
      rewritten?.set(id, stored);
      return mergeBlock(was, own, stored, getTextRuns(own), mayHoldOurs);
    }
    // A database is changed in a row of its own. Left on the page, it could be deleted there for everybody.
    if (own) return was && (isSame(own, was) || own.type === 'database') ? null : own;
    // What was written into a removed copy came from its original, and stays there.
    if (was && stored && isSyncedCopy(stored)) return null;
    return stored && (!was || getBlockPlainText(stored) !== getBlockPlainText(was)) ? stored : null;
  };

  // Ours gives the order; the blocks that only the other one has stand there after the one before them.
  const [first, second] = [theirs.filter(({ id }) => base.has(id) || !mine.has(id)), ours];

  const kept = first.flatMap(({ id }) => pick(id) ?? []);
  const placed = new Set(kept.map(({ id }) => id));
  const following = new Map<string | null, EditorBlock[]>();
  let before: string | null = null;
  for (const { id } of second) {
    if (placed.has(id)) {
      before = id;
      continue;
    }
    const block = pick(id);
    if (block) following.set(before, [...(following.get(before) ?? []), block]);
  }
  return [...(following.get(null) ?? []), ...kept.flatMap((block) => [block, ...(following.get(block.id) ?? [])])];
}

/** A database that two windows moved to different places stays in the first one: it has only one row. */
export function withoutRepeatedDatabases(blocks: EditorBlock[], seen = new Set<string>()): EditorBlock[] {
  const kept = blocks.flatMap((block) => {
    if (block.type === 'database') {
      const isRepeated = seen.has(block.id);
      seen.add(block.id);
      return isRepeated ? [] : [block];
    }
    const nested = getNestedBlocks(block);
    const rest = withoutRepeatedDatabases(nested, seen);
    return [rest === nested ? block : withNestedBlocks(block, rest)];
  });
  return isSameList(kept, blocks) ? blocks : kept;
}

/** Two versions of a page's text, as it is stored and shown. */
export const mergeTexts = (earlier: Blocks, here: Blocks, there: Blocks, mayHoldOurs: boolean): EditorBlock[] =>
  withoutRepeatedDatabases(mergeBlocks(earlier, here, there, mayHoldOurs));

const withoutIds = (block: EditorBlock) => JSON.stringify(block, (key, value) => (key === 'id' ? undefined : value));

const STORED_ID = /"id": ?"([^"]+)"/g;

/** Blocks that `content` holds without ids get new ones each time they are read: here the ones by which they are known. */
export function withKnownIds(blocks: EditorBlock[], known: Blocks, content: string): EditorBlock[] {
  const ids = new Set(blocks.map(({ id }) => id));
  const missing = known.filter(({ id }) => !ids.has(id));
  if (missing.length === 0) return blocks;
  const storedIds = new Set(Array.from(content.matchAll(STORED_ID), ([, id]) => id));
  const idsByText = new Map<string, string[]>();
  for (const block of missing) {
    const text = withoutIds(block);
    const sameText = idsByText.get(text);
    if (sameText) sameText.push(block.id);
    else idsByText.set(text, [block.id]);
  }
  return blocks.map((block) => {
    const id = storedIds.has(block.id) ? undefined : idsByText.get(withoutIds(block))?.shift();
    return id ? { ...block, id } : block;
  });
}
