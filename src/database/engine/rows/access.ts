import type {
  DatabaseAccessConfig,
  DatabaseAccessLevel,
  DatabaseRow,
  SchemaProperty,
} from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { getPeopleProperties } from '../values/propertyLists';
import { getRawPropertyValue, propertyStub } from '../values/values';

export { getPeopleProperties };

export const DATABASE_ACCESS_LEVELS = {
  PRIVATE: 'private',
  WORKSPACE: 'workspace',
  PUBLIC: 'public',
  RESTRICTED: 'restricted',
} as const;
const LEVELS: readonly DatabaseAccessLevel[] = Object.values(DATABASE_ACCESS_LEVELS);

/** The access settings of a database. Without the schema, a stored person property is trusted to exist. */
export function normalizeDatabaseAccessConfig(
  settings: unknown,
  schema: readonly SchemaProperty[] = [],
): DatabaseAccessConfig {
  const stored = isRecord(settings) ? settings : {};
  const level = stored.access_level || stored.database_access_level;
  const storedId = stored.person_property_id ? String(stored.person_property_id) : null;
  const people = getPeopleProperties(schema);
  const isValid = people.length === 0 ? storedId !== null : people.some((one) => one.property_id === storedId);
  return {
    access_level: isOneOf(LEVELS, level) ? level : 'workspace',
    can_duplicate: stored.can_duplicate !== false,
    can_export: stored.can_export !== false,
    person_property_access_enabled: stored.person_property_access_enabled === true && isValid,
    person_property_id: storedId,
  };
}

/**
 * A change of the settings with what it takes along: whoever restricts rows by a People property means one, and without any,
 * nobody would see a row.
 */
export function completeAccessChange(
  change: Partial<DatabaseAccessConfig>,
  { access_level, person_property_id }: DatabaseAccessConfig,
  schema: readonly SchemaProperty[],
): Partial<DatabaseAccessConfig> {
  const people = getPeopleProperties(schema).map(({ property_id }) => property_id);
  const needsProperty = change.access_level === 'restricted' || change.person_property_access_enabled === true;
  if (needsProperty) {
    const id = people.find((one) => one === person_property_id) ?? people[0] ?? null;
    return { ...change, person_property_access_enabled: id !== null, person_property_id: id };
  }
  const isLifted = change.person_property_access_enabled === false || change.person_property_id === null;
  return isLifted && access_level === 'restricted' ? { ...change, access_level: 'workspace' } : change;
}

/** Whether a loaded row may be shown. What may be loaded at all is decided where the rows are stored. */
export function isRowVisibleToUser({
  row,
  userId,
  config,
}: {
  row: DatabaseRow;
  userId: string | null | undefined;
  config: unknown;
}): boolean {
  const access = normalizeDatabaseAccessConfig(config);
  if (access.access_level === 'public') return true;
  if (access.access_level === 'private') return Boolean(userId) && (!row.created_by || row.created_by === userId);
  if (!access.person_property_access_enabled) return access.access_level === 'workspace';
  const people = getRawPropertyValue(row, propertyStub(access.person_property_id ?? ''));
  const named = Array.isArray(people) ? people.map(personKey) : [];
  // One that names nobody would be lost to all.
  return Boolean(userId) && (named.length > 0 ? named.includes(String(userId)) : row.created_by === userId);
}

function personKey(person: unknown): string {
  return String(isRecord(person) ? person.id || person.user_id || person.email || person.name || '' : person);
}
