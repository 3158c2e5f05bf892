/*
 * Serves the automations of a database: listing, creating, reading, changing and deleting them,
 * and listing their runs. What a client sends goes through `readAutomation`, which fills in
 * defaults and puts the values in the order that the SQL expects. Creating and changing both end
 * in `activate`, which decides in the same unit of work whether the automation runs and when it is
 * next due. A missing row becomes a 404 in `existing`, and `toAutomation` shapes the automations
 * that are returned.
 */
import { isDeepStrictEqual } from 'node:util';
import { Hono } from 'hono';
import { type DatabaseAutomation, normalizeAutomation } from '../../../src/shared/automationRecords';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { bodyLimit, MEGABYTE } from '../../http/body';
import { nextRunAt, recurringTriggers } from '../../jobs/automations/schedule';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { requireDatabase } from './databaseSchemas';

interface StoredAutomation extends JsonRecord {
  /**
   * Holds the sent fields that have no column of their own, so that they survive being saved and
   * read.
   */
  further: JsonRecord;
}

const COLUMNS = `id, database_id, name, description, status, trigger_match, scope, triggers, conditions, actions, variables,
  metadata, further, execution_enabled, next_run_at, created_at, updated_at`;
/**
 * Derived from the column list, so a new column there is no longer stored in `further` as well.
 * `request_id` is added because it becomes the id of a new automation and is not a field of it.
 */
const KNOWN = new Set([...COLUMNS.split(/,\s*/), 'request_id']);

/** Unknown fields from a newer client are returned as they were sent. */
function toAutomation({ further, ...automation }: StoredAutomation): JsonRecord {
  // The columns are spread last, so a stored extra field can never hide the value of a column with
  // the same name.
  return { ...further, ...automation };
}

export function automations(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;

  // Ten times what the database takes for an active automation; it has to store one to count its parts.
  api.use('/database-automations/*', bodyLimit(MEGABYTE));

  api.get('/database-automations/automation/:id', async (c) => {
    const found = await database.asUser(c.get('caller'), (sql) => findAutomation(sql, c.req.param('id')));
    return c.json({ automation: toAutomation(found) });
  });

  api.get('/database-automations/automation/:id/runs', async (c) => {
    // An unknown id gives an empty list and not a 404, because the automation itself is not looked
    // up here.
    const runs = await database.asUser(c.get('caller'), (sql) =>
      sql.query(
        `select id, status, created_at, finished_at, error, result from talvo_mindra.automation_runs
         where automation_id = $1 order by sequence desc limit 50`,
        [c.req.param('id')],
      ),
    );
    return c.json({ runs });
  });

  api.put('/database-automations/automation/:id', async (c) => {
    const body = await readBody(c);
    const save = async (sql: Sql) => {
      // The lock lasts until the update is done. Without it, two saves at once could both merge
      // into the same old state, and the later one would undo fields that the earlier one had set.
      const [stored] = await sql.query<StoredAutomation & DatabaseAutomation>(
        `select ${COLUMNS} from talvo_mindra.database_automations where id = $1 for update`,
        [c.req.param('id')],
      );
      const before = existing(stored);
      // The sent fields are laid over the stored ones, so a field that was left out keeps its
      // value. The merge is shallow: a sent `scope` or `metadata` replaces the stored object as a
      // whole. A sent `id` or `database_id` changes nothing, as neither is among the values
      // written.
      const [after] = await sql.query<DatabaseAutomation>(
        `update talvo_mindra.database_automations set name = $2, description = $3, status = $4, trigger_match = $5,
           scope = $6::jsonb, triggers = $7::jsonb, conditions = $8::jsonb, actions = $9::jsonb, variables = $10::jsonb,
           metadata = $11::jsonb, further = $12::jsonb, updated_at = now()
         where id = $1 returning ${COLUMNS}`,
        [c.req.param('id'), ...readAutomation({ ...toAutomation(before), ...body })],
      );
      return activate(sql, existing(after), before, context.now());
    };
    // Only reads, so a repeat answers with the stored automation and does not touch its schedule
    // or `updated_at`.
    const onRepeat = (sql: Sql) => findAutomation(sql, c.req.param('id'));
    const saved = await database.asUser(c.get('caller'), save, { onRepeat });
    return c.json({ automation: toAutomation(existing(saved)) });
  });

  api.delete('/database-automations/automation/:id', async (c) => {
    const remove = async (sql: Sql) => {
      const [deleted] = await sql.query('delete from talvo_mindra.database_automations where id = $1 returning id', [
        c.req.param('id'),
      ]);
      // Throws inside the unit of work if no row was deleted, which makes the reply a 404.
      existing(deleted);
    };
    await database.asUser(c.get('caller'), remove, { onRepeat: async () => {} });
    return c.json({ success: true });
  });

  api.get('/database-automations/:databaseId', async (c) => {
    const databaseId = c.req.param('databaseId');
    const found = await database.asUser(c.get('caller'), async (sql) => {
      await requireDatabase(sql, databaseId);
      return sql.query<StoredAutomation>(
        `select ${COLUMNS} from talvo_mindra.database_automations where database_id = $1 order by created_at, id`,
        [databaseId],
      );
    });
    return c.json({ automations: found.map(toAutomation) });
  });

  api.post('/database-automations/:databaseId', async (c) => {
    const databaseId = c.req.param('databaseId');
    const body = await readBody(c);
    const saved = await database.asUser(c.get('caller'), async (sql) => {
      await requireDatabase(sql, databaseId);
      // The client's `request_id` serves as the primary key. When the same request arrives twice,
      // the second insert conflicts, returns no row, and the automation from the first is read
      // instead. Without a `request_id` the database makes up an id, and a repeat would create a
      // second automation.
      const id = nonEmptyText(body.request_id);
      const [created] = await sql.query<DatabaseAutomation>(
        `insert into talvo_mindra.database_automations (id, database_id, name, description, status, trigger_match, scope,
           triggers, conditions, actions, variables, metadata, further)
         values (coalesce($1, gen_random_uuid()::text), $2, $3, $4, $5, $6, $7::jsonb, $8::jsonb, $9::jsonb, $10::jsonb,
           $11::jsonb, $12::jsonb, $13::jsonb)
         on conflict (id) do nothing returning ${COLUMNS}`,
        [id, databaseId, ...readAutomation(body)],
      );
      // There is no earlier state to compare with, so a new automation gets a fresh schedule.
      if (created) return activate(sql, created, undefined, context.now());
      // The request was sent again because its reply got lost.
      return findAutomation(sql, id);
    });
    return c.json({ automation: toAutomation(existing(saved)) }, 201);
  });

  return api;
}

