import type { SelectOption } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { isRecord } from '../../../shared/objects';
import { RESERVED_ROW_KEYS } from '../../../shared/records';
import { runsToText } from '../../../shared/textRuns';
import { PAGE_NOTES } from './findValue';
import { compileStoredOptionFinder, type FindOption, isOptionId, normalizeSelectOptions } from './options';
import { ownPropertiesOf } from './pageProperties';
import { formatUniqueIdValue } from './plainValues';

/* What a search looks through: the texts that a reader sees in values, each by itself. No ids, settings or files' addresses. */

/** The keys under which records hold such texts, and those that older rows keep one level deeper, under their type. */
const SHOWN_KEYS = ['name', 'email', 'address', 'start', 'end', 'number', 'title', 'rich_text'];
const TYPE_KEYS = ['select', 'status', 'multi_select', 'date', 'people', 'files', 'phone_number'];
const ID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

const isRun = (entry: unknown): boolean => isRecord(entry) && ('text' in entry || 'plain_text' in entry);

type OptionFinder = FindOption<SelectOption>;
export const toOptionFinder = (options: unknown): OptionFinder =>
  compileStoredOptionFinder(normalizeSelectOptions(options));

/** The texts of one value. Options are stored by their ids: those of the value's property are found by `findOption`. */
export function shownTexts(value: unknown, findOption?: OptionFinder): string[] {
  if (typeof value === 'number') return [String(value)];
  if (typeof value === 'string') {
    const option = findOption?.(value);
    return option ? [option.name] : findOption && isOptionId(value) ? [] : [value];
  }
  if (Array.isArray(value)) {
    if (value.some(isRun)) return [runsToText(value)];
    // People and pages can be listed by their ids alone.
    return value.flatMap((entry) => (typeof entry === 'string' && ID.test(entry) ? [] : shownTexts(entry, findOption)));
  }
  if (!isRecord(value)) return [];
  if (isRun(value)) return [runsToText(value)];
  if (value.type === 'unique_id') return [formatUniqueIdValue(value)];
  const option = findOption?.(value.id);
  if (option) return [option.name];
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
  const own = asRecord(metadata);
  const ownProperties = own._properties ? ownPropertiesOf({ _properties: own._properties }) : [];
  return [
    ...Object.entries(values)
      .filter(([key]) => !HIDDEN_KEYS.has(key))
      .map(([key, value]) => shownTexts(value, options?.get(key))),
    ...[...ownProperties].map(([id, { property_config }]) =>
      shownTexts(own[id], options?.get(id) ?? toOptionFinder(property_config.options)),
    ),
  ].flat();
}
