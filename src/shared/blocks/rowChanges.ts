import type { EditorBlock, JsonRecord } from '../records';
import { findChangedParts, isSame } from './blockIdentity';
import { databasesIn, toPersistedBlockProperties } from './blocks';

type Blocks = readonly EditorBlock[];

/** What a save writes of the blocks that are rows of their own. */
export interface RowChanges {
  upsert: { id: string; type: string; properties: JsonRecord }[];
  remove: string[];
}

export interface KnownRows {
  /** Those that the server has. */
  ids: ReadonlySet<string>;
  /** Those that a save without an answer may have written or removed. */
  uncertain?: ReadonlySet<string>;
}

/** Only what a block's row keeps; other fields live in the page's content alone. */
const ROW_FIELDS = ['type', 'properties', 'children', 'url', 'width', 'language'] as const;

const changesRow = (before: EditorBlock, after: EditorBlock) =>
  ROW_FIELDS.some((field) => before[field] !== after[field]) && !isSame(before, after);

/** Backlinks and synced copies are found by these rows. */
const needsRow = ({ type }: EditorBlock) => type === 'page_link' || type === 'synced_block';

/**
 * The rows of a page's blocks follow from its text: each block that comes into it gets one, and loses it when it goes. One
 * that had none, such as the first line of a page, goes on without. A database has its row inside another block, too. That
 * row holds more than the block, so it is only made here: whatever becomes of it later is no matter of the text.
 */
export function findRowChanges(stored: Blocks, sent: Blocks, { ids, uncertain }: KnownRows): RowChanges {
  const before = new Map(stored.map((block) => [block.id, block]));
  const written = sent.filter((block) => {
    if (block.type === 'database') return false;
    const was = before.get(block.id);
    return !was || uncertain?.has(block.id) || (ids.has(block.id) ? changesRow(was, block) : needsRow(block));
  });
  const [had, has] = uncertain?.size ? [stored, sent] : findChangedParts(stored, sent);
  const known = new Set(databasesIn(had).map(({ id }) => id));
  const databases = databasesIn(has).filter(({ id }) => !known.has(id) || uncertain?.has(id));
  const shown = new Set(sent.map(({ id }) => id));
  return {
    upsert: [...written, ...databases].map((block) => ({
      id: block.id,
      type: block.type,
      properties: toPersistedBlockProperties(block),
    })),
    remove: [...new Set([...ids, ...(uncertain ?? [])])].filter((id) => !shown.has(id)),
  };
}
