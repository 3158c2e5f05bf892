import type { PropertyType, RowProperties, SchemaProperty } from '../../../shared/databaseTypes';
import { memoizeByText } from '../../../shared/objects';
import { truncatePreviewText } from '../layouts/cards';
import { compileValueReader, getWritableProperties } from '../values/formValues';
import { kindOf } from '../values/propertyTypes';
import { getTitlePropertyId } from '../values/rowPages';
import { extractTextFromRichText } from '../values/text';
import { getPropertyOptions } from '../values/values';
import { type CsvContext, compileDateTextReader, describeAssumedOrder, type Language } from './csvDates';
import { type ColumnSigns, compileNumberTextReader, compileSignFinder, describeAssumedSigns } from './csvNumbers';
import type { CsvRecord } from './csvText';

export interface CsvImportMapping {
  /** The name in the first line of the file. */
  source: string;
  target_property_id: string | null;
  target_property_name: string | null;
  target_property_type: PropertyType;
  action: 'map' | 'skip';
}

/**
 * Which column goes to which property: the one of the same name, else of the same name in other letter case. A property
 * whose own column is in the file takes no other, and a column that belongs to a computed property goes nowhere.
 */
export function buildCsvImportMapping(
  headers: readonly string[],
  schema: readonly SchemaProperty[],
): CsvImportMapping[] {
  const findOwn = (source: string) => schema.findLast(({ property_name }) => property_name === source);
  const present = new Set(headers.map(findOwn));
  const others = schema.filter((property) => !present.has(property));
  const byName = new Map(others.map((property) => [property.property_name.trim().toLowerCase(), property]));
  const writable = new Set(getWritableProperties(schema));
  return headers.map((source) => {
    const named = findOwn(source) ?? byName.get(source.trim().toLowerCase());
    const target = named && writable.has(named) ? named : undefined;
    return {
      source,
      target_property_id: target?.property_id ?? null,
      target_property_name: target?.property_name ?? null,
      target_property_type: target?.property_type ?? 'text',
      action: target ? 'map' : 'skip',
    };
  });
}

/** Rows without a name cannot be told apart, so when no column has them, the first one without a place gives them. */
export function withNameColumn(
  mapping: readonly CsvImportMapping[],
  schema: readonly SchemaProperty[],
): readonly CsvImportMapping[] {
  const title = schema.find(({ property_type }) => property_type === 'title');
  const first = mapping.find(({ action, source }) => action === 'skip' && source.trim() !== '');
  const isNamed = mapping.some(({ target_property_id }) => target_property_id === title?.property_id);
  // A file that has nothing in common with the database was chosen by mistake.
  if (!title || !first || isNamed || mapping.every(({ action }) => action === 'skip')) return mapping;
  const named: CsvImportMapping = {
    source: first.source,
    target_property_id: title.property_id,
    target_property_name: title.property_name,
    target_property_type: 'title',
    action: 'map',
  };
  return mapping.map((entry) => (entry === first ? named : entry));
}

/** The properties of one new row for each line of the file. */
export function mapCsvRecords(
  records: readonly CsvRecord[],
  mapping: readonly CsvImportMapping[],
  schema: readonly SchemaProperty[],
  context: CsvContext,
): RowProperties[] {
  const findSigns = numberSignsOf(records, mapping, schema, context);
  const columns = getWritableProperties(schema).flatMap((property) => {
    const id = property.property_id;
    const source = mapping.findLast((entry) => entry.action === 'map' && entry.target_property_id === id)?.source;
    if (source === undefined) return [];
    const texts = () => textsOf(records, source);
    return { id, source, read: compileFieldReader(property, texts, () => findSigns(source, property), context) };
  });
  return records.map((record) => {
    let row: RowProperties = {};
    for (const { id, source, read } of columns) {
      const value = read(textOf(record, source));
      if (value === undefined) continue;
      // Assigning to "__proto__" would make no key.
      if (id === '__proto__') row = { ...row, [id]: value };
      else row[id] = value;
    }
    return row;
  });
}

/** The rows that are named, of those with a value that could not be read. */
const MOST_NAMES = 3;

