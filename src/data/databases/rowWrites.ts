import { registerAccountCache, signedInUser } from '../../core/accountCaches';
import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import { entriesOf } from '../../database/engine/values/chosenEntries';
import { extractTextFromRichText, toRichText } from '../../database/engine/values/text';
import { deviceTimeZone } from '../../platform/deviceZone';
import type { RowProperties } from '../../shared/databaseTypes';
import type { JsonRecord } from '../../shared/json';
import type { BlockRecord, EditOrigin } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { sendEdits } from '../autosave/editOrigins';
import { withUnloadGuard } from '../autosave/leaveGuard';
import { dispatchRowPropertiesUpdated } from '../live/rowSyncEvents';

/** Changed values of a row, by their property. */
export interface RowChange {
  values: RowProperties;
  /** Of the typed texts and the lists among them. */
  typedOver?: Readonly<Record<string, EditOrigin>>;
  /** The row's `updated_at`, as the screen knows it. */
  revision?: string | null;
}

type StoredRow = Pick<BlockRecord, 'id' | 'database_id' | 'updated_at'> & { properties: RowProperties };

interface Answer {
  rows: StoredRow[];
  /** Rows that somebody has changed since the revision that was sent. They were left as they are. */
  conflicts: StoredRow[];
}

/** How often a change is sent again because somebody else was faster. */
const MAX_ATTEMPTS = 8;
/** What one request carries at most; a single row with more goes alone. */
const REQUEST = { rows: 100, characters: 2_000_000 };

/** Changes that wait for their row's request before them, and then go out together. */
const waiting = new Map<string, Required<RowChange> & { result: Promise<StoredRow> }>();
/** The newest revision of each row that an answer has told. */
const revisions = new Map<string, string>();
registerAccountCache(() => {
  waiting.clear();
  revisions.clear();
});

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

function toRequest(changes: ReadonlyMap<string, RowChange>): JsonRecord {
  const each = (read: (change: RowChange) => unknown) =>
    Object.fromEntries([...changes].map(([rowId, change]) => [rowId, read(change)]));
  return {
    changes: each(({ values }) => toStored(values)),
    typed_over: each(({ typedOver }) => typedOver),
    revisions: each(({ revision }) => revision),
    reminder_timezone: deviceTimeZone(),
  };
}

/** The texts and lists among changed values, as their origins name them. */
const editsOf = ({ values, typedOver = {} }: RowChange) =>
  Object.entries(typedOver).map(([id, origin]) => ({
    origin,
    value: typeof origin.from === 'string' ? extractTextFromRichText(values[id]) : entriesOf(values[id]),
  }));

const laterOf = (one?: string | null, other?: string | null) =>
  Date.parse(one ?? '') > Date.parse(other ?? '') || !other ? one : other;

async function send(rowId: string, change: RowChange, attempt = 1): Promise<StoredRow> {
  const revision = laterOf(change.revision, revisions.get(rowId));
  const { rows, conflicts } = await patchRows<Answer>(toRequest(new Map([[rowId, { ...change, revision }]])), {
    isSave: true,
    headers: { Prefer: 'return=representation' },
  });
  const [saved] = [...rows, ...conflicts];
  if (!saved) throw new Error('This row was not found. Reload and try again.');
  revisions.set(rowId, saved.updated_at);
  if (rows.length > 0) return saved;
  if (attempt === MAX_ATTEMPTS) throw new Error('Somebody else keeps changing this. Wait a moment and try again.');
  return send(rowId, change, attempt + 1);
}

/**
 * Stores changed values of a row, and leaves all others as they are. The server joins texts and lists with what others
 * have written there, and plans the reminders of dates. Changes made while one is on its way go out together after it.
 */
export function saveRowValues(rowId: string, { values, typedOver = {}, revision = null }: RowChange) {
  const joined = waiting.get(rowId);
  if (joined) {
    Object.assign(joined.values, values);
    Object.assign(joined.typedOver, typedOver);
    return joined.result;
  }
  const change = { values: { ...values }, typedOver: { ...typedOver }, revision };
  const writer = signedInUser();
  const result = withUnloadGuard(() =>
    runSerially(`row ${rowId}`, async () => {
      if (writer !== signedInUser()) throw new Error('Another account has been signed in.');
      waiting.delete(rowId);
      const request = { ...change, typedOver: structuredClone(change.typedOver) };
      const saved = await sendEdits(editsOf(change), () => send(rowId, request));
      const stored = Object.keys(change.values).map((id) => [id, saved.properties[id]]);
      dispatchRowPropertiesUpdated(saved.database_id, rowId, Object.fromEntries(stored), saved.updated_at);
      return saved;
    }),
  );
  waiting.set(rowId, { ...change, result });
  return result;
}

/** Sends changes from a window that may close, where none can wait for another one, nor for an answer. */
export function sendBeforeClosing(changes: ReadonlyMap<string, RowChange>): void {
  const edits = [...changes.values()].flatMap(editsOf);
  const request = structuredClone(toRequest(changes));
  const sent = sendEdits(edits, () => patchRows(request, { isSave: true, keepalive: true })).catch(() => {});
  // If the window stays, later changes must not arrive before these.
  for (const rowId of changes.keys()) void runSerially(`row ${rowId}`, () => sent);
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
    for (const request of requestsFor(changes)) await patchRows({ changes: request });
  });
