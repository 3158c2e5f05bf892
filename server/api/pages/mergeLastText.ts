import { z } from 'zod';
import { getTextRuns } from '../../../src/shared/blocks/blocks';
import { mergeBlocks, withKnownIds, withoutRepeatedDatabases } from '../../../src/shared/blocks/mergeBlocks';
import { prepareBlocks } from '../../../src/shared/blocks/pageBlocks';
import { findRowChanges, type RowChanges } from '../../../src/shared/blocks/rowChanges';
import { findEdits } from '../../../src/shared/mergeText';
import { mergePageChildrenIntoContent } from '../../../src/shared/pageRecords';
import type { BlockRecord, EditorBlock, JsonRecord, PageRecord } from '../../../src/shared/records';
import { runsToText } from '../../../src/shared/textRuns';

/** Browsers send no more for a window that is gone. */
const MOST_SENT = 65_536;
/** Longer texts would keep everybody else waiting. */
const MOST_MERGED = 200_000;

/** As `packTextBase` makes it. */
const packedText = z.array(z.union([z.tuple([z.int(), z.int()]), z.looseObject({ id: z.string(), type: z.string() })]));

function unpack(packed: z.infer<typeof packedText>, text: readonly EditorBlock[]): EditorBlock[] {
  // No block stands twice in a text.
  let left = text.length;
  return packed.flatMap((entry) => {
    if (!Array.isArray(entry)) return entry;
    const blocks = text.slice(entry[0], entry[1] + 1).slice(0, left);
    left -= blocks.length;
    return blocks;
  });
}

function countChanges(one: EditorBlock, other: EditorBlock): number {
  const [before = [], after = []] = [one, other].map((block) => [...runsToText(getTextRuns(block))]);
  return findEdits(before, after).reduce((sum, { start, end, inserted }) => sum + end - start + inserted.length, 0);
}

/** Whether the stored text was made from `sent`, going by the words and lines that this had added to `base`. */
function isMadeFrom(sent: readonly EditorBlock[], base: readonly EditorBlock[], stored: readonly EditorBlock[]) {
  const [earlier, now] = [base, stored].map((blocks) => new Map(blocks.map((block) => [block.id, block])));
  const signs = sent.flatMap((block) => {
    const [was, is] = [earlier?.get(block.id), now?.get(block.id)];
    if (!was) return is !== undefined;
    if (!is || countChanges(was, block) === 0) return [];
    return countChanges(block, is) < countChanges(was, is);
  });
  return signs.length > 0 && signs.every(Boolean);
}

/**
 * The last text of a window that is gone, laid together with what others have stored since it read the page. Null when
 * the request does not tell what the window's text was made from.
 */
export function mergeLastText(
  patch: JsonRecord,
  page: PageRecord,
  rows: BlockRecord[],
): { content: string; blockChanges: RowChanges } | null {
  const { content = '' } = mergePageChildrenIntoContent(page, rows);
  if (typeof patch.content !== 'string' || patch.content.length > MOST_SENT) return null;
  if (!content || content.length > MOST_MERGED) return null;
  if (JSON.stringify(patch.text_base).length > MOST_SENT) return null;
  const { data } = z.tuple([packedText, packedText]).safeParse(patch.text_base);
  const own = prepareBlocks(patch.content);
  const [common = [], sent = []] = data?.map((packed) => unpack(packed, own)) ?? [];
  if (common.length === 0) return null;
  const stored = withKnownIds(prepareBlocks(content), common, content);
  // The window's save before this one may have been stored before others wrote.
  const base = isMadeFrom(sent, common, stored) ? sent : common;
  const merged = withoutRepeatedDatabases(mergeBlocks(base, own, stored, false));
  if (merged.length === 0) return null;

  const ids = new Set(rows.flatMap(({ id, type }) => (type === 'database' ? [] : id)));
  return { content: JSON.stringify(merged), blockChanges: findRowChanges(stored, merged, { ids }) };
}