/** What the person should know about a merge besides its rows. `rows` holds one entry per record. */
export function describeMerge(
  records: readonly CsvRecord[],
  mapping: readonly CsvImportMapping[],
  rows: readonly RowProperties[],
  schema: readonly SchemaProperty[],
  language?: Language,
): string[] {
  // Of two columns for one property the later wins.
  const used = mapping.filter((entry, index) => {
    const id = entry.target_property_id;
    return id !== null && mapping.findLastIndex((other) => other.target_property_id === id) === index;
  });
  const skipped = mapping
    .filter((entry) => entry.source && !used.includes(entry))
    .map(({ source, action }) => (action === 'map' ? `${source} (named twice)` : source));
  const findSigns = numberSignsOf(records, mapping, schema, language);
  const assumed = used.flatMap(({ source, target_property_id: id }) => {
    const property = schema.find(({ property_id }) => property_id === id);
    const texts = () => textsOf(records, source);
    if (property && kindOf(property.property_type) === 'number')
      return describeAssumedSigns(source, texts(), findSigns(source, property));
    return (property?.property_type === 'date' && describeAssumedOrder(source, property, texts(), language)) || [];
  });
  const titleId = getTitlePropertyId(schema);
  const unread = used.flatMap(({ source, target_property_id: id }) => {
    const isUnread = (_row: RowProperties, line: number) =>
      textOf(records[line] ?? {}, source).trim() !== '' && rows[line]?.[id ?? ''] === undefined;
    const lacking = rows.filter(isUnread);
    const names = lacking
      .slice(0, MOST_NAMES)
      .map((row) => truncatePreviewText(extractTextFromRichText(row[titleId])) || 'Untitled');
    const others = lacking.length - names.length;
    const more = others > 0 ? ` and ${others} more` : '';
    return names.length > 0 ? `${lacking.length} in ${source} (${names.join(', ')}${more})` : [];
  });
  return [
    ...(skipped.length > 0 ? [`Columns not imported: ${skipped.join(', ')}`] : []),
    ...assumed,
    ...(unread.length > 0 ? [`Unreadable values left empty: ${unread.join(', ')}`] : []),
  ];
}

const MOST_COLUMNS = 12;

function listNames(names: readonly string[]): string {
  const shown = names.slice(0, MOST_COLUMNS).map((name) => truncatePreviewText(name));
  const others = names.length - shown.length;
  return others > 0 ? `${shown.join(', ')} and ${others} more` : shown.join(', ');
}

/** Why a file gives no rows, and what to do about it. */
export function explainNoRows(
  records: readonly CsvRecord[],
  mapping: readonly CsvImportMapping[],
  schema: readonly SchemaProperty[],
): string {
  const headings = mapping.map(({ source }) => source.trim()).filter(Boolean);
  if (headings.length === 0) return 'The file is empty. Choose one with a line of headings and a line for each row.';
  const columns = mapping.filter(({ action }) => action === 'map').map(({ source }) => source);
  if (columns.length === 0) {
    const own = getWritableProperties(schema).map(({ property_name }) => property_name);
    return `No column of the file is called like one that can be filled here. The file has: ${listNames(headings)}. The database has: ${listNames(own)}. Rename the headings in the file, or the columns here, and merge it again.`;
  }
  if (records.length === 0) return 'The file has headings, but no rows below them. Add some, and merge it again.';
  return `The file has no values that this database can read in ${listNames(columns)}. Correct them, and merge it again.`;
}

/** A missing key can resolve to an inherited member such as "constructor". */
function textOf(record: CsvRecord, source: string): string {
  const text: unknown = record[source];
  return typeof text === 'string' ? text : '';
}

const textsOf = (records: readonly CsvRecord[], source: string) => records.map((record) => textOf(record, source));

function numberSignsOf(
  records: readonly CsvRecord[],
  mapping: readonly CsvImportMapping[],
  schema: readonly SchemaProperty[],
  language?: Language,
): (source: string, property: SchemaProperty) => ColumnSigns {
  const ids = new Set(
    schema.filter((property) => kindOf(property.property_type) === 'number').map((one) => one.property_id),
  );
  const columns = mapping
    .filter(({ target_property_id: id }) => id !== null && ids.has(id))
    .map(({ source }) => source);
  return compileSignFinder(columns, (column) => textsOf(records, column), language);
}

function compileFieldReader(
  property: SchemaProperty,
  texts: () => string[],
  findSigns: () => ColumnSigns,
  context: CsvContext,
): (text: string) => unknown {
  const read = compileValueReader(property, context);
  switch (kindOf(property.property_type)) {
    case 'date':
      return compileDateTextReader(property, texts, context);
    case 'number':
      return compileNumberTextReader(findSigns);
    case 'options':
    case 'people': {
      const split = compileListSplitter(property);
      return memoizeByText((text) => read(split(text)));
    }
    case 'checkbox':
    case 'text':
      return memoizeByText(read);
    default:
      // Reading these costs less than looking them up.
      return read;
  }
}

/** Splits a text into the names of options or people. */
export function compileListSplitter(property: SchemaProperty): (text: string) => string[] {
  if (kindOf(property.property_type) === 'people') return splitNames;
  return compileSplitter(getPropertyOptions(property).map((option) => String(option.name)));
}

function splitNames(text: string): string[] {
  const names = text.split(',').map((name) => name.trim());
  return names.includes('') ? names.filter(Boolean) : names;
}

/** Splits texts such as "Home, Salt, pepper" into names, of which a known one may hold commas itself. */
function compileSplitter(known: readonly string[]): (text: string) => string[] {
  const withCommas = new Set(known.filter((name) => name.includes(',')));
  if (withCommas.size === 0) return splitNames;
  const mostParts = Math.max(...known.map((name) => name.split(',').length));
  return (text) => {
    const parts = text.split(',');
    const names: string[] = [];
    for (let first = 0; first < parts.length; ) {
      let end = Math.min(parts.length, first + mostParts);
      while (end > first + 1 && !withCommas.has(parts.slice(first, end).join(',').trim())) end -= 1;
      names.push(parts.slice(first, end).join(',').trim());
      first = end;
    }
    return names.filter(Boolean);
  };
}
