import type { DatabaseRow, PropertyType, SchemaProperty } from '../../../shared/databaseTypes';
import { SYSTEM_PROPERTY_TYPES } from '../../engine/rows/rows';
import type { Accessor } from '../../engine/values/values';
import { compileAccessor, compileStoredAccessor } from '../../engine/values/values';

/** Types that show or change more of their row than their own value. */
const WHOLE_ROW = new Set<PropertyType>(['formula', 'rollup', 'relation', 'button']);

const readers = new WeakMap<SchemaProperty, Accessor>();

function compile(property: SchemaProperty): Accessor {
  if (WHOLE_ROW.has(property.property_type)) return (row) => row;
  return SYSTEM_PROPERTY_TYPES.has(property.property_type)
    ? compileAccessor(property)
    : compileStoredAccessor(property);
}

/** What a cell shows of its row; as long as this stays the same, the cell need not re-render. */
export function cellValue(row: DatabaseRow | undefined, property: SchemaProperty | undefined): unknown {
  if (!row || !property) return undefined;
  let read = readers.get(property);
  if (!read) {
    read = compile(property);
    readers.set(property, read);
  }
  return read(row);
}
