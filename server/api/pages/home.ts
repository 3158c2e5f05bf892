/*
 * Gives each user one database, marked by a flag in its metadata, and answers the request that
 * makes sure it exists. A call first looks for a usable home at the top level; failing that, it
 * takes a lock, frees the home from trashed ancestors, then restores or creates it. On request,
 * loose captures are then moved into it within the same `asUser` callback.
 */
import { Hono } from 'hono';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import { lock, type Sql } from '../../database/database';
import { type ApiEnv, readBody } from '../frame';
import { PAGE_COLUMNS, toPage } from './blockRecords';

/**
 * The metadata flag must keep matching `IS_HOME`; otherwise a new home would not be found again
 * and the next call would insert another.
 */
const HOME = {
  title: 'TalvoDocs',
  _needsSetup: false,
  metadata: { is_talvodocs_home: true },
};

export const HOME_REFUSAL = 'The permanent TalvoDocs home database cannot be deleted.';

/** The one database in which pages, recordings and shared content land. */
export function home(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  api.post('/v1/talvodocs/home/ensure', async (c) => {
    const { migrate } = await readBody(c);
    return context.database.asUser(c.get('caller'), async (sql) => {
      const { database, created } = await ensureHome(sql, c.get('caller').userId);
      const migrated = migrate === true ? await collectCaptures(sql, database.id) : 0;
      return c.json({ database: toPage(database), created, migrated_count: migrated });
    });
  });
  return api;
}

export async function ensureHome(sql: Sql, userId: string): Promise<{ database: BlockRecord; created: boolean }> {
  // It is nearly always in its place, and opens like that also on a full disk, where nothing can be written.
  const [settled] = await sql.query<BlockRecord>(
    `select ${PAGE_COLUMNS} from talvo_mindra.blocks
     where ${IS_HOME} and parent_id is null and not in_trash and not archived order by created_at limit 1`,
  );
  if (settled) return { database: settled, created: false };
  // Locking comes before the search, since two first calls at once could both find nothing and
  // both insert a home.
  await lock(sql, `home:${userId}`);
  // `findHome` clears only the home's own flags, so a home under a trashed page has to be moved
  // out separately.
  await rescueHome(sql);
  const found = await findHome(sql);
  return { database: found ?? (await createHome(sql)), created: !found };
}

/**
 * It holds no placeholders, so queries can embed it beside their own `$1`. Its result depends on
 * the user the transaction runs as.
 */
export const IS_HOME = `type = 'database' and created_by = auth.uid() and properties @> '{"metadata": {"is_talvodocs_home": true}}'`;

/** Brings the home database back to the top level when a page that holds it is in the trash, or is about to land there. */
export async function rescueHome(sql: Sql, deletedId: string | null = null): Promise<void> {
  // Walks up from the home, marking each ancestor that is gone. With the home in B and B in a
  // trashed A, A's row is marked and the home's parent becomes null. `union` drops repeated rows,
  // so a cycle of parents still ends. A null `deletedId` matches no block.
  await sql.query(
    `with recursive above (id, parent_id, is_gone) as (
       select id, parent_id, false from talvo_mindra.blocks where ${IS_HOME}
       union
       select block.id, block.parent_id, block.in_trash or block.archived or block.id = $1
         from talvo_mindra.blocks block join above on block.id = above.parent_id
     )
     update talvo_mindra.blocks set parent_id = null
     where ${IS_HOME} and parent_id is not null and exists (select from above where is_gone)`,
    [deletedId],
  );
}

async function findHome(sql: Sql): Promise<BlockRecord | undefined> {
  // False sorts before true, so a live home wins over a trashed one, and then the oldest wins.
  const [found] = await sql.query<BlockRecord>(
    `select ${PAGE_COLUMNS} from talvo_mindra.blocks
     where ${IS_HOME}
     order by in_trash or archived, created_at limit 1`,
  );
  // With no home at all this returns undefined, which makes `ensureHome` create one.
  if (!found?.in_trash && !found?.archived) return found;
  const [restored] = await sql.query<BlockRecord>(
    `update talvo_mindra.blocks set in_trash = false, archived = false where id = $1 returning ${PAGE_COLUMNS}`,
    [found.id],
  );
  return restored;
}

async function createHome(sql: Sql): Promise<BlockRecord> {
  const [database] = await sql.query<BlockRecord>(
    `insert into talvo_mindra.blocks (type, properties) values ('database', $1::jsonb) returning ${PAGE_COLUMNS}`,
    [storedJson(HOME)],
  );
  if (!database) throw new Error('The home database was not stored.');
  await sql.query(
    `insert into talvo_mindra.database_schemas (database_id, property_id, property_name, property_type)
     values ($1, 'title', 'Name', 'title')`,
    [database.id],
  );
  return database;
}

/** Recordings and shares that were saved as loose pages while there was no home. Pages that people placed stay put. */
async function collectCaptures(sql: Sql, homeId: string): Promise<number> {
  const [disk] = await sql.query<{ is_full: boolean }>(
    `select current_setting('transaction_read_only')::bool as is_full`,
  );
  if (disk?.is_full) return 0;
  // Moved pages no longer match the filter, so a repeated run counts only new captures.
  const moved = await sql.query(
    `update talvo_mindra.blocks set type = 'database_row', database_id = $1, parent_id = $1
     where type = 'page' and parent_id is null and teamspace_id is null and created_by = auth.uid()
       and not in_trash and not archived
       and (properties ? 'audioFilePath' or properties #>> '{metadata,importFormat}' = 'android_share')
     returning id`,
    [homeId],
  );
  return moved.length;
}