/** Starts or stops a saved automation. Saving a running one again leaves its schedule alone, unless that changed. */
async function activate(sql: Sql, saved: DatabaseAutomation, before: DatabaseAutomation | undefined, now: Date) {
  // An automation can be saved as active while it still lacks triggers or actions. Its status then
  // stays "active", but it is not enabled and gets no next run.
  const isEnabled = saved.status === 'active' && saved.triggers.length > 0 && saved.actions.length > 0;
  // Renaming a running automation keeps its `next_run_at`, while changing a recurring trigger has
  // it worked out again from now. One that was paused before starts afresh, too.
  const keepsSchedule =
    isEnabled &&
    before?.execution_enabled === true &&
    isDeepStrictEqual(recurringTriggers(normalizeAutomation(before)), recurringTriggers(saved));
  // First, because the database refuses one with too many triggers here, before their times are worked out.
  await sql.query('update talvo_mindra.database_automations set execution_enabled = $2 where id = $1', [
    saved.id,
    isEnabled,
  ]);
  // With `keepsSchedule` both times stay as they are. Otherwise `activated_at` becomes now, and
  // `next_run_at` becomes null if the automation is not enabled or has no coming run.
  const [automation] = await sql.query<StoredAutomation>(
    `update talvo_mindra.database_automations
     set activated_at = case when $2 then activated_at else $3 end, next_run_at = case when $2 then next_run_at else $4 end
     where id = $1 returning ${COLUMNS}`,
    [saved.id, keepsSchedule, now.toISOString(), (isEnabled && nextRunAt(saved, now, now)?.toISOString()) || null],
  );
  return automation;
}

/**
 * A null id matches no row in SQL, so it ends in the same 404 as an unknown one.
 */
async function findAutomation(sql: Sql, id: string | null): Promise<StoredAutomation> {
  const [found] = await sql.query<StoredAutomation>(
    `select ${COLUMNS} from talvo_mindra.database_automations where id = $1`,
    [id],
  );
  return existing(found);
}

function existing<Row>(row: Row | undefined): Row {
  if (!row) throw new ApiFailure(404, 'This automation does not exist.', 'not_found');
  return row;
}

/**
 * Eleven values from name to `further`, in the order of the placeholders: $2 to $12 in the update
 * and $3 to $13 in the insert. A change to the order here has to be made in both statements.
 */
function readAutomation(body: JsonRecord): unknown[] {
  const list = (value: unknown) => storedJson(Array.isArray(value) ? value : []);
  return [
    nonEmptyText(body.name) ?? 'Untitled automation',
    nonEmptyText(body.description) ?? '',
    body.status === 'active' ? 'active' : 'paused',
    body.trigger_match === 'all' ? 'all' : 'any',
    storedJson({ type: 'database', view_id: null, ...asRecord(body.scope) }),
    list(body.triggers),
    storedJson({ type: 'group', operator: 'and', rules: [], ...asRecord(body.conditions) }),
    list(body.actions),
    list(body.variables),
    storedJson({ version: 1, ...asRecord(body.metadata) }),
    storedJson(Object.fromEntries(Object.entries(body).filter(([key]) => !KNOWN.has(key)))),
  ];
}
