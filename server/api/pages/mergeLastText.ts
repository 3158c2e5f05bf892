import { z } from 'zod';
import { getTextRuns } from '../../../src/shared/blocks/blocks';
import { withInnerBlocks } from '../../../src/shared/blocks/blockTree';
import { mergeTexts, withKnownIds } from '../../../src/shared/blocks/mergeBlocks';
import { giveWay } from '../../../src/shared/blocks/overtakenLines';
import { prepareBlocks } from '../../../src/shared/blocks/pageBlocks';
import { getBlockPlainText } from '../../../src/shared/blocks/plainText';
import { findRowChanges, type RowChanges } from '../../../src/shared/blocks/rowChanges';
import { lastSaveOf, readSaveName, type SaveName } from '../../../src/shared/blocks/saveNames';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord } from '../../../src/shared/json';
import { findEdits } from '../../../src/shared/mergeText';
import { mergePageChildrenIntoContent } from '../../../src/shared/pageRecords';
import type { BlockRecord, EditorBlock, JsonRecord, PageRecord } from '../../../src/shared/records';

/** Browsers send no more for a window that is gone. */
const MOST_SENT = 65_536;
/** Longer texts would keep everybody else waiting. */
const MOST_MERGED = 200_000;

const MOST_BASES = 1000;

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

/** Earlier versions of the editor, on some phones, don't say which of their texts is stored. */
function findClosest(sent: readonly EditorBlock[][], common: EditorBlock[], stored: EditorBlock[]) {
  const read = (blocks: EditorBlock[]) => [...blocks.map(getBlockPlainText).join('\n')];
  const countChanges = (blocks: EditorBlock[]) =>
    findEdits(read(blocks), read(stored)).reduce(
      (sum, { start, end, inserted }) => sum + end - start + inserted.length,
      0,
    );
  return sent.find((blocks) => blocks.length > 0 && countChanges(blocks) < countChanges(common));
}

/**
 * The last text of a window that is gone, laid together with what others have stored since it read the page. Null when
 * the request does not tell what the window's text was made from.
 */
export function mergeLastText(
  patch: JsonRecord,
  page: PageRecord,
  rows: BlockRecord[],
  saves: readonly SaveName[],
): { content: string; blockChanges: RowChanges } | null {
  const { content = '' } = mergePageChildrenIntoContent(page, rows);
  if (typeof patch.content !== 'string' || patch.content.length > MOST_SENT) return null;
  if (!content || content.length > MOST_MERGED) return null;
  if (JSON.stringify(patch.text_base).length > MOST_SENT) return null;
  const { data } = z.array(packedText).max(MOST_BASES).safeParse(patch.text_base);
  const own = prepareBlocks(patch.content);
  const [common = [], ...sent] = data?.map((packed) => unpack(packed, own)) ?? [];
  if (common.length === 0) return null;
  const stored = withKnownIds(prepareBlocks(content), common, content);
  // An earlier save of the window may have been stored before others wrote.
  const name = readSaveName(patch.save);
  const last = name ? lastSaveOf(saves, name[0]) : 0;
  if (name && last > name[1]) return null;
  const held = Array.isArray(patch.sent_saves)
    ? sent[patch.sent_saves.indexOf(last)]
    : findClosest(sent, common, stored);
  const base = held ?? common;
  const [waited, { changed_ms_ago = Number.POSITIVE_INFINITY }] = [asRecord(patch.text_waited), page];
  const [lasting, overtaken] = giveWay(base, own, stored, !name, ({ id }) => Number(waited[id]) > changed_ms_ago);
  // Nobody is left to be told: what others have overtaken stands below their words.
  const withOvertaken = lasting.flatMap((block) => {
    const ids = withInnerBlocks(block).map(({ id }) => id);
    const lines = overtaken.filter(({ id }) => ids.includes(id));
    return [block, ...lines.map((line) => ({ ...line, id: generateUuid(), children: getTextRuns(line) }))];
  });
  const merged = mergeTexts(base, withOvertaken, stored, !name);
  if (merged.length === 0) return null;

  const ids = new Set(rows.flatMap(({ id, type }) => (type === 'database' ? [] : id)));
  return { content: JSON.stringify(merged), blockChanges: findRowChanges(stored, merged, { ids }) };
}
