import type { PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { isRecord, memoizeByText } from '../../../shared/objects';
import { zoneNamed } from '../dates/calendar';
import { readDate, withFullYears } from '../dates/writtenDates';
import { extractMediaUrl } from './media';
import { readDecimalComma, readNumberText } from './numberText';
import {
  compileStoredOptionFinder,
  compileTextOptionFinder,
  findOptionByName,
  isOptionId,
  normalizeSelectOptions,
} from './options';
import { formatPlaceValue, formatUniqueIdValue, parseFormBoolean, toNumberValue } from './plainValues';
import { kindOf } from './propertyTypes';
import { extractTextFromRichText, toRichText } from './text';
import { compileValueText } from './valueText';

/*
 * A property that becomes another type leaves its rows as they are, so that every value is back when it is changed back.
 * Until a value is edited, it is read as what the new type can show of it.
 */

type Reader = (value: unknown) => PropertyValue;

const isRun = (entry: unknown): boolean => isRecord(entry) && ('plain_text' in entry || isRecord(entry.text));
const isRichText = (value: unknown): boolean => Array.isArray(value) && value.some(isRun);
const isOption = (entry: unknown): boolean => typeof entry === 'string' || (isRecord(entry) && 'color' in entry);
/** Whether a value says that it is a text, as `compileTextWriter` writes it. */
const isMarkedText = (entry: unknown): boolean => isRecord(entry) && 'rich_text' in entry;

/** The choices, people or files of a value; any other value is the only entry. */
function entriesOf(value: unknown): unknown[] {
  // Older rows keep a choice one level deeper.
  const own = isRecord(value) ? (value.select ?? value.status ?? value.multi_select ?? value) : value;
  return Array.isArray(own) && !isRichText(own) ? own : [own];
}

function recordText(record: Record<string, unknown>): string {
  if (record.type === 'button') return '';
  if (record.type === 'place') return formatPlaceValue(record);
  if (record.type === 'unique_id') return formatUniqueIdValue(record);
  if (record.start) return [record.start, record.end].filter(Boolean).join(' → ');
  return extractTextFromRichText(record.name ?? record);
}

/** A date that is stored as a text, as imports do. */
const STORED_DATE = /^\d{4}-\d\d-\d\d(?:T\d\d:\d\d.*)?$/;

/**
 * What a date said to whoever changed the type of its column; empty for any other value. `are_all` tells that no text was
 * there before the dates, which would go on saying what it says.
 */
function compileEarlierDateText(property: SchemaProperty): (value: unknown) => string {
  const { earlier_dates: seen, kept_settings } = property.property_config;
  if (!isRecord(seen) || property.property_type === 'date') return () => '';
  const dates = { ...property, property_type: 'date', property_config: asRecord(asRecord(kept_settings).date) };
  const textOf = compileValueText(dates, { zone: zoneNamed(String(seen.zone)) });
  const isDate = (value: unknown) =>
    isRecord(value) ? value.start : seen.are_all && typeof value === 'string' && STORED_DATE.test(value);
  return (value) => (isDate(value) ? textOf(value) : '');
}

/** Reads the values of a property that had another type before; undefined where all are of its own type. */
export function compileEarlierValueReader(property: SchemaProperty): Reader | undefined {
  const { property_type, property_config } = property;
  const { had_other_type, options, kept_options } = property_config;
  if (!had_other_type && !kept_options) return undefined;

  const kind = kindOf(property_type);
  const known = normalizeSelectOptions(options ?? kept_options);
  const find = compileStoredOptionFinder(known);
  const findOfText = compileTextOptionFinder(known);
  const dateTextOf = compileEarlierDateText(property);
  const textOf = (entry: unknown): string => {
    const key = isRecord(entry) ? entry.id || ('color' in entry && entry.name) : entry;
    const option = find(key);
    if (option) return option.name;
    // The option is gone, and nobody ever saw its id.
    if (isOptionId(key)) return '';
    return dateTextOf(entry) || (isRecord(entry) ? recordText(entry) : extractTextFromRichText(entry));
  };
  const toText = (value: unknown) => entriesOf(value).map(textOf).filter(Boolean).join(', ');
  /** The entries that the type can hold as they are, and the texts of the others. */
  const toEntries = (value: unknown, fits: (entry: unknown) => boolean): unknown[] =>
    entriesOf(value).flatMap((entry) => (fits(entry) ? entry : textOf(entry)) || []);

  const isChoice = (entry: unknown) => isOption(entry) || isMarkedText(entry) || dateTextOf(entry) !== '';

  /** A text may name an option in any letter case, and several ones between commas. */
  const readNames = (text: string, findOwn: typeof find, keep: (name: string) => unknown): unknown => {
    const own = findOwn(text) ?? findOptionByName(known, text);
    if (own || kind !== 'options' || !text.includes(',')) return own?.id ?? keep(text);
    return text.split(',').flatMap((part) => readNames(part.trim(), findOwn, keep) || []);
  };
  const toOptions = (entry: unknown): unknown => {
    // "May 1, 2026" is one choice.
    const date = dateTextOf(entry);
    if (date) return { name: date };
    // As a bare text, one that looks like an id would mean a deleted option.
    if (isMarkedText(entry)) return readNames(extractTextFromRichText(entry), findOfText, (name) => name && { name });
    return typeof entry === 'string' ? readNames(entry, find, (name) => name) : entry;
  };
  /** Imported texts are runs. They never hold the id of an option, but may have become one, which got another name. */
  const toRuns = (runs: unknown[]): unknown => {
    const text = extractTextFromRichText(runs);
    const option = find(text);
    return option && option.id !== text && option.name !== text ? option.name : runs;
  };

  const read = ((): Reader => {
    switch (kind) {
      case 'text':
      case 'contact':
        return (value) => (Array.isArray(value) && isRichText(value) ? toRuns(value) : toText(value));
      case 'url':
        return (value) => extractMediaUrl(value) ?? toText(value);
      case 'number': {
        const readText = property_config.has_decimal_comma ? readDecimalComma : toNumberValue;
        return (value) => {
          if (typeof value === 'number') return value;
          const text = toText(value);
          return readText(text) ?? toNumberValue(value) ?? toNumberValue(text) ?? readNumberText(text);
        };
      }
      case 'checkbox':
        return (value) => {
          const own = isRecord(value) && 'checkbox' in value ? value.checkbox : value;
          return parseFormBoolean(typeof own === 'number' ? own : toText(own)) ?? false;
        };
      case 'option':
        return (value) => toOptions(toEntries(value, isChoice)[0] ?? null);
      case 'options':
        return (value) => toEntries(value, isChoice).flatMap((entry) => toOptions(entry) || []);
      case 'people':
        return (value) =>
          toEntries(value, (entry) => isRecord(entry) && 'id' in entry && !isOption(entry) && !entry.url);
      case 'files':
        return (value) => toEntries(value, isRecord).filter(extractMediaUrl);
      case 'place':
        return (value) => (isRecord(value) && value.type === 'place' ? value : toText(value));
      case 'date': {
        const order = property_config.is_day_first ? 'day first' : 'month first';
        const readText = memoizeByText((text) => {
          const date = readDate(withFullYears(text), order, null);
          return date?.end ? date : (date?.start ?? '');
        });
        return (value) => (isRecord(value) ? value : readText(toText(value)));
      }
      case 'button':
      case 'id':
      case 'time':
      case 'author':
      case 'result':
      case 'links':
        return (value) => value;
    }
  })();
  return (value) => (value === null || value === undefined ? value : read(value));
}

/** Reads a stored value as a text of its property: what a cell starts from, and what a typed text is compared with. */
export function compileTextReader(property: SchemaProperty): (stored: unknown) => string {
  const convert = compileEarlierValueReader(property);
  return (stored) => extractTextFromRichText(convert ? convert(stored) : stored);
}

/**
 * Gives a text, or its runs, the form in which a property of texts keeps it. One that could be taken for an earlier
 * value, such as the id of an option, says that it is a text.
 */
export function compileTextWriter(property: SchemaProperty): (typed: PropertyValue) => PropertyValue {
  const read = compileTextReader(property);
  return (typed) => {
    const text = extractTextFromRichText(typed);
    return read(typed) === text ? typed : { rich_text: toRichText(text) };
  };
}
