import { registerAccountCache, signedInUser } from '../../core/accountCaches';
import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import type { NamedChange } from '../../core/backend/changeNames';
import { entriesOf } from '../../database/engine/values/chosenEntries';
import { extractTextFromRichText, toRichText } from '../../database/engine/values/text';
import { deviceTimeZone } from '../../platform/deviceZone';
import type { RowProperties } from '../../shared/databaseTypes';
import { generateUuid } from '../../shared/ids';
import type { JsonRecord } from '../../shared/json';
import type { BlockRecord, EditOrigin } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { sendEdits } from '../autosave/editOrigins';
import { withUnloadGuard } from '../autosave/leaveGuard';
import { isUnreachable, makeOnce } from '../autosave/reconnect';
import { dispatchRowPropertiesUpdated } from '../live/rowSyncEvents';

/** Changed values of a row, by their property. */
export interface RowChange {
  values: RowProperties;
  /** What they were changed from. */
  typedOver?: Readonly<Record<string, EditOrigin>>;
  /** What tells the change of each value from a later one to the same value. */
  edits?: Readonly<Record<string, string>>;
}

type StoredRow = Pick<BlockRecord, 'id' | 'database_id' | 'updated_at'> & {
  properties: RowProperties;
  overtaken?: readonly string[];
};

/** Values that go out together. */
interface RowRequest extends NamedChange, Required<RowChange> {
  sentIn: Readonly<Record<string, string>>;
  isRefused?: boolean;
}

/** What one request carries at most; a single row with more goes alone. */
const REQUEST = { rows: 100, characters: 2_000_000 };

/** Earlier requests are remembered for as long as one of them might still arrive. */
const MOST_REPLACED = 20;

/** Changes that wait for their row's request before them, and then go out together. */
const waiting = new Map<string, Required<RowChange> & { result: Promise<StoredRow> }>();
registerAccountCache(() => waiting.clear());

/**
 * The last request of each row and account that has failed. Without an answer it may be stored, and its values go out again
 * with the next ones. One that was refused may still arrive: the next one replaces it.
 */
const failed = new Map<string, RowRequest>();
const keyOf = (rowId: string) => `${signedInUser()} ${rowId}`;

const patchRows = <Reply>(body: JsonRecord, options: ApiRequestOptions = {}): Promise<Reply> =>
  apiRequest('/v1/database-rows', {
    method: 'PATCH',
    body,
    fallbackMessage: 'Failed to save rows',
    ...options,
  });

/** A typed title is stored like one that another screen has written. JSON has no `undefined`, so that is sent as null. */
const toStored = (values: RowProperties): RowProperties =>
  Object.fromEntries(
    Object.entries(values).map(([id, value = null]) => [
      id,
      id === 'title' && !Array.isArray(value) ? toRichText(String(value ?? '')) : value,
    ]),
  );

/** A changed value as its origin names it. */
function readEdited({ isWhole, from }: EditOrigin, value: unknown): unknown {
  if (isWhole) return value;
  return typeof from === 'string' ? extractTextFromRichText(value) : entriesOf(value);
}

const editsOf = ({ values, typedOver }: RowRequest) =>
  Object.fromEntries(
    Object.entries(typedOver).map(([id, origin]) => [id, { origin, value: readEdited(origin, values[id]) }]),
  );

async function send(rowId: string, request: RowRequest, keepalive = false): Promise<StoredRow> {
  const key = keyOf(rowId);
  const options = { isSave: true, change: request, headers: { Prefer: 'return=representation' }, keepalive };
  failed.set(key, request);
  try {
    const row = await sendEdits(editsOf(request), async (typedOver) => {
      const body = {
        changes: { [rowId]: structuredClone(toStored(request.values)) },
        typed_over: { [rowId]: typedOver },
        sent_in: { [rowId]: request.sentIn },
        reminder_timezone: deviceTimeZone(),
      };
      const { rows } = await patchRows<{ rows: StoredRow[] }>(body, options);
      if (!rows[0]) throw new Error('This row no longer exists. Copy what you wrote before you close this window.');
      return rows[0];
    });
    if (failed.get(key) === request) failed.delete(key);
    return row;
  } catch (error) {
    request.isRefused = !isUnreachable(error);
    throw error;
  }
}

