import { dequal } from 'dequal';
import { normalizeFilterTree, withoutPropertyRules } from '../../../src/database/engine/query/filter';
import { normalizeSelectOptions } from '../../../src/database/engine/values/options';
import { normalizeOptionName } from '../../../src/database/engine/values/presentation';
import { asRecord } from '../../../src/shared/json';
import { isRecord } from '../../../src/shared/objects';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';

/*
 * The filters and color rules of views name properties by their ids and options by their names. They are rewritten along
 * when either changes, or they would hide or color other rows than they say.
 */

interface PropertyKey {
  databaseId: string;
  propertyId: string;
}

interface ViewSettings {
  query: JsonRecord;
  format: JsonRecord;
}

async function rewriteViews(
  sql: Sql,
  { databaseId, propertyId }: PropertyKey,
  rewrite: (settings: ViewSettings) => ViewSettings,
): Promise<void> {
  const views = await sql.query<ViewSettings & { id: string }>(
    `select id, query, format from talvo_mindra.database_views
     where database_id = $1 and strpos(query::text || format::text, $2) > 0 order by id for update`,
    [databaseId, JSON.stringify(propertyId)],
  );
  for (const { id, query, format } of views) {
    const next = rewrite({ query, format });
    if (dequal(next, { query, format })) continue;
    await sql.query(
      `update talvo_mindra.database_views set query = $2::jsonb, format = $3::jsonb, updated_at = now() where id = $1`,
      [id, storedJson(next.query), storedJson(next.format)],
    );
  }
}

/** Removes the rules on a property that is gone. */
export function removeRules(sql: Sql, property: PropertyKey): Promise<void> {
  const strip = (filter: unknown) => {
    const left = withoutPropertyRules(filter, property.propertyId);
    return dequal(left, normalizeFilterTree(filter)) ? filter : left;
  };
  // A color rule without a condition would color every row.
  const stripColorRule = (rule: unknown) => {
    const stored = asRecord(rule);
    // Older rules name their condition otherwise.
    const key = stored.filter ? 'filter' : 'query';
    const left = strip(stored[key]);
    if (left === stored[key]) return [rule];
    return normalizeFilterTree(left).filters.length > 0 ? [{ ...stored, [key]: left }] : [];
  };
  return rewriteViews(sql, property, ({ query, format }) => {
    const { conditional_color_rules: colorRules, dashboard_global_filters: dashboardFilter } = format;
    return {
      query: { ...query, filter: strip(query.filter) },
      format: {
        ...format,
        ...(Array.isArray(colorRules) && { conditional_color_rules: colorRules.flatMap(stripColorRule) }),
        ...(dashboardFilter !== undefined && { dashboard_global_filters: strip(dashboardFilter) }),
      },
    };
  });
}

async function readOptions(sql: Sql, { databaseId, propertyId }: PropertyKey) {
  const [stored] = await sql.query<{ options: unknown }>(
    `select property_config -> 'options' as options from talvo_mindra.database_schemas
     where database_id = $1 and property_id = $2 for update`,
    [databaseId, propertyId],
  );
  return normalizeSelectOptions(stored?.options);
}

/** Replaces the values of all rules on a property, wherever they stand in a view's settings. */
function replaceValues(node: unknown, propertyId: string, replace: (value: unknown) => unknown): unknown {
  if (Array.isArray(node)) return node.map((entry) => replaceValues(entry, propertyId, replace));
  if (!isRecord(node)) return node;
  if (node.property === propertyId && 'value' in node) {
    const { value } = node;
    return { ...node, value: Array.isArray(value) ? value.map(replace) : replace(value) };
  }
  return Object.fromEntries(
    Object.entries(node).map(([key, entry]) => [key, replaceValues(entry, propertyId, replace)]),
  );
}

/** The same in the lists of groups that a view hides or has closed, which it knows by their labels. */
function replaceGroups({ query, format }: ViewSettings, propertyId: string, replace: (name: string) => string) {
  // A group of several tags is labeled with all of them.
  const replaceLabel = (label: string) => label.split(', ').map(replace).join(', ');
  const replaceIn = (key: string, rename: (label: string) => string) => {
    const labels = format[key];
    return (
      Array.isArray(labels) && { [key]: labels.map((label) => (typeof label === 'string' ? rename(label) : label)) }
    );
  };
  const level = (Array.isArray(query.groups) ? query.groups : []).findIndex(
    (group) => asRecord(group).property_id === propertyId,
  );
  const replaceOnPath = (path: string) =>
    path
      .split('|')
      .map((label, index) => (index === level ? replaceLabel(label) : label))
      .join('|');
  return {
    ...format,
    ...((format.x_axis_property || format.group_by_property) === propertyId &&
      replaceIn('hidden_chart_groups', replaceLabel)),
    ...(format.timeline_group_by_property === propertyId && replaceIn('collapsed_timeline_groups', replaceLabel)),
    ...replaceIn('collapsed_group_keys', replaceOnPath),
  };
}

/** Runs a change of a property. When it renames some of its options, the rules and groups that name them follow. */
export async function withRulesFollowing<Result>(
  sql: Sql,
  property: PropertyKey,
  change: () => Promise<Result>,
): Promise<Result> {
  const before = await readOptions(sql, property);
  const result = await change();
  if (before.length === 0) return result;
  const names = new Map((await readOptions(sql, property)).map(({ id, name }) => [id, name]));
  const renamed = new Map(
    before.flatMap(({ id, name }) => {
      const newName = names.get(id);
      return newName && newName !== name ? [[normalizeOptionName(name), newName] as const] : [];
    }),
  );
  if (renamed.size === 0) return result;
  const replaceName = (name: string) => renamed.get(normalizeOptionName(name)) ?? name;
  const replace = (value: unknown) => (typeof value === 'string' ? replaceName(value) : value);
  await rewriteViews(sql, property, (settings) => ({
    query: asRecord(replaceValues(settings.query, property.propertyId, replace)),
    format: asRecord(
      replaceValues(replaceGroups(settings, property.propertyId, replaceName), property.propertyId, replace),
    ),
  }));
  return result;
}
