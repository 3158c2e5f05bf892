/*
 * Carries out one claimed run of a database automation and returns either a reason for skipping it
 * or a count of effects. `executeRun` gathers schema, time and connection in a `Scene`, picks the
 * rows through `matchingRows`, then hands the actions one by one to `runAutomationActions`. That
 * engine reports back through the callbacks of `collectEffects`: new rows and reminders are
 * inserted at once, while cell edits wait in a map. `finish` must therefore run after the last
 * action, or the edits are lost.
 */
import { withComputedValues } from '../../../src/database/engine/computed/computeValues';
import { zoneNamed } from '../../../src/database/engine/dates/calendar';
import { filteredPropertyIds, filterRows, mergeViewFilters } from '../../../src/database/engine/query/filter';
import { type AutomationCallbacks, runAutomationActions } from '../../../src/database/engine/rows/automations';
import type { AutomationRun, DatabaseAutomation } from '../../../src/shared/automationRecords';
import type { DatabaseRow, RowProperties, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import { storableText, storedJson } from '../../../src/shared/storableJson';
import { IS_LISTED_ROW, ROW_COLUMNS, readSchema, relatedRowSource } from '../../api/databases/computedRows';
import { createRows } from '../../api/databases/rowBatches';
import type { Sql } from '../../database/database';
import { AutomationError, conditionFilter, toStoredValue } from './rules';
import { recurringTriggers } from './schedule';

export interface ClaimedRun {
  id: string;
  block_id: string | null;
  is_scheduled: boolean;
}

interface Scene {
  sql: Sql;
  automation: DatabaseAutomation;
  schema: SchemaProperty[];
  time: TimeContext;
}

/** Carries out one run in the caller's transaction, with the caller's rights. */
export async function executeRun(
  sql: Sql,
  automation: DatabaseAutomation,
  run: ClaimedRun,
  now: Date,
): Promise<NonNullable<AutomationRun['result']>> {
  if (!automation.execution_enabled) return { skipped: 'The automation was paused.' };
  const [database] = await sql.query(
    `select from talvo_mindra.blocks where id = $1 and not in_trash and not archived`,
    [automation.database_id],
  );
  if (!database) return { skipped: 'The database is in the trash.' };

  const schema = await readSchema(sql, automation.database_id);
  const scene = { sql, automation, schema, time: { now, zone: await zoneOf(sql, automation) } };
  // The conditions are tested again here, so a row that has stopped meeting them since the run was
  // claimed leads to a skip.
  const [row] = run.is_scheduled ? [] : await matchingRows(scene, run.block_id ?? '');
  if (!row && !run.is_scheduled) return { skipped: 'The page does not meet the conditions, or no longer exists.' };
  // Reading the whole scope is costly, so it happens only when an action needs it. A run triggered
  // by a row with just an `edit_property` action leaves `rows` empty, while the same action in a
  // scheduled run loads every matching row.
  const editsMany = automation.actions.some(({ type }) => type === 'edit_pages' || (!row && type === 'edit_property'));
  const rows = editsMany ? await matchingRows(scene) : [];

  const { callbacks, finish } = collectEffects(scene, run.id);
  for (const action of automation.actions) {
    // A scheduled run has no row of its own: its property edits apply to each matching row.
    for (const subject of !row && action.type === 'edit_property' ? rows : [row]) {
      // Passing one action at a time keeps the configured order and lets a single action repeat
      // over many rows. The set of rows was fixed before the loop, so edits by an earlier action
      // do not change which rows a later one gets.
      const single = { id: automation.id, actions: [action] };
      await runAutomationActions({ ...callbacks, automation: single, row: subject, rows, properties: schema });
    }
  }
  return { effects: await finish() };
}

/** The zone in which "today" is meant: the schedule's, else that of the owner's latest device. */
async function zoneOf(sql: Sql, automation: DatabaseAutomation) {
  const [device] = await sql.query<{ timezone: string }>(
    'select timezone from talvo_mindra.notification_devices order by updated_at desc limit 1',
  );
  return zoneNamed(String(recurringTriggers(automation)[0]?.timezone ?? device?.timezone ?? 'UTC'));
}

async function scopeFilter({ sql, automation: { scope, database_id } }: Scene): Promise<unknown> {
  if (scope.type !== 'view') return null;
  const [view] = await sql.query<{ query: unknown }>(
    'select query from talvo_mindra.database_views where id = $1 and database_id = $2',
    [scope.view_id, database_id],
  );
  // Returning null here would mean no view filter at all, and the automation would then reach rows
  // outside its view.
  if (!view) throw new AutomationError('The view that this automation is limited to no longer exists');
  return asRecord(view.query).filter;
}

/** The rows within the automation's scope that meet its conditions; of one row only when its id is given. */
async function matchingRows(scene: Scene, rowId?: string): Promise<DatabaseRow[]> {
  const { sql, automation, schema, time } = scene;
  const filter = mergeViewFilters({
    viewFilter: await scopeFilter(scene),
    defaultFilter: conditionFilter(automation, schema),
  });
  const stored = await sql.query<DatabaseRow>(
    `select ${ROW_COLUMNS} from talvo_mindra.blocks
     where database_id = $1 and ${IS_LISTED_ROW} ${rowId === undefined ? '' : 'and id = $2'}`,
    rowId === undefined ? [automation.database_id] : [automation.database_id, rowId],
  );
  // The row that triggered the run fills the tokens, which may name any property.
  const filtered = filteredPropertyIds(filter);
  const wanted = rowId ? schema : schema.filter(({ property_id }) => filtered.includes(property_id));
  const rows = await withComputedValues(stored, wanted, schema, {
    source: relatedRowSource((work) => work(sql)),
    time,
  });
  // Filtering happens in memory after the computing step, because the filter may name properties
  // whose values are computed and not stored.
  return filterRows([...rows], filter, schema, time);
}

/** Cell edits are gathered and written in one statement; `finish` does that and returns the number of effects. */
function collectEffects({ sql, automation, schema, time }: Scene, runId: string) {
  // Keyed by row id. Setting two different properties on one row gives one entry with both values
  // but counts two effects; setting the same property twice keeps the later value.
  const edits = new Map<string, RowProperties>();
  let effects = 0;
  const titleId = schema.find(({ property_type }) => property_type === 'title')?.property_id ?? 'title';

  const callbacks: AutomationCallbacks = {
    onUpdateCell(rowId, propertyId, value) {
      edits.set(rowId, { ...edits.get(rowId), [propertyId]: toStoredValue(schema, propertyId, value, time) });
      effects += 1;
    },
    async onCreateRow({ initialProps }) {
      const values = Object.entries(initialProps).map(([key, value]) => {
        // The key `title` stands for whichever property has the title type, so it is translated to
        // that property's id before the value is converted.
        const propertyId = key === 'title' ? titleId : key;
        return [propertyId, toStoredValue(schema, propertyId, value, time)];
      });
      await createRows(sql, automation.database_id, [Object.fromEntries(values)]);
      effects += 1;
    },
    async onSendNotification(message, row) {
      // `$2` fills both `due_at` and `remind_at`, so the reminder falls due at the run's own time.
      // It points at the row if there is one, else at the database.
      await sql.query(
        `insert into talvo_mindra.reminders (target_block_id, due_at, remind_at, title, message, metadata)
         values ($1, $2, $2, $3, $4, $5::jsonb)`,
        [
          row?.id ?? automation.database_id,
          time.now?.toISOString(),
          automation.name,
          storableText(message),
          storedJson({ version: 1, automation_run_id: runId }),
        ],
      );
      effects += 1;
    },
  };

  async function finish(): Promise<number> {
    // The `||` operator replaces only the keys present in the edit and keeps the row's other
    // properties. Rows whose values would stay the same are left out, so their `last_edited_by`
    // does not change, though their edits still count as effects. With no edits the statement
    // touches nothing.
    await sql.query(
      `update talvo_mindra.blocks block set properties = block.properties || edit.value, last_edited_by = auth.uid()
       from jsonb_each($1::jsonb) edit where block.id = edit.key and block.properties || edit.value <> block.properties`,
      [storedJson(Object.fromEntries(edits))],
    );
    return effects;
  }

  return { callbacks, finish };
}
