import { chunksOf } from '../../../src/shared/chunks';
import { nonEmptyText } from '../../../src/shared/json';
import { type Caller, type Database, preferIndexScans, type Sql } from '../../database/database';
import { MEGABYTE } from '../../http/body';
import { enqueueJob, type Job } from '../../jobs/job';
import { IS_HOME } from './home';

/** How many blocks one transaction deletes; each takes its links, comments and caches along. */
export const DELETE_SLICE = 100;
/** How many are looked for at once: each time, PostgreSQL walks past all that have been deleted before. */
const FOUND_AT_ONCE = 5 * DELETE_SLICE;
/** How much text it deletes. The log of a deletion can take as much room on the disk, which must not run full. */
const DELETED_BYTES = 24 * MEGABYTE;
/** When a deletion that its request did not finish is taken up again. */
const RESUME_MS = 5 * 60_000;

/**
 * Which blocks a deletion means: those that nobody has written since this time. What was moved, restored or made later
 * stays, together with the pages above it.
 */
export interface MeantBlocks {
  since: string;
  /** Only blocks whose ids begin like this. */
  idPrefix?: string;
}

/** The first two values of a statement that asks for them. */
const valuesOf = ({ since, idPrefix = '' }: MeantBlocks) => [since, idPrefix];
/**
 * A time that is still to come was not stamped by the database, but sent by a device whose clock is wrong. `starts_with`
 * would make PostgreSQL walk all blocks by their ids instead of those below a page.
 */
const IS_MEANT = `not (updated_at > $1::timestamptz and updated_at <= clock_timestamp()) and left(id, length($2)) = $2`;

/** The database's own time, which also stamps each write: a millisecond later, as those are rounded. */
export async function currentTime(sql: Sql): Promise<string> {
  const [clock] = await sql.query<{ time: string }>(`select clock_timestamp() + interval '1 millisecond' as time`);
  return clock?.time ?? '';
}

/** Some of the blocks directly below these, without the home database, which stays when a page that holds it is deleted. */
async function findChildren(sql: Sql, parents: string[], except: string[], meant: MeantBlocks): Promise<string[]> {
  const below = (column: string) => `(select id, row_number() over () as place from talvo_mindra.blocks
    where ${column} = any($3::text[]) and id <> all($4::text[]) and not (${IS_HOME}) and ${IS_MEANT}
    limit ${FOUND_AT_ONCE})`;
  // Both indexes are used up evenly: one that is left for last would walk all deleted rows in a single statement.
  const rows = await sql.query<{ id: string }>(
    `select id from (${below('parent_id')} union all ${below('database_id')}) found group by id
     order by min(place) limit ${FOUND_AT_ONCE}`,
    [...valuesOf(meant), parents, except],
  );
  return rows.map(({ id }) => id);
}

const TEXT_BYTES = '(coalesce(pg_column_size(content), 0) + pg_column_size(properties))';

/**
 * Of each of these levels, the blocks that are meant and still lie below the levels above. Until the transaction ends,
 * nobody can move or restore them, or put anything below them.
 */
async function holdLevels(sql: Sql, levels: string[][], meant: MeantBlocks): Promise<string[][]> {
  // The lowest first, like whoever moves a block and then tells the page that held it: neither waits for the other.
  const blocks = await sql.query<{ id: string; parent_id: string | null; database_id: string | null }>(
    `select id, parent_id, database_id from unnest($3::text[]) with ordinality as way (id, place)
     join talvo_mindra.blocks using (id) where ${IS_MEANT} order by place desc for update of blocks`,
    [...valuesOf(meant), levels.flat()],
  );
  const byId = new Map(blocks.map((block) => [block.id, block]));
  const held: string[][] = [];
  for (const level of levels) {
    const above = new Set<string | null>(held.at(-1));
    const found = level.flatMap((id) => byId.get(id) ?? []);
    const inPlace = found.filter(({ parent_id, database_id }) => above.has(parent_id) || above.has(database_id));
    held.push((held.length === 0 ? found : inPlace).map(({ id }) => id));
  }
  return held;
}

/** Deletes the first of these blocks that hold no others. Returns how many. */
async function deleteSome(sql: Sql, ids: string[], above: string[]): Promise<number> {
  const holdsOthers = (column: string) => `exists (select from talvo_mindra.blocks other
    where other.${column} = block.id and other.id <> block.id and other.id <> all($2::text[]) and not (${IS_HOME}))`;
  const deleted = await sql.query(
    `delete from talvo_mindra.blocks where id in (
       select id from (select id, sum(${TEXT_BYTES}) over (order by id) - ${TEXT_BYTES} as bytes_before
         from talvo_mindra.blocks block
         where id = any($1::text[]) and not ${holdsOthers('parent_id')} and not ${holdsOthers('database_id')}) sized
       where bytes_before < $3) returning id`,
    [ids, above, DELETED_BYTES],
  );
  return deleted.length;
}

