import { chunksOf } from '../../../src/shared/chunks';
import { type Caller, type Database, preferIndexScans, type Sql } from '../../database/database';
import { MEGABYTE } from '../../http/body';
import { enqueueJob, type Job } from '../../jobs/job';
import { IS_HOME } from './home';

/** How many blocks one transaction deletes; each takes its links, comments and caches along. */
export const DELETE_SLICE = 100;
/** How much text it deletes. The log of a deletion can take as much room on the disk, which must not run full. */
const DELETED_BYTES = 24 * MEGABYTE;
/** When a deletion that its request did not finish is taken up again. */
const RESUME_MS = 5 * 60_000;

/** Some of the blocks directly below these, without the home database, which stays when a page that holds it is deleted. */
async function findChildren(sql: Sql, parents: string[], except: string[]): Promise<string[]> {
  await preferIndexScans(sql);
  const below = (column: string) => `(select id, row_number() over () as place from talvo_mindra.blocks
    where ${column} = any($1::text[]) and id <> all($2::text[]) and not (${IS_HOME}) limit ${DELETE_SLICE})`;
  // Both indexes are used up evenly: one that is left for last would walk all deleted rows in a single statement.
  const rows = await sql.query<{ id: string }>(
    `select id from (${below('parent_id')} union all ${below('database_id')}) found group by id
     order by min(place) limit ${DELETE_SLICE}`,
    [parents, except],
  );
  return rows.map(({ id }) => id);
}

const TEXT_BYTES = '(coalesce(pg_column_size(content), 0) + pg_column_size(properties))';

/** Deletes the first of these blocks. Says whether others are left. */
async function deleteSome(sql: Sql, ids: string[]): Promise<boolean> {
  const deleted = await sql.query(
    `delete from talvo_mindra.blocks where id in (
       select id from (select id, sum(${TEXT_BYTES}) over (order by id) - ${TEXT_BYTES} as bytes_before
         from talvo_mindra.blocks where id = any($1::text[])) sized where bytes_before < $2) returning id`,
    [ids, DELETED_BYTES],
  );
  return deleted.length > 0 && deleted.length < ids.length;
}

/**
 * Deletes blocks with everything below them, the lowest first and a slice at a time: in one statement, the rows of a large
 * database would hold up everybody's saves for many seconds.
 */
export async function deleteBlocks(
  database: Database,
  caller: Caller,
  ids: string[],
  signal?: AbortSignal,
): Promise<void> {
  // `above` keeps a circle of references from leading on forever.
  async function deleteSlice(slice: string[], above: string[]): Promise<void> {
    const path = [...above, ...slice];
    for (;;) {
      signal?.throwIfAborted();
      const { children, isDone } = await database.asUser(caller, async (sql) => {
        const found = await findChildren(sql, slice, path);
        return { children: found, isDone: found.length === 0 && !(await deleteSome(sql, slice)) };
      });
      if (isDone) return;
      if (children.length > 0) await deleteSlice(children, path);
    }
  }
  for (const slice of chunksOf(ids, DELETE_SLICE)) await deleteSlice(slice, []);
}

/** Whether these blocks and everything below them are too many to delete in one transaction. */
export async function isLargeDeletion(sql: Sql, ids: string[]): Promise<boolean> {
  const all = [...ids];
  for (let level = ids; level.length > 0 && all.length < DELETE_SLICE; all.push(...level)) {
    level = await findChildren(sql, level, all);
  }
  if (all.length >= DELETE_SLICE) return true;
  const [text] = await sql.query<{ is_long: boolean }>(
    `select sum(${TEXT_BYTES}) > $2 as is_long from talvo_mindra.blocks where id = any($1::text[])`,
    [all, DELETED_BYTES],
  );
  return text?.is_long === true;
}

/** Hides a large page in the trash while it is deleted, and queues a job that finishes the deletion after a restart. */
export async function beginDeletion(sql: Sql, caller: Caller, id: string, now: Date): Promise<void> {
  await sql.query('update talvo_mindra.blocks set in_trash = true where id = $1 and not in_trash', [id]);
  const runAt = new Date(now.getTime() + RESUME_MS);
  await enqueueJob(sql, finishDeletionJob.name, { payload: { id, userId: caller.userId }, runAt });
}

export const finishDeletionJob: Job = {
  name: 'finish-deletion',
  async run({ database }, { payload, signal }) {
    const caller = { userId: String(payload.userId), email: null, onlyDeletes: true };
    // Whoever took the rest out of the trash meanwhile wants to keep it.
    const left = await database.asUser(caller, (sql) =>
      sql.query<{ id: string }>('select id from talvo_mindra.blocks where id = $1 and in_trash', [payload.id]),
    );
    await deleteBlocks(
      database,
      caller,
      left.map(({ id }) => id),
      signal,
    );
  },
};
