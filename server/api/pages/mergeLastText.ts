import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { parseBlockList } from '../../../src/shared/blockContent';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord } from '../../../src/shared/json';
import { mergeText } from '../../../src/shared/mergeText';
import type { EditorBlock, JsonRecord, RichTextSpan } from '../../../src/shared/records';
import type { BlockChanges } from './blockChanges';

/** Comparing longer texts of two people would hold up all others. */
const MOST_COMPARED = 5000;
/** Browsers send no more for a window that is gone. */
const MOST_SENT = 65_536;

const block = z.looseObject({ id: z.string(), type: z.string() });
/** How a text differs from the one that it was made from: earlier versions of its blocks, and the ids of new ones. */
const textChanges = z.object({ before: z.array(block), added: z.array(z.string()) });

/** A block's text; null when it holds other blocks, too. */
function runsOf(children: EditorBlock['children'] = []): RichTextSpan[] | null {
  const runs = children.filter((child): child is RichTextSpan => typeof child.text === 'string' && !('id' in child));
  const length = runs.reduce((sum, { text }) => sum + text.length, 0);
  return runs.length === children.length && length <= MOST_COMPARED ? runs : null;
}

function mergeChildren(was: EditorBlock, own: EditorBlock, stored: EditorBlock): EditorBlock['children'] | null {
  if (isDeepStrictEqual(own.children, was.children)) return stored.children;
  if (isDeepStrictEqual(stored.children, was.children)) return own.children;
  const [before, ours, theirs] = [was, own, stored].map(({ children }) => runsOf(children));
  return before && ours && theirs ? mergeText(before, ours, theirs) : null;
}

/** The fields as either side changed them; null when both changed one. */
function mergeFields(was: JsonRecord, own: JsonRecord, stored: JsonRecord): JsonRecord | null {
  const merged = { ...stored };
  for (const field of Object.keys({ ...was, ...own })) {
    if (isDeepStrictEqual(own[field], was[field]) || isDeepStrictEqual(own[field], stored[field])) continue;
    if (!isDeepStrictEqual(stored[field], was[field])) return null;
    merged[field] = own[field];
  }
  return merged;
}

function mergeBlock(was: EditorBlock, own: EditorBlock, stored: EditorBlock): EditorBlock | null {
  const children = mergeChildren(was, own, stored);
  const properties = mergeFields(asRecord(was.properties), asRecord(own.properties), asRecord(stored.properties));
  const same = { children: null, properties: null };
  const fields = mergeFields({ ...was, ...same }, { ...own, ...same }, { ...stored, ...same });
  if (children === null || !properties || !fields) return null;
  return { ...fields, id: stored.id, type: String(fields.type), properties, ...(children && { children }) };
}

/** Makes the changes of one text in another. Where both changed the same words, both versions stay. */
function mergeChanges(
  own: readonly EditorBlock[],
  stored: readonly EditorBlock[],
  { before, added }: z.infer<typeof textChanges>,
): EditorBlock[] {
  const isNew = new Set(added);
  const earlier = new Map<string, EditorBlock>(before.map((one) => [one.id, one]));
  const written = new Map(own.map((one) => [one.id, one]));
  const merged = stored.flatMap((theirs) => {
    const ours = written.get(theirs.id);
    const was = earlier.get(theirs.id);
    if (!ours) return was && isDeepStrictEqual(was.children, theirs.children) ? [] : [theirs];
    // Without an earlier version, an earlier save of the same window has stored the new block.
    const common = was ?? (isNew.has(ours.id) ? { ...ours, children: [] } : ours);
    return mergeBlock(common, ours, theirs) ?? [theirs, { ...ours, id: generateUuid() }];
  });
  let place = 0;
  for (const one of own) {
    const at = merged.findIndex(({ id }) => id === one.id);
    if (at >= 0) place = at + 1;
    else if (isNew.has(one.id) || (earlier.has(one.id) && one.type !== 'database')) {
      merged.splice(place, 0, one);
      place += 1;
    }
  }
  return merged;
}

/**
 * The last text of a window that is gone, laid together with what others have stored since it read the page. Null when
 * the request does not tell what the window changed.
 */
export function mergeLastText(
  patch: JsonRecord,
  storedContent: unknown,
  rows: BlockChanges | null,
): { content: string; blockChanges: BlockChanges | null } | null {
  if (typeof patch.content !== 'string' || patch.content.length > MOST_SENT) return null;
  const { data: changes } = textChanges.safeParse(patch.text_changes);
  const { data: own } = z.array(block).safeParse(parseBlockList(patch.content));
  const { data: stored } = z.array(block).safeParse(parseBlockList(storedContent));
  if (!changes || !own?.length || !stored?.length) return null;
  const merged = mergeChanges(own, stored, changes);
  const shown = new Map(merged.map((one) => [one.id, one]));
  const upsert = (rows?.upsert ?? []).flatMap((row) => {
    const one = shown.get(row.id);
    const properties = { ...row.properties, ...asRecord(one?.properties), children: one?.children ?? [] };
    return one ? { ...row, type: one.type, properties } : [];
  });
  const remove = (rows?.remove ?? []).filter((id) => !shown.has(id));
  return { content: JSON.stringify(merged), blockChanges: rows && { upsert, remove } };
}
