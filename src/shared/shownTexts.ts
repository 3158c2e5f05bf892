import { asRecord, isPlainRecord, nonEmptyText } from './json';
import { OPTION_ID } from './pageRecords';
import { PAGE_NOTES, RESERVED_ROW_KEYS } from './records';
import { runsToText } from './textRuns';

/* What a search looks through: the texts that a reader sees in values, each by itself. No ids, settings or files' addresses. */

/** The keys under which records hold such texts, and those that older rows keep one level deeper, under their type. */
const SHOWN_KEYS = ['name', 'email', 'address', 'start', 'end', 'number', 'title', 'rich_text'];
const TYPE_KEYS = ['select', 'status', 'multi_select', 'date', 'people', 'files', 'phone_number'];
const ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

const isRun = (entry: unknown): boolean => isPlainRecord(entry) && ('text' in entry || 'plain_text' in entry);

/** Finds an option of a value's property by what is stored of it. */
export type OptionFinder = (stored: unknown) => { name?: unknown } | undefined;

/** The texts of one value. Options are stored by their ids, and shown by their names. */
export function shownTexts(value: unknown, findOption?: OptionFinder): string[] {
  if (typeof value === 'number') return [String(value)];
  if (typeof value === 'string') {
    const option = findOption?.(value);
    return option ? [String(option.name)] : findOption && OPTION_ID.test(value) ? [] : [value];
  }
  if (Array.isArray(value)) {
    if (value.some(isRun)) return [runsToText(value)];
    // People and pages can be listed by their ids alone.
    return value.flatMap((entry) => (typeof entry === 'string' && ID.test(entry) ? [] : shownTexts(entry, findOption)));
  }
  if (!isPlainRecord(value)) return [];
  if (isRun(value)) return [runsToText(value)];
  if (value.type === 'unique_id') return [nonEmptyText(value.display) ?? `${value.prefix ?? ''}${value.number ?? ''}`];
  const option = findOption?.(value.id);
  if (option) return [String(option.name)];
  const texts = [...SHOWN_KEYS, ...TYPE_KEYS].flatMap((key) => shownTexts(value[key], findOption));
  return texts.length > 0 ? texts : shownTexts(value.value ?? value.url);
}

/** Keys of a page's properties that hold its settings, its text and its files. */
export const HIDDEN_KEYS: ReadonlySet<string> = new Set([
  ...RESERVED_ROW_KEYS,
  ...PAGE_NOTES,
  'audioFilePath',
  'mimeType',
  'recordedAt',
]);

/** The texts of a page or row: of its title, its values, and those of the properties that it keeps by itself. */
export function shownTextsOf(properties: unknown, options?: ReadonlyMap<string, OptionFinder>): string[] {
  const { metadata, ...values } = asRecord(properties);
  const texts = Object.entries(values).map(([key, value]) =>
    HIDDEN_KEYS.has(key) ? [] : shownTexts(value, options?.get(key)),
  );
  const own = asRecord(metadata);
  for (const [key, definition] of Object.entries(asRecord(own._properties))) {
    const list = asRecord(asRecord(definition).config).options;
    const known = Array.isArray(list) ? list.map(asRecord) : [];
    texts.push(shownTexts(own[key], options?.get(key) ?? ((stored) => known.find(({ id }) => id && id === stored))));
  }
  return texts.flat();
}
