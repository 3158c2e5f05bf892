import type { DatabaseRow, SchemaProperty } from '../../src/database/engine/types';
import { compileAccessor } from '../../src/database/engine/values';

/** All text in a value: of options and people their names, of dates their days, of runs what they say. */
function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  if (typeof value === 'number') return String(value);
  if (Array.isArray(value)) return value.map(textOf).join(' ');
  if (typeof value !== 'object' || value === null) return '';
  const record: { plain_text?: unknown; text?: unknown; name?: unknown } = value;
  if (typeof record.plain_text === 'string') return record.plain_text;
  return Object.entries(value)
    .filter(([key]) => key !== 'id' && key !== 'color' && key !== 'type')
    .map(([, entry]) => textOf(entry))
    .join(' ');
}

/** Whether a row shows the searched text in any of its properties, in any letter case. */
export function compileRowSearch(search: string, schema: SchemaProperty[]): ((row: DatabaseRow) => boolean) | null {
  const wanted = search.trim().toLowerCase();
  if (wanted === '') return null;
  const readers = schema
    .filter((property) => property.property_type !== 'checkbox' && !property.property_type.startsWith('created_by'))
    .map(compileAccessor);
  return (row) => readers.some((read) => textOf(read(row)).toLowerCase().includes(wanted));
}

/** Whether any text below a JSON value holds the searched one; keys, ids and type names do not count. */
export function holdsText(value: unknown, lowerCaseText: string): boolean {
  if (typeof value === 'string') return value.toLowerCase().includes(lowerCaseText);
  if (typeof value === 'number') return String(value).includes(lowerCaseText);
  if (typeof value !== 'object' || value === null) return false;
  return Object.entries(value).some(
    ([key, entry]) => key !== 'id' && key !== 'type' && holdsText(entry, lowerCaseText),
  );
}
