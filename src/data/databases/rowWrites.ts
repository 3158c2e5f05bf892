import { trackAccountSave } from '../../core/accountSaves';
import { ApiError, apiRequest } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { joinChosenEntries } from '../../database/engine/values/chosenEntries';
import { toRichText } from '../../database/engine/values/text';
import { joinTypedTexts } from '../../database/engine/values/typedTexts';
import type { RowProperties } from '../../shared/databaseTypes';
import { asRecord } from '../../shared/json';
import type { BlockRecord, EditOrigin } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { storableJson } from '../../shared/storableJson';
import { mayBeClosing, setLeaveGuard } from '../autosave/leaveGuard';
import { dispatchRowPropertiesUpdated } from '../live/rowSyncEvents';
import { updatePage } from '../pages/pageWrites';

export interface RowAuthor {
  userId?: string | null;
  now?: string;
}

export interface ValueWrite extends RowAuthor {
  /** Of the typed texts and the lists among the values, by their property. */
  typedOver?: Readonly<Record<string, EditOrigin>>;
}

export interface SavedRow {
  /** All values of the row as they are stored now. */
  properties: RowProperties;
  /** As they were stored before. */
  previous: RowProperties;
  databaseId: string | null;
  updatedAt: string;
}

interface QueuedWrite extends ValueWrite {
  values: RowProperties;
  result: Promise<SavedRow>;
}

/** How many times a write is retried after a conflicting write. */
const MAX_ATTEMPTS = 8;
/** What one request carries at most; a single row with more goes alone. */
const REQUEST = { rows: 100, characters: 2_000_000 };

/** Queued writes; later changes to the same row are merged into them. */
const waiting = new Map<string, QueuedWrite>();

/** The status tells a server that is away from one that refuses. */
export const withStatus = ({ message, code }: { message: string; code?: string }, status = 0) =>
  new ApiError(message, status, code);

/**
 * Changes `properties` of one stored block from what is stored at that moment. When another window writes the block
 * between the reading and the writing, the change is made again over the newer state, so that neither edit is lost.
 * Returns null when there is no such block.
 */
export async function changeStoredProperties(
  id: string,
  type: 'database' | 'database_row',
  { userId = null, now }: RowAuthor,
  change: (stored: RowProperties) => RowProperties,
): Promise<SavedRow | null> {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const blocks = () => BackendClient.from<BlockRecord>('blocks');
    const found = await blocks().select('properties,updated_at').eq('id', id).eq('type', type).maybeSingle();
    if (found.error) throw withStatus(found.error, found.status);
    if (!found.data) return null;
    const previous = asRecord(found.data.properties);
    const { data, error, status } = await blocks()
      .update({
        properties: storableJson(change(previous)),
        updated_at: now ?? new Date().toISOString(),
        last_edited_by: userId,
      })
      .eq('id', id)
      .eq('type', type)
      .eq('updated_at', found.data.updated_at)
      // As a list: browsers report a refused single row as an error.
      .select('properties,database_id,updated_at');
    if (error) throw withStatus(error, status);
    const [saved] = data ?? [];
    if (saved)
      return {
        previous,
        properties: asRecord(saved.properties),
        databaseId: saved.database_id,
        updatedAt: saved.updated_at,
      };
  }
  throw new Error('Somebody else keeps changing this. Wait a moment and try again.');
}

/** A typed title is stored like one that another screen has written. */
export const toStoredValue = (propertyId: string, value: unknown): unknown =>
  propertyId === 'title' && !Array.isArray(value) ? toRichText(String(value ?? '')) : value;

/**
 * Reading what is stored takes an answer, for which a closing window has no time. What is sent here is written again in
 * the usual way if the window stays.
 */
export function sendBeforeClosing(id: string, properties: RowProperties, typedOver: ValueWrite['typedOver']): void {
  if (!mayBeClosing()) return;
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  updatePage(id, { properties, typed_over: typedOver, reminder_timezone: timeZone }).catch(() => {});
}

/** While something is being saved, the browser asks before it closes the window. */
export function withUnloadGuard<Result>(work: () => Promise<Result>): Promise<Result> {
  setLeaveGuard(work, true);
  return trackAccountSave(work()).finally(() => setLeaveGuard(work, false));
}

async function write(rowId: string, { values, typedOver = {}, ...author }: QueuedWrite): Promise<SavedRow> {
  let written = values;
  const saved = await changeStoredProperties(rowId, 'database_row', author, (stored) => {
    written = joinChosenEntries(joinTypedTexts(values, typedOver, stored), typedOver, stored);
    return { ...stored, ...written };
  });
  if (!saved) throw new Error('This row was not found. Reload and try again.');
  dispatchRowPropertiesUpdated(saved.databaseId, rowId, written, saved.updatedAt);
  return saved;
}

/**
 * Stores changed values of a row, `undefined` taking one away, and leaves all others as they are: the row's page, and
 * what other windows saved since this one loaded it. The writes of a row go one after the other; changes made during one
 * go out together.
 */
export function saveRowValues(rowId: string, values: RowProperties, author: ValueWrite = {}): Promise<SavedRow> {
  sendBeforeClosing(rowId, values, author.typedOver);
  const joined = waiting.get(rowId);
  if (joined) {
    const typedOver = { ...joined.typedOver, ...author.typedOver };
    Object.assign(joined, author, { values: { ...joined.values, ...values }, typedOver });
    return joined.result;
  }
  const result = withUnloadGuard(() =>
    runSerially(`row ${rowId}`, () => {
      waiting.delete(rowId);
      return write(rowId, own);
    }),
  );
  const own: QueuedWrite = { ...author, values: { ...values }, result };
  waiting.set(rowId, own);
  return result;
}

function* requestsFor(changes: ReadonlyMap<string, RowProperties>): Generator<Record<string, RowProperties>> {
  let [request, rows, characters]: [Record<string, RowProperties>, number, number] = [{}, 0, 0];
  for (const [rowId, values] of changes) {
    const length = JSON.stringify(values).length;
    if (rows === REQUEST.rows || (rows > 0 && characters + length > REQUEST.characters)) {
      yield request;
      [request, rows, characters] = [{}, 0, 0];
    }
    request[rowId] = values;
    rows += 1;
    characters += length;
  }
  if (rows > 0) yield request;
}

/** Stores changed values of many rows in few requests. */
export const saveValuesOfRows = (changes: ReadonlyMap<string, RowProperties>): Promise<void> =>
  withUnloadGuard(async () => {
    for (const request of requestsFor(changes)) {
      await apiRequest('/v1/database-rows', {
        method: 'PATCH',
        body: { changes: request },
        errorKeys: ['error'],
        fallbackMessage: 'Failed to save rows',
      });
    }
  });
