import type { SchemaProperty } from '../../../shared/databaseTypes';
import { isPlainRecord, type JsonRecord } from '../../../shared/json';
import { getDefaultViewFormat, LAYOUTS } from '../layouts/layouts';
import { normalizeSchemaProperties } from '../values/schema';
import { buildMissingSystemProperties, isSystemProperty } from './rows';

const STATUS_OPTIONS = [
  { id: 'not-started', name: 'Not started', color: 'gray' },
  { id: 'planning', name: 'Planning', color: 'brown' },
  { id: 'in-progress', name: 'In progress', color: 'blue' },
  { id: 'cancelled', name: 'Cancelled', color: 'red' },
  { id: 'done', name: 'Done', color: 'green' },
];

/** Whether the block of a database says that its setup has ended. */
export const isSetUp = ({ database, _needsSetup }: JsonRecord): boolean =>
  _needsSetup === false || (_needsSetup !== true && isPlainRecord(database));

/** What the block of a new database holds. */
export const newDatabaseRecord = (id: string): JsonRecord => ({
  id,
  properties: {
    Name: { id: 'name', name: 'Name', type: 'title' },
    Status: { id: 'status', name: 'Status', type: 'status', options: STATUS_OPTIONS },
  },
  rows: [],
});

/** The properties of a new database; `stored` are those that an interrupted setup has left. */
export function firstProperties(databaseId: string, stored: readonly SchemaProperty[]): SchemaProperty[] {
  const hasTitle = stored.some((property) => property.property_type === 'title');
  const own = [
    !hasTitle && { property_id: 'title', property_name: 'Name', property_type: 'title' },
    !stored.some((property) => property.property_id === 'status') && {
      property_id: 'status',
      property_name: 'Status',
      property_type: 'status',
      property_config: { options: STATUS_OPTIONS },
    },
  ].filter((property) => property !== false);
  const last = Math.max(0, ...stored.map((property) => property.property_position ?? 0));
  const added = own.map((property, index) => ({ ...property, property_position: last + 1 + index }));
  const properties = [...stored, ...normalizeSchemaProperties(added)];
  return [...properties, ...buildMissingSystemProperties(databaseId, properties)];
}

/** A new database shows what a person fills in; times and authors can be added to the view. */
export function firstView(properties: readonly SchemaProperty[]) {
  const own = properties.filter((property) => !isSystemProperty(property)).map((property) => property.property_id);
  return {
    name: 'Table',
    view_type: 'table' as const,
    config: { icon: LAYOUTS.table.icon, view_order: 10, ...(own.length > 0 && { visible_properties: own }) },
    format: getDefaultViewFormat('table', properties),
    query: { filter: [], sorts: [], groups: [] },
    is_default: true,
  };
}
