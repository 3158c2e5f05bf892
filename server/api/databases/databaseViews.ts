/*
 * Serves the routes that list, create, change and delete the views of a database. The settings lie
 * in three jsonb columns with different rules: `config` is merged key by key, while `format` and
 * `query` are replaced whole unless the client names its changed keys. An update passes
 * `keepOthersSettings` before `updateView` writes it, so that what another window stored meanwhile
 * can be kept. Creating and updating both call `keepOneDefault` when the view is made the default.
 */
import { Hono } from 'hono';
import { LAYOUTS } from '../../../src/database/engine/layouts/layouts';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import { lock, type Sql } from '../../database/database';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { keepOthersEntries } from '../pages/pageChanges';
import { requireDatabase } from './databaseSchemas';

interface StoredView {
  id: string;
  database_id: string;
  is_default: boolean;
  config: unknown;
  format: unknown;
  query: unknown;
}

const VIEW_COLUMNS = 'id, database_id, name, view_type, config, format, query, is_default, created_at, updated_at';

export function databaseViews(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;

  api.put('/database-views/view/:viewId', async (c) => {
    const viewId = c.req.param('viewId');
    const patch = await readBody(c);
    const onRepeat = (sql: Sql) => findView(sql, viewId);
    const view = await database.asUser(c.get('caller'), (sql) => updateView(sql, viewId, patch), { onRepeat });
    return c.json({ view });
  });

  api.delete('/database-views/view/:viewId', async (c) => {
    const remove = async (sql: Sql) => {
      const deleted = await sql.query(
        'delete from talvo_mindra.database_views where id = $1 returning id',
        [c.req.param('viewId')],
        { isAskedFor: true },
      );
      if (deleted.length === 0) throw viewNotFound();
    };
    await database.asUser(c.get('caller'), remove, { onRepeat: async () => {} });
    return c.json({ success: true });
  });

  api.get('/database-views/:databaseId', async (c) => {
    const databaseId = c.req.param('databaseId');
    const views = await database.asUser(c.get('caller'), async (sql) => {
      await requireDatabase(sql, databaseId);
      return listViews(sql, databaseId);
    });
    return c.json({ views });
  });

  api.post('/database-views/:databaseId', async (c) => {
    const databaseId = c.req.param('databaseId');
    const body = await readBody(c);
    const onRepeat = (sql: Sql) => findView(sql, String(body.id));
    const create = (sql: Sql) => createView(sql, databaseId, body);
    // A repeat can be looked up only by an id that the client chose, so without one `onRepeat` is
    // left out.
    const options = nonEmptyText(body.id) ? { onRepeat } : {};
    return c.json({ view: await database.asUser(c.get('caller'), create, options) }, 201);
  });

  return api;
}

const viewNotFound = () => new ApiFailure(404, 'This view does not exist.', 'not_found');

async function findView(sql: Sql, id: string): Promise<StoredView> {
  const [view] = await sql.query<StoredView>(`select ${VIEW_COLUMNS} from talvo_mindra.database_views where id = $1`, [
    id,
  ]);
  if (!view) throw viewNotFound();
  return view;
}

/**
 * The `case` gives null for a view without a numeric `view_order`, and Postgres sorts nulls last,
 * so such views follow the ordered ones by age.
 */
export const listViews = (sql: Sql, databaseId: string): Promise<StoredView[]> =>
  sql.query(
    `select ${VIEW_COLUMNS} from talvo_mindra.database_views where database_id = $1
     order by case when jsonb_typeof(config -> 'view_order') = 'number' then (config ->> 'view_order')::float8 end,
       created_at, id`,
    [databaseId],
  );

/** A view of an unknown type would show no rows. */
function readViewType({ view_type }: JsonRecord): string | null {
  const type = nonEmptyText(view_type);
  // Null means that no type was sent: creating then falls back to a table, and updating keeps the
  // stored type.
  if (type === null || LAYOUTS[type]) return type;
  const known = Object.keys(LAYOUTS).join(', ');
  throw new ApiFailure(400, `"${type}" is not a known view type. Use one of: ${known}.`, 'unknown_view_type');
}

/** Clients may send the visible properties beside the settings that hold them. */
function readConfig({ config, visible_properties }: JsonRecord): JsonRecord {
  // Left out when undefined, since the key would otherwise cover a list given inside `config`.
  return { ...asRecord(config), ...(visible_properties === undefined ? {} : { visible_properties }) };
}

/** A request is sent again when its reply got lost. */
async function findRepeatedView(sql: Sql, databaseId: string, id: unknown): Promise<StoredView> {
  const [view] = await sql.query<StoredView>(
    `select ${VIEW_COLUMNS} from talvo_mindra.database_views where id = $1 and database_id = $2`,
    [id, databaseId],
  );
  if (!view) throw new ApiFailure(409, 'There is another view with this id.', 'view_id_taken');
  return view;
}

