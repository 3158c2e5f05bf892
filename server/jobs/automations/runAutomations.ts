import { setTimeout as sleep } from 'node:timers/promises';
import { AutomationError } from '../../../src/database/engine/rows/configuredValues';
import { type DatabaseAutomation, normalizeAutomation } from '../../../src/shared/automationRecords';
import { groupBy } from '../../../src/shared/objects';
import { storableText } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import { DatabaseBusyError, DiskFullError, preferIndexScans, TransactionTimeoutError } from '../../database/database';
import { Turns, WorkLimitError } from '../../workers/turns';
import type { Job } from '../job';
import { type ClaimedRun, planRun } from './planRun';
import { nextRunAt } from './schedule';
import { storeRun } from './storeRun';

/** So many accounts' automations run at once, each one's in their order: a single run can take minutes. */
const ACCOUNTS_AT_ONCE = 4;
/** What an account runs before the others get their turn. */
const RUNS_PER_TURN = 10;
const TURN_MS = 2000;
/** How soon the runs of somebody else are noticed during a long one. */
const LOOK_EVERY_MS = 2000;
const SCHEDULES_PER_TRANSACTION = 10;
/** How many runs are made from a batch at once, so that nobody's save waits for long. */
const RUNS_PER_SLICE = 100;

/** Queues the recurring automations that are due, then carries out every queued run. */
export const runAutomations: Job = {
  name: 'database-automations',
  everyMs: 15_000,
  async run(context, { signal }) {
    const running = new Map<string, Promise<void>>();
    const lastTurns = new Map<string, number>();
    const failures: unknown[] = [];

    async function takeTurn(runs: QueuedRun[]): Promise<void> {
      const end = performance.now() + TURN_MS;
      for (const run of runs) {
        if (signal.aborted || performance.now() > end) return;
        // The runs made from a batch come before whatever follows it.
        if (run.isBatch) return continueBatch(context, run);
        await finishRun(context, run);
      }
    }

    try {
      for (;;) {
        signal.throwIfAborted();
        while ((await queueScheduledRuns(context)) === SCHEDULES_PER_TRANSACTION) signal.throwIfAborted();
        const busy = [...running.keys()];
        const waiting = await readQueue(context, busy);
        if (failures.length > 0) throw failures[0];
        const owners = [...waiting.keys()].sort(
          (one, other) => (lastTurns.get(one) ?? 0) - (lastTurns.get(other) ?? 0),
        );
        for (const owner of owners.slice(0, ACCOUNTS_AT_ONCE - running.size)) {
          lastTurns.set(owner, performance.now());
          const turn = takeTurn(waiting.get(owner) ?? [])
            .catch((error) => failures.push(error))
            .then(() => void running.delete(owner));
          running.set(owner, turn);
        }
        if (running.size > 0)
          await Promise.race([sleep(LOOK_EVERY_MS, undefined, { ref: false }), ...running.values()]);
        // A turn that ended while the queue was read may have left some of its account's runs.
        else if (busy.length === 0) return;
      }
    } finally {
      await Promise.all(running.values());
    }
  },
};

interface QueuedRun {
  id: string;
  owner: string;
  /** It stands for the runs of many changed rows, which are still to be made. */
  isBatch: boolean;
}

/** The next runs of each account but these. */
async function readQueue({ database, now }: ServerContext, busy: string[]): Promise<Map<string, QueuedRun[]>> {
  const queued = await database.asService(async (sql) => {
    // Otherwise the planner sorts an automation's whole queue for its first few runs.
    await preferIndexScans(sql);
    return sql.query<QueuedRun>(
      `select id, owner, "isBatch" from (
         select *, row_number() over (partition by owner order by sequence, created_at) as place from (
           select run.id, automation.created_by as owner, false as "isBatch", run.sequence, automation.created_at
           from talvo_mindra.database_automations automation cross join lateral (
             select id, sequence from talvo_mindra.automation_runs
             where automation_id = automation.id and status = 'queued' and due_at <= greatest(now(), $1)
             order by sequence limit $2) run
           union all
           select id::text, owner, true, sequence + done, created_at
           from automations.batches where due_at <= greatest(now(), $1)
         ) queued
         where owner::text <> all ($3::text[])) waiting
       where place <= $2 order by place`,
      [now().toISOString(), RUNS_PER_TURN, busy],
    );
  });
  return groupBy(queued, ({ owner }) => owner);
}

/** Times that passed while the server was down make one run, not one each. Says how many runs it queued. */
function queueScheduledRuns({ database, now, log }: ServerContext): Promise<number> {
  return database.asService(async (sql) => {
    const due = await sql.query<DatabaseAutomation & { activated_at: string | null }>(
      `select * from talvo_mindra.database_automations
       where execution_enabled and next_run_at <= $1 order by next_run_at limit $2 for update skip locked`,
      [now().toISOString(), SCHEDULES_PER_TRANSACTION],
    );
    for (const stored of due) {
      let next: string | null = null;
      try {
        next =
          nextRunAt(normalizeAutomation(stored), new Date(stored.activated_at ?? now()), now())?.toISOString() ?? null;
      } catch (error) {
        // This sweep serves every account, so one unreadable schedule must not fail it.
        log.error('The schedule of an automation cannot be read, and has ended', error);
      }
      await sql.query('update talvo_mindra.database_automations set next_run_at = $2 where id = $1', [stored.id, next]);
      await sql.query(
        `insert into talvo_mindra.automation_runs (automation_id, is_scheduled, due_at) values ($1, true, 'epoch')`,
        [stored.id],
      );
    }
    return due.length;
  });
}

const continueBatch = ({ database }: ServerContext, { id }: QueuedRun): Promise<void> =>
  database.asService(async (sql) => {
    await sql.query('select automations.continue_batch($1, $2)', [id, RUNS_PER_SLICE]);
  });

async function finishRun({ database, now, log }: ServerContext, { id, owner }: QueuedRun): Promise<void> {
  try {
    const caller = { userId: owner, email: null };
    const [run] = await database.asUser(caller, (sql) =>
      sql.query<ClaimedRun & { automation: DatabaseAutomation }>(
        `select run.id, run.block_id, run.is_scheduled, to_jsonb(automation) as automation
         from talvo_mindra.automation_runs run
         join talvo_mindra.database_automations automation on automation.id = run.automation_id
         where run.id = $1 and run.status = 'queued'`,
        [id],
      ),
    );
    if (!run) return;
    const scene = { database, caller, run, automation: normalizeAutomation(run.automation), now: now() };
    await Turns.run(owner, async (turns) => storeRun(scene, await planRun(scene, turns)));
  } catch (error) {
    // A run that timed out fails: left at the head of the queue, it would block the database at every sweep.
    const hasTimedOut = error instanceof TransactionTimeoutError;
    // Nothing is wrong with the automation: the run stays queued for the next sweep.
    if (error instanceof DiskFullError || (error instanceof DatabaseBusyError && !hasTimedOut)) throw error;
    const explained = error instanceof AutomationError || error instanceof WorkLimitError ? error : null;
    if (!explained) log.error('An automation failed', error);
    const reason = hasTimedOut ? 'The automation took too long' : 'The automation could not be carried out';
    const message = explained?.message ?? reason;
    await database.asService((sql) =>
      sql.query(
        `update talvo_mindra.automation_runs set status = 'failed', error = $2, finished_at = now()
         where id = $1 and status = 'queued'`,
        [id, storableText(message)],
      ),
    );
  }
}
