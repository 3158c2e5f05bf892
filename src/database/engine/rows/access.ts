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
  return Boolean(userId) && Array.isArray(people) && people.some((person) => personKey(person) === userId);
}

function personKey(person: unknown): string {
  return String(isRecord(person) ? person.id || person.user_id || person.email || person.name || '' : person);
}