/** What was refused must not keep newer values back. */
function orRefusal(error: unknown): undefined {
  if (isUnreachable(error)) throw error;
}

const newRequest = (change: Required<RowChange>, last?: RowRequest): RowRequest => ({
  ...{ ...change, name: generateUuid() },
  replaced: last ? [last.name, ...(last.replaced ?? [])].slice(0, MOST_REPLACED) : [],
  sentIn: Object.fromEntries(
    Object.entries(change.edits).flatMap(([id, edit]) =>
      last?.edits[id] === edit ? [[id, last.sentIn[id] ?? last.name]] : [],
    ),
  ),
});

const withEdits = ({ values, typedOver = {}, edits = {} }: RowChange): Required<RowChange> => ({
  ...{ values: { ...values }, typedOver: { ...typedOver } },
  edits: Object.fromEntries(Object.keys(values).map((id) => [id, edits[id] ?? generateUuid()])),
});

const isEmpty = ({ values }: RowChange) => Object.keys(values).length === 0;

/**
 * All that a row still waits for, in one request. Apart, the first one would look like a change that came after the edits
 * in the second.
 */
function withUnanswered(change: Required<RowChange>, last: RowRequest): RowRequest {
  if (Object.entries(change.edits).every(([id, edit]) => last.edits[id] === edit)) return last;
  const join = <Part extends 'values' | 'typedOver' | 'edits'>(part: Part) => ({ ...last[part], ...change[part] });
  return newRequest({ values: join('values'), typedOver: join('typedOver'), edits: join('edits') }, last);
}

/**
 * Stores changed values of a row, and leaves all others as they are. The server joins texts and lists with what others
 * have written there, and plans the reminders of dates. Changes made while one is on its way go out together after it.
 */
export function saveRowValues(rowId: string, given: RowChange): Promise<StoredRow> {
  const change = withEdits(given);
  const joined = waiting.get(rowId);
  if (joined) {
    for (const part of ['values', 'typedOver', 'edits'] as const) Object.assign(joined[part], change[part]);
    return joined.result;
  }
  const writer = signedInUser();
  const result = withUnloadGuard(() =>
    runSerially(`row ${rowId}`, async () => {
      if (writer !== signedInUser()) throw new Error('Another account has been signed in.');
      waiting.delete(rowId);
      const last = failed.get(keyOf(rowId));
      const answer = last && !last.isRefused && (await send(rowId, withUnanswered(change, last)).catch(orRefusal));
      const saved = answer || (await send(rowId, newRequest(change, failed.get(keyOf(rowId)))));
      const stored = Object.keys(change.values).map((id) => [id, saved.properties[id]]);
      dispatchRowPropertiesUpdated(saved.database_id, rowId, Object.fromEntries(stored), saved.updated_at);
      return saved;
    }),
  );
  waiting.set(rowId, { ...change, result });
  return result;
}

/** Somebody has taken back a value that got no answer: it must not go out again. */
export function takeBackValue(rowId: string, propertyId: string): void {
  const request = failed.get(keyOf(rowId));
  if (!request) return;
  for (const part of ['values', 'typedOver', 'edits'] as const) {
    const { [propertyId]: _, ...others } = request[part];
    Object.assign(request, { [part]: others });
  }
  request.isRefused ||= isEmpty(request);
}

/** Sends the unsaved changes of a row from a window that may close, where none can wait for another, nor for an answer. */
export function sendBeforeClosing(rowId: string, given: RowChange): void {
  const change = withEdits(given);
  const last = failed.get(keyOf(rowId));
  const request = last && !last.isRefused ? withUnanswered(change, last) : newRequest(change, last);
  const sent = send(rowId, request, true).catch(() => {});
  // If the window stays, later changes must not arrive before these.
  void runSerially(`row ${rowId}`, () => sent);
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
      await makeOnce((change) => patchRows({ changes: request }, { change }));
    }
  });
