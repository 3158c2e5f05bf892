import { withComputedValues } from '../../../src/database/engine/computed/computeValues';
import { zoneNamed } from '../../../src/database/engine/dates/calendar';
import { compileFilter, filteredPropertyIds } from '../../../src/database/engine/query/filter';
import { automationFilter } from '../../../src/database/engine/rows/automationFilter';
import { type AutomationCallbacks, runAutomationActions } from '../../../src/database/engine/rows/automations';
import {
  AutomationError,
  requireProperty,
  toConfiguredValue,
} from '../../../src/database/engine/rows/configuredValues';
import { getFirstStatuses } from '../../../src/database/engine/rows/rows';
import { readTypedList } from '../../../src/database/engine/transfer/typedLists';
import type { DatabaseAutomation } from '../../../src/shared/automationRecords';
import type {
  DatabaseRow,
  PropertyValue,
  RowProperties,
  SchemaProperty,
  TimeContext,
} from '../../../src/shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { extractTitle } from '../../../src/shared/titles';
import { computeContext, readSchema } from '../../api/databases/computedRows';
import { readAllRows, readRows } from '../../api/databases/rowSlices';
import { latestTimezone } from '../../api/reminders/dateReminders';
import type { Caller, Database, Sql } from '../../database/database';
import type { Turns } from '../../workers/turns';
import { peopleFinder } from './findPeople';
import { recurringTriggers } from './schedule';

export interface ClaimedRun {
  id: string;
  block_id: string | null;
  is_scheduled: boolean;
}

/** One run of an automation, carried out with its owner's rights. */
export interface RunScene {
  database: Database;
  caller: Caller;
  run: ClaimedRun;
  automation: DatabaseAutomation;
  now: Date;
}

export interface RunPlan {
  /** Why the run does nothing. */
  skipped?: string;
  /** The new values, by row. */
  edits: Map<string, RowProperties>;
  newRows: RowProperties[];
  /** What these begin with where neither they nor the default template say anything else. */
  rowDefaults: RowProperties;
  notifications: { message: string; targetId: string }[];
  effects: number;
  /** The name of the zone in which the new dates are meant. */
  timezone: string;
}

interface Settings {
  /** The database as a row, whose title fills the tokens of a scheduled run. */
  page: DatabaseRow;
  schema: SchemaProperty[];
  time: TimeContext;
  timezone: string;
  filter: unknown;
}

const emptyPlan = (skipped?: string): RunPlan => ({
  skipped,
  edits: new Map(),
  newRows: [],
  rowDefaults: {},
  notifications: [],
  effects: 0,
  timezone: 'UTC',
});

/** Works out what a run does, and changes nothing. No transaction stays open meanwhile, so nobody waits for it. */
export async function planRun(scene: RunScene, turns: Turns): Promise<RunPlan> {
  const { database, caller, run, automation } = scene;
  if (!automation.execution_enabled) return emptyPlan('The automation was paused.');
  const settings = await database.asUser(caller, (sql) => readSettings(sql, scene));
  if (!settings) return emptyPlan('The database is in the trash.');

  const [row] = run.is_scheduled ? [] : await matchingRows(scene, settings, turns, run.block_id ?? '');
  if (!row && !run.is_scheduled) return emptyPlan('The page does not meet the conditions, or no longer exists.');
  const editsMany = automation.actions.some(({ type }) => type === 'edit_pages' || (!row && type === 'edit_property'));
  const rows = editsMany ? await matchingRows(scene, settings, turns) : [];

  const { callbacks, plan } = collectEffects(scene, settings, turns, row ? [row, ...rows] : rows);
  for (const action of automation.actions) {
    // A scheduled run has no row of its own: its property edits apply to each matching row.
    for (const subject of !row && action.type === 'edit_property' ? rows : [row ?? settings.page]) {
      const single = { id: automation.id, actions: [action] };
      const { schema: properties, time } = settings;
      await runAutomationActions({ ...callbacks, automation: single, row: subject, rows, properties, time });
      await turns.pause();
    }
  }
  return plan;
}

