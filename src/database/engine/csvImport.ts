import Papa from 'papaparse';
import { compileValueReader, getWritableProperties } from './formValues';
import type { PropertyType, RowProperties, SchemaProperty, TimeContext } from './types';
import { getPropertyOptions, normalizeSchemaProperty } from './values';

/** One line of a file: its texts by the names in the first line. */
export type CsvRecord = Record<string, string>;

export interface CsvContent {
  headers: string[];
  records: CsvRecord[];
}

const DELIMITERS = [',', ';', '\t', '|'];

/** The delimiter of the first line. Texts further down may hold more of another. */
function findDelimiter(text: string): string {
  const found = new Set<string>();
  let isQuoted = false;
  for (const character of text) {
    if (character === '"') isQuoted = !isQuoted;
    else if (isQuoted) continue;
    else if (character === '\n' || character === '\r') break;
    else found.add(character);
  }
  return DELIMITERS.find((delimiter) => found.has(delimiter)) ?? ',';
}

export function parseCsvText(text: string): CsvContent {
  const { data, errors } = Papa.parse<string[]>(text, { delimiter: findDelimiter(text), skipEmptyLines: true });
  const [error] = errors;
  if (error) throw new Error(error.message || 'Unable to parse CSV file');
  const [headers = [], ...lines] = data;
  const create = recordMaker<string>(headers);
  return { headers, records: lines.map((fields, index) => toRecord(create(), headers, fields, index)) };
}

/** Makes records that hold every name as a plain key. Only one name needs the slower kind without a prototype. */
function recordMaker<Value>(names: readonly string[]): () => Record<string, Value> {
  return names.includes('__proto__') ? () => Object.create(null) : () => ({});
}

function toRecord(record: CsvRecord, headers: readonly string[], fields: readonly string[], index: number): CsvRecord {
  if (fields.length !== headers.length) {
    const fault = fields.length < headers.length ? 'Too few fields' : 'Too many fields';
    throw new Error(`${fault} in row ${index + 1}: expected ${headers.length} fields but parsed ${fields.length}`);
  }
  for (let place = 0; place < headers.length; place += 1) record[headers[place] ?? ''] = fields[place] ?? '';
  return record;
}

export interface CsvImportMapping {
  /** The name in the first line of the file. */
  source: string;
  target_property_id: string | null;
  target_property_name: string | null;
  target_property_type: PropertyType;
  action: 'map' | 'skip';
}

/** Which column goes to which property: the one of the same name. */
export function buildCsvImportMapping(
  headers: readonly string[],
  schema: readonly SchemaProperty[],
): CsvImportMapping[] {
  const byName = new Map(
    schema.map((property) => {
      const normalized = normalizeSchemaProperty(property);
      return [(normalized.property_name || normalized.property_id).trim().toLowerCase(), normalized];
    }),
  );
  return headers.map((source) => {
    const target = byName.get(source.trim().toLowerCase());
    return {
      source,
      target_property_id: target?.property_id ?? null,
      target_property_name: target?.property_name ?? null,
      target_property_type: target?.property_type ?? 'text',
      action: target ? 'map' : 'skip',
    };
  });
}

/** The properties of one new row for each line of the file. */
export function mapCsvRecords(
  records: readonly CsvRecord[],
  mapping: readonly CsvImportMapping[],
  schema: readonly SchemaProperty[],
  time?: TimeContext,
): RowProperties[] {
  const columns = getWritableProperties(schema).flatMap((property) => {
    const id = property.property_id;
    const source = mapping.findLast((entry) => entry.action === 'map' && entry.target_property_id === id)?.source;
    return source === undefined ? [] : { id, source, read: compileFieldReader(property, time) };
  });
  const create = recordMaker<unknown>(columns.map((column) => column.id));
  return records.map((record) => {
    const properties: RowProperties = create();
    for (const { id, source, read } of columns) {
      const value = read(Object.hasOwn(record, source) ? (record[source] ?? '') : '');
      if (value !== undefined) properties[id] = value;
    }
    return properties;
  });
}

function compileFieldReader(property: SchemaProperty, time?: TimeContext): (text: string) => unknown {
  const read = compileValueReader(property, time);
  switch (normalizeSchemaProperty(property).property_type) {
    case 'multi_select': {
      const names = new Set(getPropertyOptions(property).map((option) => String(option.name)));
      return (text) => read(splitNames(text, names));
    }
    case 'people':
      return (text) => read(splitNames(text, new Set()));
    default:
      return read;
  }
}

/** The names in a text such as "Home, Salt, pepper"; a known name may hold commas itself. */
function splitNames(text: string, known: ReadonlySet<string>): string[] {
  const parts = text.split(',');
  const mostParts = Math.max(1, ...[...known].map((name) => name.split(',').length));
  const names: string[] = [];
  for (let first = 0; first < parts.length; ) {
    let end = Math.min(parts.length, first + mostParts);
    while (end > first + 1 && !known.has(parts.slice(first, end).join(',').trim())) end -= 1;
    names.push(parts.slice(first, end).join(',').trim());
    first = end;
  }
  return names.filter(Boolean);
}
