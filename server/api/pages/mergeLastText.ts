import { z } from 'zod';
import { isSame } from '../../../src/shared/blocks/blockIdentity';
import { toPersistedBlockProperties } from '../../../src/shared/blocks/blocks';
import { mergeBlocks, withKnownIds, withoutRepeatedDatabases } from '../../../src/shared/blocks/mergeBlocks';
import { prepareBlocks } from '../../../src/shared/blocks/pageBlocks';
import { mergePageChildrenIntoContent } from '../../../src/shared/pageRecords';
import type { BlockRecord, EditorBlock, JsonRecord, PageRecord } from '../../../src/shared/records';
import type { BlockChanges } from './blockChanges';

/** Browsers send no more for a window that is gone. */
const MOST_SENT = 65_536;
/** Longer texts would keep everybody else waiting. */
const MOST_MERGED = 1_000_000;

/** As `packTextBase` makes it. */
const packedBase = z.array(z.union([z.tuple([z.int(), z.int()]), z.looseObject({ id: z.string(), type: z.string() })]));

function unpackTextBase(packed: unknown, text: readonly EditorBlock[]): EditorBlock[] {
  const { data = [] } = packedBase.safeParse(packed);
  return data.flatMap((entry) => (Array.isArray(entry) ? text.slice(entry[0], entry[1] + 1) : entry));
}

/**
 * The last text of a window that is gone, laid together with what others have stored since it read the page. Null when
 * the request does not tell what the window's text was made from.
 */
export function mergeLastText(
  patch: JsonRecord,
  page: PageRecord,
  rows: BlockRecord[],
  changes: BlockChanges | null,
): { content: string; blockChanges: BlockChanges } | null {
  const { content = '' } = mergePageChildrenIntoContent(page, rows);
  if (typeof patch.content !== 'string' || patch.content.length > MOST_SENT) return null;
  if (!content || content.length > MOST_MERGED) return null;
  const own = prepareBlocks(patch.content);
  const base = unpackTextBase(patch.text_base, own);
  if (base.length === 0) return null;
  const stored = withKnownIds(prepareBlocks(content), base, content);
  const merged = withoutRepeatedDatabases(mergeBlocks(base, own, stored));
  if (merged.length === 0) return null;

  const before = new Map(stored.map((block) => [block.id, block]));
  const isChanged = (block: EditorBlock) => {
    const earlier = before.get(block.id);
    return !earlier || !isSame(earlier, block);
  };
  // The rows are laid over the text when it is read.
  const withRow = new Set([...rows, ...(changes?.upsert ?? [])].map(({ id }) => id));
  const changed = merged.filter((block) => withRow.has(block.id) && isChanged(block));
  const shown = new Set(merged.map(({ id }) => id));
  const text = JSON.stringify(merged);
  // A new database inside another block has a row, too.
  const isInside = ({ id, type }: { id: string; type: string }) =>
    type === 'database' && !shown.has(id) && text.includes(JSON.stringify(id));
  const upsert = [
    ...changed.map((block) => ({ id: block.id, type: block.type, properties: toPersistedBlockProperties(block) })),
    ...(changes?.upsert ?? []).filter(isInside),
  ];
  const remove = (changes?.remove ?? []).filter((id) => !shown.has(id));
  return { content: text, blockChanges: { upsert, remove } };
}
