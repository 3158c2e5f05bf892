import { dequal } from 'dequal';
import type { DatabaseOperations } from '../../../data/databases/databaseOperations';
import { failureMessage } from '../../../data/databases/networkFailure';
import type { PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { extractTextFromRichText, toRichText } from '../../engine/values/text';
import { getRawPropertyValue, propertyStub } from '../../engine/values/values';
import type { NewRows } from '../rows/newRows';
import type { RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';

export interface CellSaves {
  /** Shows a value at once and stores it; true when it is stored. */
  saveCell(rowId: string, propertyId: string, value: PropertyValue): Promise<boolean>;
  /** Sends a value again that could not be stored. */
  retryCell(rowId: string, propertyId: string): Promise<boolean>;
}

const isEmpty = (value: PropertyValue) =>
  value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0);

/** Whether a stored value already says what would be saved: an untouched text must not lose its formatting. */
function isSameCellValue(stored: PropertyValue, value: PropertyValue): boolean {
  if (isEmpty(stored) && isEmpty(value)) return true;
  if (typeof value === 'string' && typeof stored === 'object') return extractTextFromRichText(stored) === value;
  return dequal(stored, value);
}

export function createCellSaves({
  rows,
  newRows,
  schema,
  operations,
}: {
  rows: RowStore;
  newRows: NewRows;
  schema: SchemaStore;
  operations: () => Pick<DatabaseOperations, 'updateCell'>;
}): CellSaves {
  /** Saves on their way, so that the same value reported twice is sent once. */
  const running = new Map<string, { value: PropertyValue; result: Promise<boolean> }>();

  const toStored = (property: SchemaProperty | undefined, value: PropertyValue) =>
    property?.property_type === 'title' && !Array.isArray(value) ? toRichText(String(value ?? '')) : value;

  async function send(rowId: string, propertyId: string, value: PropertyValue): Promise<boolean> {
    const edit = { state: 'pending', value } as const;
    rows.setEdit(rowId, propertyId, edit);
    /** Whether the cell was changed again meanwhile; then the later save decides what it shows. */
    const isSuperseded = () => rows.getState().edits.get(rowId)?.[propertyId] !== edit;
    try {
      if (newRows.isWaiting(rowId)) await newRows.stored(rowId);
      const row = rows.getState().rows.get(rowId);
      const { properties } = schema.getState();
      const stored = row && (await operations().updateCell(rowId, propertyId, value, [row], properties));
      if (!stored) throw new Error('Unable to save change');
      rows.confirmCellUpdate(rowId, isSuperseded() ? [] : [propertyId], stored);
      return true;
    } catch (error) {
      logger.warn('[NotionDatabase] A cell could not be saved:', error);
      if (!isSuperseded()) {
        rows.setEdit(rowId, propertyId, { state: 'failed', value, message: failureMessage(error) });
      }
      return false;
    }
  }

  function saveCell(rowId: string, propertyId: string, given: PropertyValue): Promise<boolean> {
    const row = rows.getState().rows.get(rowId);
    if (!row) return Promise.resolve(false);
    const property = schema.getState().byId.get(propertyId);
    const value = toStored(property, given);
    const key = `${rowId} ${propertyId}`;
    const known = running.get(key);
    if (known) {
      if (dequal(known.value, value)) return known.result;
    } else if (
      !newRows.isWaiting(rowId) &&
      isSameCellValue(getRawPropertyValue(row, property ?? propertyStub(propertyId)), given)
    ) {
      // Typing the stored value again also settles an edit that failed.
      rows.setEdit(rowId, propertyId, null);
      return Promise.resolve(true);
    }
    const result = send(rowId, propertyId, value).finally(() => {
      if (running.get(key)?.result === result) running.delete(key);
    });
    running.set(key, { value, result });
    return result;
  }

  return {
    saveCell,
    retryCell(rowId, propertyId) {
      const edit = rows.getState().edits.get(rowId)?.[propertyId];
      return edit?.state === 'failed' ? saveCell(rowId, propertyId, edit.value) : Promise.resolve(false);
    },
  };
}
