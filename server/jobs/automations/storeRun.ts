/*
 * Writes a planned run to the database as its caller, one transaction for each slice of row edits.
 * The last of them also creates the new rows, inserts the reminders and gives the run its final
 * status. Between transactions the run's own row carries the state: its status and its count of
 * stored slices decide whether the next slice may go ahead.
 */
import { AutomationError } from '../../../src/database/engine/rows/configuredValues';
import { chunksOf } from '../../../src/shared/chunks';
import { storableText, storedJson } from '../../../src/shared/storableJson';
import { createRows } from '../../api/databases/rowBatches';
import { EDIT_SLICE, storeEdits } from '../../api/databases/rowEdits';
import { findDefaultTemplateId } from '../../api/pages/templateSource';
import { syncDateReminders } from '../../api/reminders/dateReminders';
import type { Sql } from '../../database/database';
import type { RunPlan, RunScene } from './planRun';

/**
 * Stores what a run does together with its outcome, so a crash leaves it queued with nothing done. Only the edits of many
 * rows take several transactions; such a run is not repeated after a crash, because an edit may append to a value.
 */
export async function storeRun(scene: RunScene, plan: RunPlan): Promise<void> {
  const { database, caller, run, automation, now } = scene;
  const dates = { databaseId: automation.database_id, timezone: plan.timezone, now };
  // Without edits the default still gives one empty slice, so the loop runs once and reaches
  // `finish`.
  const [first = [], ...later] = chunksOf([...plan.edits], EDIT_SLICE);
  const slices = [first, ...later];
  for (const [done, edits] of slices.entries()) {
    const isQueued = await database.asUser(caller, async (sql) => {
      // The setting ends with its transaction, so every slice sets it anew.
      await sql.query(`select set_config('talvo_mindra.automation_run', $1, true)`, [run.id]);
      const [queued] = await sql.query<{ result: { storedSlices?: number } }>(
        `select result from talvo_mindra.automation_runs where id = $1 and status = 'queued' for update`,
        [run.id],
      );
      if (!queued) return false;
      // Of three slices, a crash after the second leaves a count of 2. The next try starts with
      // `done` at 0, and the mismatch ends it before any edit is applied twice.
      if ((queued.result.storedSlices ?? 0) !== done) {
        throw new AutomationError('The automation was interrupted after it had edited some of the pages');
      }
      await storeEdits(sql, edits);
      await syncDateReminders(sql, { ...dates, changes: new Map(edits) });
      // With three slices `later` holds two, so index 2 is the last.
      if (done === later.length) await finish(sql, scene, plan);
      else {
        // Committed together with the slice's edits, so the count always matches what is stored.
        await sql.query('update talvo_mindra.automation_runs set result = $2::jsonb where id = $1', [
          run.id,
          storedJson({ storedSlices: done + 1 }),
        ]);
      }
      return true;
    });
    if (!isQueued) return;
  }
}

async function finish(sql: Sql, { run, automation, now }: RunScene, plan: RunPlan): Promise<void> {
  const { skipped, newRows, rowDefaults, notifications, effects, timezone } = plan;
  if (newRows.length > 0) {
    const templateId = await findDefaultTemplateId(sql, automation.database_id);
    const ids = await createRows(sql, automation.database_id, newRows, { templateId, defaults: rowDefaults });
    // Ids and rows are paired by position, so this relies on `createRows` keeping the order of
    // `newRows`.
    const changes = new Map(ids.map((id, index) => [id, newRows[index] ?? {}]));
    await syncDateReminders(sql, { databaseId: automation.database_id, changes, timezone, now });
  }
  for (const { message, targetId } of notifications) {
    await sql.query(
      `insert into talvo_mindra.reminders (target_block_id, due_at, remind_at, title, message, metadata)
       values ($1, $2, $2, $3, $4, $5::jsonb)`,
      [
        targetId,
        now.toISOString(),
        automation.name,
        storableText(message),
        storedJson({ version: 1, automation_run_id: run.id }),
      ],
    );
  }
  // This replaces the whole result, including the count of stored slices.
  await sql.query(
    'update talvo_mindra.automation_runs set status = $2, result = $3::jsonb, finished_at = now() where id = $1',
    [run.id, skipped ? 'skipped' : 'succeeded', storedJson(skipped ? { skipped } : { effects })],
  );
}
