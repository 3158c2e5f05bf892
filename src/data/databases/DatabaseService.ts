import { BackendClient } from '../../core/backend/BackendClient';
import { hasDateReminder, isStillToRemind, propertyIdOf } from '../../database/engine/dates/dateReminders';
import { normalizeDatabaseAccessConfig } from '../../database/engine/rows/access';
import { stripUiState } from '../../database/engine/rows/rows';
import { normalizeSchemaProperties } from '../../database/engine/values/schema';
import { joinTypedTexts } from '../../database/engine/values/typedTexts';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import type { PropertyValue, RowProperties, SchemaProperty, SchemaPropertyInput } from '../../shared/databaseTypes';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { BlockRecord, JsonRecord } from '../../shared/records';
import { getAvailableDatabases } from '../pages/pageWrites';
import { TaskReminderService } from '../reminders/TaskReminderService';
import {
  buildNewRowData,
  createBlock,
  createRow,
  duplicateRow,
  findHighestNumbers,
  type NewRowOptions,
  queryRows,
} from './databaseRows';
import {
  addPropertyOption,
  createDatabaseProperty,
  deleteDatabaseProperty,
  getDatabaseSchema,
  updateDatabaseProperty,
} from './databaseSchemas';
import { storeRowPositions } from './rowPositions';
import {
  changeStoredProperties,
  type RowAuthor,
  type SavedRow,
  saveRowValues,
  saveValuesOfRows,
  sendBeforeClosing,
  type ValueWrite,
  withStatus,
  withUnloadGuard,
} from './rowWrites';

/** A list of properties, or a record of them by their ids. */
export type SchemaInput = readonly SchemaPropertyInput[] | Readonly<Record<string, SchemaPropertyInput>>;

export interface DatabaseBlockUpdate extends ValueWrite {
  /** The changed keys; `undefined` takes a key away. */
  properties?: JsonRecord;
  /** Changed keys of `properties.metadata`, and of its `database_access`. */
  metadata?: JsonRecord;
}

/** Changes some settings of a database, such as its title or who may see it; what was stored besides them stays. */
async function updateDatabaseBlock(
  databaseId: string,
  { properties = {}, metadata = {}, typedOver = {}, ...author }: DatabaseBlockUpdate,
): Promise<Pick<BlockRecord, 'id' | 'properties'>> {
  // Of the settings in `metadata`, only some may be given, which needs what is stored.
  if (!properties.metadata) sendBeforeClosing(databaseId, properties, typedOver);
  const change = (stored: RowProperties) => {
    const before = asRecord(stored.metadata);
    const changed = { ...asRecord(properties.metadata), ...metadata };
    if (changed.database_access) {
      const access = asRecord(before.database_access ?? stored.database_access);
      changed.database_access = normalizeDatabaseAccessConfig({ ...access, ...asRecord(changed.database_access) });
    }
    return { ...stored, ...joinTypedTexts(properties, typedOver, stored), metadata: { ...before, ...changed } };
  };
  const saved = await withUnloadGuard(() => changeStoredProperties(databaseId, 'database', author, change));
  if (!saved) throw new Error('Database block was not updated. Reload and try again.');
  return { id: databaseId, properties: saved.properties };
}

export interface RowUpdate extends ValueWrite {
  properties?: RowProperties;
  schema?: SchemaInput;
  /** Which of the properties changed; all of them when it is left out. */
  updatedPropertyIds?: readonly string[] | null;
}

const carriesReminder = (property: SchemaProperty, ...values: PropertyValue[]) =>
  hasDateReminder(property) || values.some((value) => value !== undefined && hasDateReminder(property, value));

/** Includes the previous value, so that a removed reminder is canceled. */
async function syncDatePropertyReminders(
  rowId: string,
  schema: SchemaInput,
  changedIds: readonly string[],
  { properties, previous }: Pick<SavedRow, 'properties' | 'previous'>,
  isNewRow = false,
): Promise<void> {
  const changed = normalizeSchemaProperties(schema).filter((property) => {
    const id = propertyIdOf(property);
    return changedIds.includes(id) && carriesReminder(property, properties[id], previous[id]);
  });
  const syncs = changed.map((property) => {
    const value = properties[propertyIdOf(property)];
    const source = { targetBlockId: rowId, property, value, rowProperties: properties };
    return TaskReminderService.syncDatePropertyReminder(source, isNewRow);
  });
  for (const result of await Promise.allSettled(syncs)) {
    if (result.status === 'rejected') {
      logger.error('[DatabaseService] Failed to sync date property reminder:', result.reason);
    }
  }
}

/**
 * Stores the changed values of a row and gives all its values as they are stored now. A screen passes the row as it
 * holds it; only the values named in `updatedPropertyIds` are taken from that.
 */
async function updateRowProperties(
  rowId: string,
  { properties = {}, schema = [], updatedPropertyIds, ...author }: RowUpdate,
): Promise<RowProperties> {
  const given = stripUiState(properties);
  const changedIds = updatedPropertyIds?.length ? updatedPropertyIds : Object.keys(given);
  const saved = await saveRowValues(rowId, Object.fromEntries(changedIds.map((id) => [id, given[id]])), author);
  await syncDatePropertyReminders(rowId, schema, changedIds, saved);
  return saved.properties;
}

/** A new row may hold dates already: from the day of a calendar, a form, a template or the row that it copies. */
async function addReminders(rowId: string, schema: SchemaInput = [], properties: RowProperties = {}): Promise<void> {
  const dates = normalizeSchemaProperties(schema).filter((property) =>
    isStillToRemind({ targetBlockId: rowId, property, value: properties[propertyIdOf(property)] }),
  );
  await syncDatePropertyReminders(rowId, dates, Object.keys(properties), { properties, previous: {} }, true);
}

async function createRowWithReminders(databaseId: string, options: NewRowOptions): Promise<BlockRecord> {
  const row = await createRow(databaseId, options);
  await addReminders(row.id, options.schema, row.properties);
  return row;
}

async function duplicateRowWithReminders(options: Parameters<typeof duplicateRow>[0]): ReturnType<typeof duplicateRow> {
  const copy = await duplicateRow(options);
  await addReminders(copy.id, options.schema, options.sourceRow.properties);
  return copy;
}

async function trashRows(
  rowIds: string | readonly string[],
  { userId = null, now = new Date().toISOString() }: RowAuthor = {},
): Promise<void> {
  const ids = typeof rowIds === 'string' ? [rowIds] : rowIds;
  for (const chunk of chunksOf(ids, IDS_PER_REQUEST)) {
    const { error, status } = await BackendClient.from('blocks')
      .update({ in_trash: true, updated_at: now, last_edited_by: userId })
      .in('id', chunk)
      .eq('type', 'database_row');
    if (error) throw withStatus(error, status);
  }
}

/** The properties of a relation's target that a rollup can show. */
const getDatabasePropertiesForRollup = (databaseId: string): Promise<SchemaProperty[]> => getDatabaseSchema(databaseId);

/** The rows of databases: what screens read of them and write to them. */
export const DatabaseService = {
  queryRows,
  loadSchema: getDatabaseSchema,

  buildNewRowData,
  findHighestNumbers,
  createRow: createRowWithReminders,
  createBlock,
  duplicateRow: duplicateRowWithReminders,
  updateDatabaseBlock,
  updateRowProperties,
  saveValuesOfRows,
  trashRows,
  updateRowPositions: storeRowPositions,

  getDatabaseSchema,
  getDatabasePropertiesForRollup,
  createDatabaseProperty,
  updateDatabaseProperty,
  addPropertyOption,
  deleteDatabaseProperty,
  getAvailableDatabases,
};
