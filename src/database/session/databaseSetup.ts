import { dequal } from 'dequal';
import { registerAccountCache } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { requireUserId } from '../../data/currentUser';
import { DatabaseService } from '../../data/databases/DatabaseService';
import { errorText } from '../../shared/errorText';
import { asRecord, isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { BlockRecord, EditorBlock, JsonRecord } from '../../shared/records';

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

const STATUS_OPTIONS = [
  { id: 'not-started', name: 'Not started', color: 'gray' },
  { id: 'planning', name: 'Planning', color: 'brown' },
  { id: 'in-progress', name: 'In progress', color: 'blue' },
  { id: 'cancelled', name: 'Cancelled', color: 'red' },
  { id: 'done', name: 'Done', color: 'green' },
];

const defaultDatabase = (id: string): DatabaseRecord => ({
  id,
  properties: {
    Name: { id: 'name', name: 'Name', type: 'title' },
    Status: { id: 'status', name: 'Status', type: 'status', options: STATUS_OPTIONS },
  },
  rows: [],
});

const blocks = () => BackendClient.from<BlockRecord>('blocks');
const isMissing = (error: { code?: string } | null) => error?.code === 'PGRST116';

async function readBlock(databaseId: string): Promise<BlockRecord | null> {
  const { data, error } = await blocks().select('*').eq('id', databaseId).eq('type', 'database').maybeSingle();
  if (error && !isMissing(error)) throw error;
  return data;
}

/** The database of a block whose setup is complete. */
function completeDatabase({ id, properties }: BlockRecord): DatabaseRecord | null {
  const { database, _needsSetup } = properties;
  if (_needsSetup === true || (!isPlainRecord(database) && _needsSetup !== false)) return null;
  const { metadata } = properties;
  const known = isPlainRecord(metadata) ? { metadata } : {};
  return isPlainRecord(database)
    ? { id, properties: {}, ...database, ...known }
    : { id, properties, rows: [], ...known };
}

/** Somebody may be naming the database meanwhile. */
const MOST_TRIES = 5;

/** Changes the stored properties as they are; false when there is no block. */
async function changeProperties(databaseId: string, change: (stored: JsonRecord) => JsonRecord): Promise<boolean> {
  for (let tries = 0; tries < MOST_TRIES; tries += 1) {
    const read = await blocks().select('properties, updated_at').eq('id', databaseId).maybeSingle();
    if (read.error && !isMissing(read.error)) throw read.error;
    if (!read.data) return false;
    const properties = change(asRecord(read.data.properties));
    const unchanged = blocks().update({ properties }).eq('id', databaseId).eq('updated_at', read.data.updated_at);
    const { data, error } = await unchanged.select('id').maybeSingle();
    if (error && !isMissing(error)) throw error;
    if (data) return true;
  }
  throw new Error('Database setup could not be completed');
}

/** Stores the unfinished database, also when there is no block yet. */
async function storeUnfinished(databaseId: string, block: EditorBlock, database: DatabaseRecord): Promise<void> {
  const mark = (stored: JsonRecord) => ({ ...asRecord(block.properties), ...stored, database, _needsSetup: true });
  if (await changeProperties(databaseId, mark)) return;
  const author = await requireUserId();
  const parent = typeof block.parent_id === 'string' ? block.parent_id : null;
  const created = await blocks()
    .upsert(
      {
        id: databaseId,
        type: 'database',
        parent_id: parent,
        database_id: null,
        created_by: author,
        last_edited_by: author,
        properties: mark({}),
      },
      { onConflict: 'id' },
    )
    .select('id')
    .maybeSingle();
  if (created.error) throw created.error;
}

async function completeSchema(databaseId: string): Promise<void> {
  const schema = await DatabaseService.getDatabaseSchema(databaseId);
  if (!schema.some((property) => property.property_type === 'title')) {
    await DatabaseService.createDatabaseProperty(databaseId, { id: 'title', name: 'Name', type: 'title', config: {} });
  }
  if (!schema.some((property) => property.property_id === 'status')) {
    const config = { options: STATUS_OPTIONS };
    await DatabaseService.createDatabaseProperty(databaseId, { id: 'status', name: 'Status', type: 'status', config });
  }
}

/** Gives the database; a text says why there is none. */
async function openOrCreate(
  databaseId: string,
  { block, isReferenced }: SetupRequest,
): Promise<DatabaseRecord | string> {
  const stored = await readBlock(databaseId);
  const complete = stored && completeDatabase(stored);
  if (complete) return complete;
  if (!stored) {
    if (isReferenced) return `Linked database ${databaseId} not found`;
    if (asRecord(block.properties)._needsSetup !== true && block._forceCreate !== true) {
      logger.warn(`Database ${databaseId} was not found and is not marked as new`);
      return 'Database not found';
    }
  }
  logger.info('Setting up a new database...');
  const database = defaultDatabase(databaseId);
  await storeUnfinished(databaseId, block, database);
  await completeSchema(databaseId);
  const isFinished = await changeProperties(databaseId, (stored) => ({ ...stored, _needsSetup: false }));
  if (!isFinished) throw new Error('Database disappeared during setup');
  logger.info('Database created successfully');
  return database;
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