export async function createView(sql: Sql, databaseId: string, body: JsonRecord): Promise<StoredView> {
  const viewType = readViewType(body) ?? 'table';
  await requireDatabase(sql, databaseId);
  if (body.if_none === true) {
    // Two windows may ask at once. The lock makes the second wait, so that its select finds the
    // view that the first one stored.
    await lock(sql, `first view ${databaseId}`);
    const [existing] = await sql.query<StoredView>(
      `select ${VIEW_COLUMNS} from talvo_mindra.database_views where database_id = $1
       order by is_default desc, created_at, id limit 1`,
      [databaseId],
    );
    if (existing) return existing;
  }
  // The keys of a sent `query` cover the three empty lists one by one, so a query with only
  // `sorts` is stored with an empty `filter` and `groups` beside it. A taken id returns no row.
  const [view] = await sql.query<StoredView>(
    `insert into talvo_mindra.database_views (id, database_id, name, view_type, config, format, query, is_default)
     values (coalesce($1, gen_random_uuid()::text), $2, $3, $4, $5::jsonb, $6::jsonb, $7::jsonb, $8)
     on conflict (id) do nothing returning ${VIEW_COLUMNS}`,
    [
      nonEmptyText(body.id),
      databaseId,
      nonEmptyText(body.name) ?? 'Table',
      viewType,
      storedJson(readConfig(body)),
      storedJson(asRecord(body.format)),
      storedJson({ filter: [], sorts: [], groups: [], ...asRecord(body.query) }),
      body.is_default === true,
    ],
  );
  // An id that is taken in the same database counts as a repeat and gets the stored view; one from
  // another database ends in a 409.
  if (!view) return findRepeatedView(sql, databaseId, body.id);
  if (view.is_default) await keepOneDefault(sql, view);
  return view;
}

/** What to store of `format` or `query`, which are sent whole: only the keys that the client changed, when it names them. */
function readSettings(settings: unknown, changedKeys: unknown): string | null {
  // Null means not sent, which the `coalesce` in `updateView` turns into keeping the stored value.
  if (settings === undefined) return null;
  const sent = Object.entries(asRecord(settings));
  // With `changed_keys` of `['wrap_cells']`, a sent record of `row_height` and `wrap_cells`
  // shrinks to `wrap_cells`, and a height that another window stored meanwhile stays.
  return storedJson(
    Object.fromEntries(Array.isArray(changedKeys) ? sent.filter(([key]) => changedKeys.includes(key)) : sent),
  );
}

/** `changed_from` tells of lists and records what they were changed from, such as the widths of all columns. */
async function keepOthersSettings(sql: Sql, viewId: string, patch: JsonRecord): Promise<JsonRecord> {
  const changedFrom = asRecord(patch.changed_from);
  if (Object.keys(changedFrom).length === 0) return patch;
  // Locks the row, as the merge below starts from the values read here and they must not change
  // before the update.
  const [stored] = await sql.query<StoredView>(
    `select ${VIEW_COLUMNS} from talvo_mindra.database_views where id = $1 for no key update`,
    [viewId],
  );
  const keep = (values: JsonRecord, before: unknown) => keepOthersEntries(values, changedFrom, asRecord(before));
  // `format` and `query` get a key only when they were sent. An empty record in their place would
  // count as a value in `updateView` and could replace the stored one.
  return {
    ...patch,
    ...keep({ visible_properties: patch.visible_properties }, stored?.config),
    ...(patch.format !== undefined && { format: keep(asRecord(patch.format), stored?.format) }),
    ...(patch.query !== undefined && { query: keep(asRecord(patch.query), stored?.query) }),
  };
}

/** `config` is merged, because a change may bring one key of it. */
async function updateView(sql: Sql, viewId: string, given: JsonRecord): Promise<StoredView> {
  const patch = await keepOthersSettings(sql, viewId, given);
  // `$8` tells whether the client named its keys: then its part is merged with `||`, else it
  // replaces the whole. A null part stays null in both branches, and `coalesce` keeps the old
  // value. `updated_at` grows by at least a millisecond, so two updates within the same one still
  // get different times.
  const [view] = await sql.query<StoredView>(
    `update talvo_mindra.database_views set
       name = coalesce($2, name), view_type = coalesce($3, view_type), config = config || $4::jsonb,
       format = coalesce(case when $8 then format || $5::jsonb else $5::jsonb end, format),
       query = coalesce(case when $8 then query || $6::jsonb else $6::jsonb end, query),
       is_default = coalesce($7, is_default),
       updated_at = greatest(now()::timestamptz(3), updated_at + interval '1 millisecond')
     where id = $1 returning ${VIEW_COLUMNS}`,
    [
      viewId,
      nonEmptyText(patch.name),
      readViewType(patch),
      storedJson(readConfig(patch)),
      readSettings(patch.format, patch.changed_keys),
      readSettings(patch.query, patch.changed_keys),
      typeof patch.is_default === 'boolean' ? patch.is_default : null,
      Array.isArray(patch.changed_keys),
    ],
    { isAskedFor: true },
  );
  if (!view) throw viewNotFound();
  if (patch.is_default === true) await keepOneDefault(sql, view);
  return view;
}

/**
 * Views that are not the default are left out, so that their `updated_at` stays.
 */
async function keepOneDefault(sql: Sql, view: StoredView): Promise<void> {
  await sql.query(
    `update talvo_mindra.database_views set is_default = false, updated_at = now()
     where database_id = $1 and id <> $2 and is_default`,
    [view.database_id, view.id],
  );
}