/**
 * Deletes blocks with everything below them, the lowest first and a slice at a time: in one statement, the rows of a large
 * database would hold up everybody's saves for many seconds. Each slice asks anew what is meant and where it lies.
 */
export async function deleteBlocks(
  database: Database,
  caller: Caller,
  ids: string[],
  meant: MeantBlocks,
  signal?: AbortSignal,
): Promise<void> {
  const kept: string[] = [];
  /** The slices of each level that are left. The first one goes, with all below it, before the next is looked at. */
  const levels = [chunksOf(ids, DELETE_SLICE)];
  for (let level = levels.at(-1); level?.length; level = levels.at(-1)) {
    signal?.throwIfAborted();
    const path = levels.map(([first = []]) => first);
    const { lowest, deleted, children } = await database.asUser(caller, async (sql) => {
      await preferIndexScans(sql);
      const held = await holdLevels(sql, path, meant);
      const lowest = held.at(-1) ?? [];
      const deleted = await deleteSome(sql, lowest, path.slice(0, -1).flat());
      // The levels above keep a circle of references from leading on forever.
      const children = deleted === 0 ? await findChildren(sql, lowest, [...path.flat(), ...kept], meant) : [];
      return { lowest, deleted, children };
    });
    const isGone = deleted === lowest.length;
    const isKept = !isGone && deleted === 0 && children.length === 0;
    // What holds something else stays, and so do the pages above it.
    if (isKept) kept.push(...lowest);
    if (isKept || isGone) level.shift();
    if (level.length === 0) levels.pop();
    if (children.length > 0) levels.push(chunksOf(children, DELETE_SLICE));
  }
}

/** Whether these blocks and everything below them are too many to delete in one transaction. */
export async function isLargeDeletion(sql: Sql, ids: string[]): Promise<boolean> {
  await preferIndexScans(sql);
  const all = [...ids];
  for (let level = ids; level.length > 0 && all.length < DELETE_SLICE; all.push(...level)) {
    level = await findChildren(sql, level, all, { since: 'infinity' });
  }
  if (all.length >= DELETE_SLICE) return true;
  const [text] = await sql.query<{ is_long: boolean }>(
    `select sum(${TEXT_BYTES}) > $2 as is_long from talvo_mindra.blocks where id = any($1::text[])`,
    [all, DELETED_BYTES],
  );
  return text?.is_long === true;
}

/**
 * Hides a large page in the trash while it is deleted, and queues a job that finishes the deletion after a restart.
 * Returns what is to be deleted now.
 */
export async function beginDeletion(sql: Sql, caller: Caller, id: string, now: Date): Promise<MeantBlocks> {
  await sql.query('update talvo_mindra.blocks set in_trash = true where id = $1 and not in_trash', [id]);
  const since = await currentTime(sql);
  const runAt = new Date(now.getTime() + RESUME_MS);
  await enqueueJob(sql, finishDeletionJob.name, { payload: { id, userId: caller.userId, since }, runAt });
  return { since };
}

/** What this request has begun to delete before, unless all of it is gone. */
export async function findBegun(sql: Sql, { change }: Caller, id: string): Promise<MeantBlocks | undefined> {
  const [begun] = await sql.query<MeantBlocks>(
    `select noted_at as since from talvo_mindra.named_changes
     where name = $1 and exists (select from talvo_mindra.blocks where id = $2)`,
    [change?.name, id],
  );
  return begun;
}

export const finishDeletionJob: Job = {
  name: 'finish-deletion',
  async run({ database }, { payload, signal }) {
    const caller = { userId: String(payload.userId), email: null, onlyDeletes: true };
    // A deletion that an earlier version began has no time. Whoever took the rest out of the trash wants to keep it.
    const left = await database.asUser(caller, async (sql) => ({
      pages: await sql.query<{ id: string }>('select id from talvo_mindra.blocks where id = $1 and in_trash', [
        payload.id,
      ]),
      since: nonEmptyText(payload.since) ?? (await currentTime(sql)),
    }));
    const ids = left.pages.map(({ id }) => id);
    await deleteBlocks(database, caller, ids, { since: left.since }, signal);
  },
};
