import type { JsonRecord } from '../../src/shared/records';
import type { ServerContext } from '../context';
import type { Sql } from '../database/database';

export interface JobRun {
  payload: JsonRecord;
  /** 1 for the first try. */
  attempt: number;
  /** Aborted when the server closes or another process has the run. Stop by throwing: it is then started again later. */
  signal: AbortSignal;
  /** Of a job that takes turns: whether another account waits and every place is taken. `TurnOver` then makes room. */
  isPlaceWanted?(): boolean;
  /** Says that the run has got further than any before it: only tries without that are counted. */
  noteProgress?(): Promise<void>;
}

/** Thrown by a run that goes on later, when the others have had their turn. */
export class TurnOver extends Error {
  override name = 'TurnOver';
}

/** A kind of background work. A run that a crash cuts off is started again, so it must be safe to repeat. */
export interface Job {
  name: string;
  run(context: ServerContext, run: JobRun): Promise<void>;
  /** Makes it run by itself: at the start, and this long after each run. */
  everyMs?: number;
  /** How often a run that throws or crashes is tried; 3 unless given. */
  maxAttempts?: number;
  /** How many runs one process does at once; 1 unless given. Only one of them is of the `userId` in their payloads. */
  concurrency?: number;
  /** For runs that take minutes: the account whose turn was longest ago comes next, however many runs others queued. */
  takesTurns?: boolean;
  /** Called when the last try has failed, to tell whoever waits for the result. */
  onFailure?(context: ServerContext, payload: JsonRecord, error: unknown): Promise<void>;
}

export interface JobRequest {
  payload?: JsonRecord;
  /** Runs with one key never overlap, and waiting ones are merged. */
  key?: string;
  /** Not before this time. */
  runAt?: Date;
}

/** The key of a recurring job's own runs. */
const RECURRING = 'recurring';

/** Adds a run in the caller's transaction: it starts once that commits, and never if it rolls back. */
export async function enqueueJob(sql: Sql, name: string, { payload = {}, key, runAt }: JobRequest = {}): Promise<void> {
  await sql.query('select jobs.enqueue($1, $2::jsonb, $3, $4)', [
    name,
    JSON.stringify(payload),
    key ?? null,
    runAt?.toISOString() ?? null,
  ]);
}

/** Brings a recurring job's next run forward: to now, or to a time. */
export const wakeJob = (sql: Sql, name: string, runAt?: Date) => enqueueJob(sql, name, { key: RECURRING, runAt });
