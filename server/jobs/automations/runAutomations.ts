import { type DatabaseAutomation, normalizeAutomation } from '../../../src/shared/automationRecords';
import { storableText, storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import { DatabaseBusyError, DiskFullError, TransactionTimeoutError } from '../../database/database';
import type { Job } from '../job';
import { type ClaimedRun, executeRun } from './executeRun';
import { AutomationError } from './rules';
import { nextRunAt } from './schedule';

const RUNS_AT_ONCE = 100;

/** Queues the recurring automations that are due, then carries out every queued run. */
export const runAutomations: Job = {
  name: 'database-automations',
  everyMs: 15_000,
  async run(context, { signal }) {
    await queueScheduledRuns(context);
    for (;;) {
      const queued = await context.database.asService((sql) =>
        sql.query<QueuedRun>(
          `select run.id, automation.created_by as owner from talvo_mindra.automation_runs run
           join talvo_mindra.database_automations automation on automation.id = run.automation_id
           where run.status = 'queued' and run.due_at <= greatest(now(), $1) order by run.sequence limit $2`,
          [context.now().toISOString(), RUNS_AT_ONCE],
        ),
      );
      if (queued.length === 0) return;
      for (const run of queued) {
        signal.throwIfAborted();
        await finishRun(context, run);
      }
    }
  },
};

interface QueuedRun {
  id: string;
  owner: string;
}

/** Times that passed while the server was down make one run, not one each. */
function queueScheduledRuns({ database, now, log }: ServerContext): Promise<void> {
  return database.asService(async (sql) => {
    const due = await sql.query<DatabaseAutomation & { activated_at: string | null }>(
      `select * from talvo_mindra.database_automations
       where execution_enabled and next_run_at <= $1 for update skip locked`,
      [now().toISOString()],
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
  });
}

/** The run's effects and its outcome commit together, so a crash leaves it queued with nothing done. */
async function finishRun({ database, now, log }: ServerContext, { id, owner }: QueuedRun): Promise<void> {
  try {
    await database.asUser({ userId: owner, email: null }, async (sql) => {
      await sql.query(`select set_config('talvo_mindra.automation_run', $1, true)`, [id]);
      const [run] = await sql.query<ClaimedRun & { automation: DatabaseAutomation }>(
        `select run.id, run.block_id, run.is_scheduled, to_jsonb(automation) as automation
         from talvo_mindra.automation_runs run
         join talvo_mindra.database_automations automation on automation.id = run.automation_id
         where run.id = $1 and run.status = 'queued' for update of run`,
        [id],
      );
      if (!run) return;
      const result = await executeRun(sql, normalizeAutomation(run.automation), run, now());
      await sql.query(
        'update talvo_mindra.automation_runs set status = $2, result = $3::jsonb, finished_at = now() where id = $1',
        [id, result.skipped ? 'skipped' : 'succeeded', storedJson(result)],
      );
    });
  } catch (error) {
    // A run that timed out fails: left at the head of the queue, it would block the database at every sweep.
    const hasTimedOut = error instanceof TransactionTimeoutError;
    // Nothing is wrong with the automation: the run stays queued for the next sweep.
    if (error instanceof DiskFullError || (error instanceof DatabaseBusyError && !hasTimedOut)) throw error;
    if (!(error instanceof AutomationError)) log.error('An automation failed', error);
    const reason = hasTimedOut ? 'The automation took too long' : 'The automation could not be carried out';
    const message = error instanceof AutomationError ? error.message : reason;
    await database.asService((sql) =>
      sql.query(
        `update talvo_mindra.automation_runs set status = 'failed', error = $2, finished_at = now()
         where id = $1 and status = 'queued'`,
        [id, storableText(message)],
      ),
    );
  }
}
