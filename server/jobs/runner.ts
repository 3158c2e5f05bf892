import { generateUuid } from '../../src/shared/ids';
import type { JsonRecord } from '../../src/shared/records';
import type { ServerContext } from '../context';
import { DatabaseBusyError, DiskFullError, lock, type Sql } from '../database/database';
import { type Job, TurnOver, wakeJob } from './job';

/** A claim that is not renewed for this long belongs to a process that has died. */
const CLAIM_SECONDS = 30;
/** The longest sleep: claims are renewed, and those of dead processes found, at this pace. */
const POLL_MS = 5000;
const FIRST_RETRY_MS = 5000;
const LONGEST_RETRY_MS = 3_600_000;
/** So many accounts are remembered for a job, so that those whose turn was last wait for the others. */
const REMEMBERED_TURNS = 100;

export interface JobRunner {
  /** Runs everything that is due and resolves when nothing runs here any more. */
  drain(): Promise<void>;
  close(): Promise<void>;
}

interface ClaimedRun {
  id: number;
  payload: JsonRecord;
  attempts: number;
}

/** Runs the queued jobs. Any number of processes may do so: each run is claimed in the database by one of them. */
export async function startJobs(context: ServerContext, jobs: readonly Job[]): Promise<JobRunner> {
  const { database, log, now } = context;
  const runnerId = generateUuid();
  const closing = new AbortController();
  const running = new Map<number, { job: Job; done: Promise<void>; lost: AbortController }>();
  const turns = new Map<Job, string[]>();
  let wantedJobs = new Set<string>();
  let polling = Promise.resolve();
  let isPrepared = false;
  let isPollQueued = false;
  let timer: NodeJS.Timeout | undefined;

  const freeSlots = (job: Job) =>
    (job.concurrency ?? 1) - [...running.values()].filter((run) => run.job === job).length;

  /** The jobs of which an account has a run that is due, and none that runs. */
  const findWantedJobs = (sql: Sql) =>
    sql.query<{ name: string }>(
      `select distinct name from jobs.queue run
       where run_at <= $1 and (claimed_by is null or claimed_until < now())
         and not exists (select from jobs.queue other where other.name = run.name and other.claimed_until >= now()
           and other.payload ->> 'userId' = run.payload ->> 'userId')`,
      [now()],
    );

  async function claim(sql: Sql, job: Job): Promise<ClaimedRun | undefined> {
    const [run] = await sql.query<ClaimedRun>(
      `update jobs.queue set claimed_by = $2, claimed_until = now() + make_interval(secs => $3), attempts = attempts + 1
       where id = (
         select id from jobs.queue run
         where name = $1 and run_at <= $4 and (claimed_by is null or claimed_until < now())
           -- One that was released or lost may still be ending here.
           and id <> all ($5::bigint[])
           and not exists (select from jobs.queue other
             where other.name = run.name and other.key = run.key and other.claimed_until >= now())
           and coalesce(payload ->> 'userId' <> all (array(select other.payload ->> 'userId' from jobs.queue other
             where other.name = $1 and other.claimed_until >= now() and other.payload ? 'userId')), true)
         order by ${job.takesTurns ? "coalesce(array_position($6::text[], payload ->> 'userId'), 0)," : ''} run_at, id
         limit 1 for update skip locked)
       returning id, payload, attempts`,
      [
        job.name,
        runnerId,
        CLAIM_SECONDS,
        now(),
        [...running.keys()],
        ...(job.takesTurns ? [turns.get(job) ?? []] : []),
      ],
    );
    const userId = run?.payload.userId;
    if (job.takesTurns && typeof userId === 'string') {
      const others = (turns.get(job) ?? []).filter((other) => other !== userId);
      turns.set(job, [...others, userId].slice(-REMEMBERED_TURNS));
    }
    return run;
  }

  /** Part of the first poll that succeeds, so that a full disk does not keep the server from starting. */
  async function prepareQueue(sql: Sql): Promise<void> {
    // The embedded database has one process, so every claim in it is left over from a crash.
    if (database.isEmbedded) await sql.query('update jobs.queue set claimed_by = null, claimed_until = null');
    for (const { name, everyMs } of jobs) if (everyMs) await wakeJob(sql, name);
  }

  async function claimDueRuns(sql: Sql) {
    await lock(sql, 'jobs');
    if (!isPrepared) await prepareQueue(sql);
    if (running.size > 0) {
      const kept = await sql.query<{ id: number }>(
        `update jobs.queue set claimed_until = now() + make_interval(secs => $3)
         where claimed_by = $1 and id = any($2::bigint[]) returning id`,
        [runnerId, [...running.keys()], CLAIM_SECONDS],
      );
      // Such as after an outage of the database: another process has begun the run again.
      for (const [id, { lost }] of running) if (!kept.some((run) => run.id === id)) lost.abort();
    }
    const waiting = await sql.query<{ name: string; due: boolean; next: string | null; runs: boolean }>(
      `select name, coalesce(bool_or(run_at <= $1) filter (where is_free), false) as due,
         min(run_at) filter (where is_free and run_at > $1) as next, not bool_and(is_free) as runs
       from jobs.queue, lateral (select claimed_by is null or claimed_until < now() as is_free) as state group by name`,
      [now()],
    );
    for (const { name, everyMs } of jobs) {
      // A job plans its next regular run when it ends, and until then may have planned a later one for some reason.
      const planned = waiting.find((entry) => entry.name === name && !entry.due && !entry.runs)?.next;
      // The clock was ahead and has been corrected since. Those of several processes differ a little.
      if (everyMs && planned && Date.parse(planned) > now().getTime() + 2 * everyMs) await wakeJob(sql, name);
    }
    const claimed: [Job, ClaimedRun][] = [];
    for (const job of jobs.filter(({ name }) => waiting.some((entry) => entry.due && entry.name === name))) {
      for (let slots = freeSlots(job); slots > 0; slots--) {
        const run = await claim(sql, job);
        if (!run) break;
        claimed.push([job, run]);
      }
    }
    const isFull = jobs.some((job) => job.takesTurns && freeSlots(job) === 0);
    wantedJobs = new Set(isFull ? (await findWantedJobs(sql)).map(({ name }) => name) : []);
    const waits = waiting.flatMap(({ next }) => (next ? Date.parse(next) - now().getTime() : []));
    return { claimed, sleepMs: Math.max(10, Math.min(POLL_MS, ...waits)) };
  }

  function poll(): Promise<void> {
    if (isPollQueued) return polling;
    isPollQueued = true;
    polling = polling.then(async () => {
      isPollQueued = false;
      if (closing.signal.aborted) return;
      clearTimeout(timer);
      // A turn of its own: claims that are renewed late, behind many sign-ins, would end while their runs go on.
      const due = await database.asService(claimDueRuns, 'jobs').catch((error) => {
        // The database has logged its outage or the full disk itself.
        if (!(error instanceof DatabaseBusyError || error instanceof DiskFullError))
          log.error('Background jobs could not be read', error);
        return null;
      });
      if (due) isPrepared = true;
      const { claimed, sleepMs } = due ?? { claimed: [], sleepMs: POLL_MS };
      for (const [job, run] of claimed) {
        const lost = new AbortController();
        const done = execute(job, run, AbortSignal.any([closing.signal, lost.signal]))
          .catch((error) => log.error(`The end of the job ${job.name} could not be stored`, error))
          .finally(() => {
            running.delete(run.id);
            void poll();
          });
        running.set(run.id, { job, done, lost });
      }
      timer = setTimeout(poll, sleepMs).unref();
    });
    return polling;
  }

  async function execute(job: Job, run: ClaimedRun, signal: AbortSignal): Promise<void> {
    const { payload } = run;
    let { attempts } = run;
    const maxAttempts = job.maxAttempts ?? 3;
    const noteProgress = async () => {
      if (attempts === 1) return;
      attempts = 1;
      await database.asService((sql) =>
        sql.query('update jobs.queue set attempts = 1 where id = $1 and claimed_by = $2', [run.id, runnerId]),
      );
    };
    try {
      // A poll that was under way at the shutdown can still claim a run, which would never hear of it.
      signal.throwIfAborted();
      if (attempts > maxAttempts) throw new Error('The server stopped while this was running.');
      const isPlaceWanted = () => wantedJobs.has(job.name);
      await job.run(context, { payload, attempt: attempts, signal, isPlaceWanted, noteProgress });
    } catch (error) {
      // Neither a shutdown nor the end of a turn counts as a failed attempt. A run that was lost is not released.
      if (signal.aborted || error instanceof TurnOver) return release(run, attempts - 1, 0);
      log.error(`The job ${job.name} failed (try ${attempts})`, error);
      const retryMs = Math.min(FIRST_RETRY_MS * 2 ** (attempts - 1), LONGEST_RETRY_MS);
      if (attempts < maxAttempts) return release(run, attempts, retryMs);
      try {
        await job.onFailure?.(context, payload, error);
      } catch (cause) {
        log.error(`${job.name}: onFailure failed`, cause);
        // Such as on a full disk. Whoever waits for the result would otherwise wait for good.
        return release(run, attempts, retryMs);
      }
    }
    await database.asService(async (sql) => {
      await sql.query('delete from jobs.queue where id = $1 and claimed_by = $2', [run.id, runnerId]);
      if (job.everyMs) await wakeJob(sql, job.name, new Date(now().getTime() + job.everyMs));
    });
  }

  async function release({ id }: ClaimedRun, attempts: number, delayMs: number): Promise<void> {
    await database.asService((sql) =>
      sql.query(
        `update jobs.queue set claimed_by = null, claimed_until = null, attempts = $3, run_at = $4
         where id = $1 and claimed_by = $2`,
        [id, runnerId, attempts, new Date(now().getTime() + delayMs)],
      ),
    );
  }

  const allDone = () => Promise.all([...running.values()].map((run) => run.done));

  const stopListening = database.onCommit((changes) => {
    if (changes.some((change) => change.schema === 'jobs')) void poll();
  });
  await poll();

  return {
    async drain() {
      let lastPoll: Promise<void>;
      do {
        await allDone();
        lastPoll = poll();
        await lastPoll;
        // A run that ended meanwhile has asked for another poll.
      } while (running.size > 0 || polling !== lastPoll);
    },
    async close() {
      closing.abort();
      stopListening();
      await polling;
      clearTimeout(timer);
      await allDone();
    },
  };
}
