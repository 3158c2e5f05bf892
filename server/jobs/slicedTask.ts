import { storedJson } from '../../src/shared/storableJson';
import type { Sql, Transact } from '../database/database';
import { enqueueJob, type Job } from './job';

/** How many rows one transaction writes, so that nobody's save waits for long. Passes that are slow take fewer. */
const SLICE_ROWS = 100;
/** When a task that its request did not finish is taken up again. */
const RESUME_MS = 60_000;

/** Works on some of the rows; `offset` is the place of the first among all. */
type Pass<Details> = (sql: Sql, ids: string[], details: Details, offset: number) => Promise<void>;

export interface SlicedTask<Details> extends Job {
  /**
   * Works on few rows at once, in this transaction. Many are worked on after its commit and before its caller goes on,
   * a slice to a transaction; after a restart the job does what is left.
   */
  start(sql: Sql, ids: string[], details: Details): Promise<void>;
  /** Does what is left of a started task. Others may be at work on it, too: each slice is done once. */
  finish(transact: Transact, taskId: string): Promise<void>;
  /** The same for tasks with these details, after the commit: a repeated request must not pass for done before they are. */
  resume(sql: Sql, details: Details): Promise<void>;
}

/** Work on any number of a user's rows. Each pass goes through all of them before the next begins. */
export function slicedTask<Details>(
  name: string,
  passes: Pass<Details>[],
  sliceRows = SLICE_ROWS,
): SlicedTask<Details> {
  /** Says whether there was a slice left. */
  async function runSlice(sql: Sql, taskId: unknown): Promise<boolean> {
    const [task] = await sql.query<{ details: Details; row_count: number; slice: number }>(
      `update jobs.sliced_tasks set slices_done = slices_done + 1 where id = $1
       returning details, row_count, slices_done - 1 as slice`,
      [taskId],
    );
    if (!task) return false;
    const slicesInPass = Math.ceil(task.row_count / sliceRows);
    const pass = passes[Math.floor(task.slice / slicesInPass)];
    if (!pass) {
      await sql.query('delete from jobs.sliced_tasks where id = $1', [taskId]);
      return false;
    }
    const offset = (task.slice % slicesInPass) * sliceRows;
    const [slice] = await sql.query<{ ids: string[] }>(
      'select row_ids[$2:$3] as ids from jobs.sliced_tasks where id = $1',
      [taskId, offset + 1, offset + sliceRows],
    );
    await pass(sql, slice?.ids ?? [], task.details, offset);
    return true;
  }

  async function finish(transact: Transact, taskId: unknown, signal?: AbortSignal): Promise<void> {
    while (await transact((sql) => runSlice(sql, taskId))) signal?.throwIfAborted();
  }

  return {
    name,
    finish,
    run: ({ database }, { payload, signal }) =>
      finish((work) => database.asUser({ userId: String(payload.owner), email: null }, work), payload.id, signal),
    // With the growing waits between them, the tries span some days: a disk may stay full over a weekend.
    maxAttempts: 100,
    async onFailure({ database }, { id }) {
      await database.asService((sql) => sql.query('delete from jobs.sliced_tasks where id = $1', [id]));
    },
    async resume(sql, details) {
      const tasks = await sql.query<{ id: string }>('select id from jobs.sliced_tasks where details = $1::jsonb', [
        storedJson(details),
      ]);
      for (const { id } of tasks) sql.afterCommit((transact) => finish(transact, id));
    },
    async start(sql, ids, details) {
      if (ids.length === 0) return;
      if (ids.length <= sliceRows) {
        for (const pass of passes) await pass(sql, ids, details, 0);
        return;
      }
      const [task] = await sql.query<{ id: string; owner: string }>(
        `insert into jobs.sliced_tasks (details, row_ids, row_count) values ($1::jsonb, $2::text[], $3)
         returning id, owner`,
        [storedJson(details), ids, ids.length],
      );
      await enqueueJob(sql, name, { payload: task, runAt: new Date(Date.now() + RESUME_MS) });
      sql.afterCommit((transact) => finish(transact, task?.id));
    },
  };
}
