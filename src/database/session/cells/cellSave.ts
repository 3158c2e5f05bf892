import { dequal } from 'dequal';
import { momentNow } from '../../../data/autosave/editOrigins';
import { isTemporary } from '../../../data/autosave/reconnect';
import type { DatabaseOperations } from '../../../data/databases/databaseOperations';
import { failureMessage } from '../../../data/databases/networkFailure';
import { takeBackValue } from '../../../data/databases/rowWrites';
import { originOfValue } from '../../../data/databases/valueOrigins';
import type { DatabaseRow, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { generateUuid } from '../../../shared/ids';
import { logger } from '../../../shared/logger';
import type { EditOrigin } from '../../../shared/records';
import { TEXTS } from '../../engine/values/joinedValues';
import { extractTextFromRichText } from '../../engine/values/text';
import { compileStoredAccessor, getRawPropertyValue } from '../../engine/values/values';
import type { NewRows } from '../rows/newRows';
import type { CellId } from '../stores/editStore';
import type { CellEdit, RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';
import type { SaveOptions } from './cellProps';
import { coerceRowPropertyValue, isSameCellValue } from './storedValues';
import { confirmCell, findUnsavedCell, savesInFlight, setUnsavedCell } from './unsavedCells';

export interface CellSaves {
  /** Shows a value at once and stores it; true when it is stored. */
  saveCell(rowId: string, propertyId: string, value: PropertyValue, options?: SaveOptions): Promise<boolean>;
  /** Sends a value again that could not be stored. */
  retryCell(rowId: string, propertyId: string): Promise<boolean>;
}

/** What the server has where a value is changed. All edits of the cell share it until they are saved. */
function originOf(
  property: SchemaProperty,
  row: DatabaseRow,
  unsaved: CellEdit | undefined,
  isStored: boolean,
): EditOrigin | undefined {
  if (unsaved && !unsaved.origin) return undefined;
  const isText = TEXTS.has(property.property_type);
  const stored = isText ? compileStoredAccessor(property)(row) : row.properties[property.property_id];
  const origin = unsaved?.origin ?? originOfValue(property, stored);
  // The values of a template may still arrive, and are replaced by what is typed.
  if ((origin.isWhole || origin.from === '') && !isStored) return undefined;
  if (isText && !unsaved?.origin && origin.from !== extractTextFromRichText(stored)) origin.stored = stored;
  origin.editedAt = momentNow();
  return origin;
}

/** The one way in which a value of a row is saved: from a table, any other layout, or the row's page. */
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
  async function write(cell: CellId, row: DatabaseRow, edit: CellEdit, isQuiet: boolean): Promise<boolean> {
    const { rowId, propertyId } = cell;
    const { value, origin } = edit;
    /** After a later change of the cell, that change decides what the cell shows. */
    const isSuperseded = () => findUnsavedCell(cell, rows) !== edit;
    try {
      if (newRows.isWaiting(rowId)) await newRows.stored(rowId);
      const held = rows.getState().rows.get(rowId) ?? row;
      const stored = await operations().updateCell(rowId, propertyId, value, [held], {
        isQuiet,
        origin,
        edit: edit.id,
      });
      if (!stored) throw new Error('Unable to save change');
      rows.confirmCellUpdate(rowId, isSuperseded() ? [] : [propertyId], stored);
      if (!isSuperseded()) confirmCell(rows, cell);
      return true;
    } catch (error) {
      if (!isQuiet) logger.warn('[NotionDatabase] A cell could not be saved:', error);
      if (isSuperseded()) return false;
      const failed: CellEdit = { ...edit, state: 'failed', message: failureMessage(error) };
      // It follows by itself once the server is back, or has room again.
      setUnsavedCell(rows, cell, failed, isTemporary(error) ? () => send(cell, row, failed, true) : undefined);
      return false;
    }
  }

  function send(cell: CellId, row: DatabaseRow, edit: CellEdit, isQuiet = false): Promise<boolean> {
    setUnsavedCell(rows, cell, edit);
    const result = write(cell, row, edit, isQuiet).finally(() => savesInFlight.delete(edit));
    savesInFlight.set(edit, result);
    return result;
  }

  return {
    saveCell(rowId, propertyId, given, { isQuiet = false, isHeld = false, shownRow } = {}) {
      const row = rows.getState().rows.get(rowId) ?? shownRow;
      if (!row) return Promise.resolve(false);
      // What kind of value it is shows only with its property.
      const property = schema.getState().byId.get(propertyId);
      const stored = property ? getRawPropertyValue(row, property) : row.properties[propertyId];
      const value = property ? coerceRowPropertyValue(property, stored, given) : given;
      const unsaved = findUnsavedCell({ rowId, propertyId }, rows);
      const running = unsaved && dequal(unsaved.value, value) && savesInFlight.get(unsaved);
      if (running) return running;
      // After a failed save nobody knows what the server holds, so even the old value is sent.
      if (!unsaved && !newRows.isWaiting(rowId) && isSameCellValue(stored, given)) return Promise.resolve(true);
      const origin = property && originOf(property, row, unsaved, rows.isStored(rowId));
      const cell = { rowId, propertyId };
      const saving = send(cell, row, { id: generateUuid(), state: 'pending', value, origin }, isQuiet);
      if (!isHeld) return saving;
      return saving.then((isSaved) => {
        if (!isSaved && findUnsavedCell(cell, rows)?.state === 'failed') {
          setUnsavedCell(rows, cell, null);
          takeBackValue(rowId, propertyId);
        }
        return isSaved;
      });
    },

    retryCell(rowId, propertyId) {
      const { rows: held, edits } = rows.getState();
      const [row, edit] = [held.get(rowId), edits.get(rowId)?.[propertyId]];
      if (!row || edit?.state !== 'failed') return Promise.resolve(false);
      return send({ rowId, propertyId }, row, {
        id: edit.id,
        state: 'pending',
        value: edit.value,
        origin: edit.origin,
      });
    },
  };
}
