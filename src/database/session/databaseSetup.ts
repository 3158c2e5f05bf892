import { dequal } from 'dequal';
import { registerAccountCache } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { setUpDatabase } from '../../data/databases/setUpDatabase';
import { errorText } from '../../shared/errorText';
import { asRecord, isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { BlockRecord, EditorBlock, JsonRecord } from '../../shared/records';
import { isSetUp } from '../engine/rows/newDatabase';
import { databaseSnapshotCache } from '../engine/rows/rowSync';
import { expectViews } from './views/viewList';

export interface DatabaseRecord extends JsonRecord {
  id: string;
  properties: JsonRecord;
  metadata?: JsonRecord;
}

interface SetupState {
  database: DatabaseRecord | null;
  isLoading: boolean;
  /** Why the database cannot be shown. */
  error: string | null;
}

interface SetupRequest {
  /** The block as the page holds it; a new one says that it still needs its setup. */
  block: EditorBlock;
  /** The block only refers to a database: it is never created. */
  isReferenced: boolean;
  /** Somebody asked for another attempt, so it need not wait. */
  isRetry?: boolean;
  notify: Notifications['showNotification'];
}

interface Setup {
  state: SetupState;
  isReady: boolean;
  running: Promise<DatabaseRecord | null> | null;
  startedAt: number;
  listeners: Set<() => void>;
}

/** How soon after the last one another attempt may start. */
const INIT_COOLDOWN_MS = 5000;

const IDLE: SetupState = { database: null, isLoading: true, error: null };

/** What is known of each database, for all places that show it. */
const setups = new Map<string, Setup>();
registerAccountCache(() => {
  for (const setup of setups.values()) {
    Object.assign(setup, { state: IDLE, isReady: false, running: null, startedAt: Number.NEGATIVE_INFINITY });
  }
});

function setupOf(databaseId: string): Setup {
  let setup = setups.get(databaseId);
  if (!setup) {
    const startedAt = Number.NEGATIVE_INFINITY;
    setup = { state: IDLE, isReady: false, running: null, startedAt, listeners: new Set() };
    setups.set(databaseId, setup);
  }
  return setup;
}

export const setupState = (databaseId: string): SetupState => setupOf(databaseId).state;

export function subscribeToSetup(databaseId: string, listener: () => void): () => void {
  const { listeners } = setupOf(databaseId);
  listeners.add(listener);
  return () => listeners.delete(listener);
}

const blocks = () => BackendClient.from<BlockRecord>('blocks');
const isMissing = (error: { code?: string } | null) => error?.code === 'PGRST116';

async function readBlock(databaseId: string): Promise<BlockRecord | null> {
  const { data, error } = await blocks().select('*').eq('id', databaseId).eq('type', 'database').maybeSingle();
  if (error && !isMissing(error)) throw error;
  return data;
}

/** The database of a block whose setup is complete. */
function toDatabase({ id, properties }: Pick<BlockRecord, 'id' | 'properties'>): DatabaseRecord {
  const { database, metadata } = properties;
  const known = isPlainRecord(metadata) ? { metadata } : {};
  return isPlainRecord(database)
    ? { id, properties: {}, ...database, ...known }
    : { id, properties, rows: [], ...known };
}

/** Gives the database; a text says why there is none. */
async function openOrCreate(
  databaseId: string,
  { block, isReferenced }: SetupRequest,
): Promise<DatabaseRecord | string> {
  const isNew = asRecord(block.properties)._needsSetup === true || block._forceCreate === true;
  if (isReferenced || !isNew) {
    const stored = await readBlock(databaseId);
    if (stored && isSetUp(stored.properties)) return toDatabase(stored);
    if (!stored && isReferenced) return `Linked database ${databaseId} not found`;
    if (!stored) {
      logger.warn(`Database ${databaseId} was not found and is not marked as new`);
      return 'Database not found';
    }
  }
  const created = await setUpDatabase(databaseId, block);
  databaseSnapshotCache.set(databaseId, { properties: created.properties });
  expectViews(databaseId, created.views);
  return toDatabase(created.block);
}

/**
 * Finds a database, or finishes setting it up when it is new or its setup was interrupted: once for the whole app,
 * however many places show it. Everybody learns the outcome through `subscribeToSetup`.
 */
export function initializeDatabase(databaseId: string, request: SetupRequest): Promise<DatabaseRecord | null> {
  const setup = setupOf(databaseId);
  if (setup.isReady) return Promise.resolve(setup.state.database);
  if (setup.running) return setup.running;
  if (!request.isRetry && Date.now() - setup.startedAt < INIT_COOLDOWN_MS) return Promise.resolve(setup.state.database);

  const attempt = (async () => {
    const settle = (state: SetupState, isReady: boolean): DatabaseRecord | null => {
      // Another user may have signed in meanwhile.
      if (setup.running !== attempt) return null;
      Object.assign(setup, { state, isReady, running: null });
      for (const listener of setup.listeners) listener();
      return state.database;
    };
    // The answer may be there before `running` is set.
    await Promise.resolve();
    try {
      const result = await openOrCreate(databaseId, request);
      if (typeof result === 'string') return settle({ database: null, isLoading: false, error: result }, false);
      return settle({ database: result, isLoading: false, error: null }, true);
    } catch (error) {
      logger.error('Error initializing database:', error);
      const message = errorText(error, 'Unknown error');
      request.notify({ message: `Failed to initialize database: ${message}`, type: 'error' });
      return settle({ database: setup.state.database, isLoading: false, error: message }, false);
    }
  })();
  setup.running = attempt;
  setup.startedAt = Date.now();
  setup.state = { ...setup.state, isLoading: true, error: null };
  for (const listener of setup.listeners) listener();
  return attempt;
}

/** Takes over the access settings and default template of a known database, which were changed here or elsewhere. */
export function receiveDatabaseSettings(databaseId: string, metadata: unknown): void {
  const setup = setupOf(databaseId);
  const { database } = setup.state;
  if (!database || !isPlainRecord(metadata) || dequal(metadata, database.metadata)) return;
  setup.state = { ...setup.state, database: { ...database, metadata } };
  for (const listener of setup.listeners) listener();
}

/** Asks for the settings, in case a change of them was not announced. */
export async function refreshDatabaseSettings(databaseId: string): Promise<void> {
  const setup = setupOf(databaseId);
  const known = setup.state.database;
  if (!known) return;
  try {
    const { metadata } = asRecord((await readBlock(databaseId))?.properties);
    if (setup.state.database === known) receiveDatabaseSettings(databaseId, metadata);
  } catch (error) {
    logger.warn('The settings of a database could not be refreshed:', error);
  }
}
