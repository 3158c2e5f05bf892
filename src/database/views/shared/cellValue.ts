import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { SYSTEM_PROPERTY_TYPES } from '../../engine/rows/rows';
import { kindOf, type ValueKind } from '../../engine/values/propertyTypes';
import type { Accessor } from '../../engine/values/values';
import { compileAccessor, compileStoredAccessor } from '../../engine/values/values';

/** What shows or changes more of its row than its own value. */
const WHOLE_ROW: readonly ValueKind[] = ['result', 'links', 'button'];

const readers = new WeakMap<SchemaProperty, Accessor>();

function compile(property: SchemaProperty): Accessor {
  if (WHOLE_ROW.includes(kindOf(property.property_type))) return (row) => row;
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
