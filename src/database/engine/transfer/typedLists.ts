import type { PersonRef, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { kindOf } from '../values/propertyTypes';
import { compileListSplitter } from './csvImport';
import { linkImportedOptions } from './importedOptions';

/** Finds people by their names or email addresses. A name that nobody or several people have stands for nobody. */
export type FindPeople = (names: readonly string[]) => Promise<ReadonlyMap<unknown, PersonRef | null>>;

/** The options or people that a text such as "Ada, Bo" names. An unknown name stays one, as in an imported file. */
export async function readTypedList(
  property: SchemaProperty,
  typed: PropertyValue,
  findPeople: FindPeople,
): Promise<unknown[]> {
  const entries: unknown[] = Array.isArray(typed) ? typed : compileListSplitter(property)(String(typed));
  if (kindOf(property.property_type) === 'people') {
    const people = await findPeople(entries.filter((entry) => typeof entry === 'string'));
    return entries.map((entry) => people.get(entry) ?? entry);
  }
  const [linked] = linkImportedOptions(property, [{ [property.property_id]: entries }]);
  const options = linked?.[property.property_id];
  return Array.isArray(options) ? options : entries;
}