/** Null when the database is in the trash, be it with a page above it. */
async function readSettings(sql: Sql, { automation, now }: RunScene): Promise<Settings | null> {
  const [database] = await sql.query<DatabaseRow>(
    `select id, properties from talvo_mindra.blocks where id = $1 and not archived
       and not exists (select from talvo_mindra.places_in_trash(array[$1]) where trashed_with is not null)`,
    [automation.database_id],
  );
  if (!database) return null;
  const schema = await readSchema(sql, automation.database_id);
  const filter = automationFilter(automation, schema, await scopeFilter(sql, automation));
  const page = { id: database.id, properties: { [titleIdOf(schema)]: extractTitle(database) } };
  const known = await timezoneOf(sql, automation);
  const timezone = known ?? 'UTC';
  const time = { now, zone: zoneNamed(timezone), isZoneAssumed: known === null };
  return { page, schema, filter, timezone, time };
}

const titleIdOf = (schema: readonly SchemaProperty[]) =>
  schema.find(({ property_type }) => property_type === 'title')?.property_id ?? 'title';

/** The zone in which "today" is meant: the schedule's, else that of the owner's latest device, if there was one. */
const timezoneOf = async (sql: Sql, automation: DatabaseAutomation): Promise<string | null> =>
  nonEmptyText(recurringTriggers(automation)[0]?.timezone) ?? latestTimezone(sql);

async function scopeFilter(sql: Sql, { scope, database_id }: DatabaseAutomation): Promise<unknown> {
  if (scope.type !== 'view') return null;
  const [view] = await sql.query<{ query: unknown }>(
    'select query from talvo_mindra.database_views where id = $1 and database_id = $2',
    [scope.view_id, database_id],
  );
  if (!view) throw new AutomationError('The view that this automation is limited to no longer exists');
  return asRecord(view.query).filter;
}

/** The rows within the automation's scope that meet its conditions; of one row only when its id is given. */
async function matchingRows(
  { database, caller, automation }: RunScene,
  { schema, time, filter }: Settings,
  turns: Turns,
  rowId?: string,
): Promise<DatabaseRow[]> {
  const source = { database, caller, databaseId: automation.database_id };
  // The row that triggered the run fills the tokens, which may name any property.
  const filtered = filteredPropertyIds(filter);
  const wanted = rowId ? schema : schema.filter(({ property_id }) => filtered.includes(property_id));
  const context = computeContext(database, caller, turns, time);
  const matching = new Map<string, DatabaseRow>();
  const addMatching = async (rows: DatabaseRow[]) => {
    const computed = await withComputedValues(rows, wanted, schema, context);
    const found = await turns.filter(computed, () => compileFilter(filter, schema, time) ?? (() => true));
    for (const row of turns.hold(found)) matching.set(row.id, row);
  };
  if (rowId === undefined) await readAllRows(source, addMatching);
  else await addMatching([...(await readRows(source, [rowId])).values()]);
  return [...matching.values()];
}

function collectEffects(
  scene: RunScene,
  { schema, time, timezone }: Settings,
  turns: Turns,
  rows: readonly DatabaseRow[],
) {
  const rowsById = new Map(rows.map((row) => [row.id, row]));
  const { database, caller, automation } = scene;
  const plan = { ...emptyPlan(), timezone };
  const titleId = titleIdOf(schema);
  const findPeople = peopleFinder(database, caller);
  const readList: Parameters<typeof toConfiguredValue>[3] = (property, typed) =>
    readTypedList(property, typed, findPeople);
  const toStored = async (propertyId: string, value: PropertyValue, row?: DatabaseRow) =>
    turns.hold(await toConfiguredValue(requireProperty(schema, propertyId), value, time, readList, row));

  const callbacks: AutomationCallbacks = {
    async onUpdateCell(rowId, propertyId, value) {
      const row = rowsById.get(rowId);
      const edited = row && { ...row, properties: { ...row.properties, ...plan.edits.get(rowId) } };
      const stored = await toStored(propertyId, value, edited);
      plan.edits.set(rowId, { ...plan.edits.get(rowId), [propertyId]: stored });
      plan.effects += 1;
      return turns.pause();
    },
    async onCreateRow({ initialProps }) {
      const values: [string, PropertyValue][] = [];
      for (const [key, value] of Object.entries(initialProps)) {
        const propertyId = key === 'title' ? titleId : key;
        values.push([propertyId, await toStored(propertyId, value)]);
      }
      plan.newRows.push(Object.fromEntries(values));
      plan.rowDefaults = getFirstStatuses(schema);
      plan.effects += 1;
    },
    onSendNotification(message, row) {
      plan.notifications.push({ message: turns.hold(message), targetId: row?.id ?? automation.database_id });
      plan.effects += 1;
    },
  };
  return { callbacks, plan };
}
