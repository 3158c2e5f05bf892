import { BackendClient } from '../../core/backend/BackendClient';
import { type NamedChange, nameHeader, waitHeader } from '../../core/backend/changeNames';
import { stripUiState } from '../../database/engine/rows/rows';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import type { RowProperties, SchemaProperty } from '../../shared/databaseTypes';
import { asRecord } from '../../shared/json';
import type { BlockRecord, JsonRecord, PageRecord } from '../../shared/records';
import { withUnloadGuard } from '../autosave/leaveGuard';
import { makeOnce } from '../autosave/reconnect';
import { getAvailableDatabases, updatePage } from '../pages/pageWrites';
import { buildNewRowData, createBlock, createRow, duplicateRow, queryRows } from './databaseRows';
import {
  addPropertyOption,
  createDatabaseProperty,
  deleteDatabaseProperty,
  getDatabaseSchema,
  getNextNumber,
  getPropertyReaders,
  updateDatabaseProperty,
} from './databaseSchemas';
import { type RowAuthor, storeRowPositions, withStatus } from './rowPositions';
import { type RowChange, saveRowValues, saveValuesOfRows } from './rowWrites';

export interface DatabaseBlockUpdate {
  /** The changed keys; of `metadata`, and of its `database_access`, the changed ones too. */
  properties?: JsonRecord;
  /** What the texts among them were made from, as `sendEdits` tells it. */
  typedOver?: JsonRecord;
}

/** Changes some settings of a database, such as its title or who may see it; what was stored besides them stays. */
async function updateDatabaseBlock(
  databaseId: string,
  { properties = {}, typedOver = {} }: DatabaseBlockUpdate,
  change?: NamedChange,
): Promise<Pick<BlockRecord, 'id' | 'properties'> & Pick<PageRecord, 'overtaken'>> {
  const saved = await withUnloadGuard(() => updatePage(databaseId, { properties, typed_over: typedOver }, { change }));
  return { id: databaseId, properties: asRecord(saved.properties), overtaken: saved.overtaken };
}

export interface RowUpdate extends Omit<RowChange, 'values'> {
  /** The changed values. */
  properties?: RowProperties;
}

/** Stores the changed values of a row and gives all its values as they are stored now. */
const updateRowProperties = async (rowId: string, { properties, ...change }: RowUpdate): Promise<RowProperties> =>
  (await saveRowValues(rowId, { ...change, values: stripUiState(properties) })).properties;

async function trashRows(
  rowIds: string | readonly string[],
  { userId = null, now = new Date().toISOString() }: RowAuthor = {},
): Promise<void> {
  const ids = typeof rowIds === 'string' ? [rowIds] : rowIds;
  for (const chunk of chunksOf(ids, IDS_PER_REQUEST)) {
    await makeOnce(async (change) => {
      const { error, status } = await BackendClient.from('blocks')
        .update({ in_trash: true, updated_at: now, last_edited_by: userId })
        .in('id', chunk)
        .eq('type', 'database_row')
        .setHeader(...nameHeader(change))
        .setHeader(...waitHeader(change));
      if (error) throw withStatus(error, status);
    });
  }
}

/** The properties of a relation's target that a rollup can show. */
const getDatabasePropertiesForRollup = (databaseId: string): Promise<SchemaProperty[]> => getDatabaseSchema(databaseId);

/** The rows of databases: what screens read of them and write to them. */
export const DatabaseService = {
  queryRows,
  loadSchema: getDatabaseSchema,

  buildNewRowData,
  createRow,
  createBlock,
  duplicateRow,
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
  getNextNumber,
  getPropertyReaders,
  getAvailableDatabases,
};
