/*
 * Keeps rules in a database's views naming the right select options when options get new names.
 * The options are read before and after the given change and paired by id, which yields a map from
 * normalized old names to new ones. Views that mention the property are then walked, and those
 * whose rules differ are stored. The second read must see what the change wrote, so it has to be
 * done once its promise resolves.
 */
import { normalizeSelectOptions } from '../../../src/database/engine/values/options';
import { normalizeOptionName } from '../../../src/database/engine/values/presentation';
import { isRecord } from '../../../src/shared/objects';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';

async function readOptions(sql: Sql, databaseId: string, propertyId: string) {
  const [stored] = await sql.query<{ options: unknown }>(
    `select property_config -> 'options' as options from talvo_mindra.database_schemas
     where database_id = $1 and property_id = $2`,
    [databaseId, propertyId],
  );
  return normalizeSelectOptions(stored?.options);
}

/** Rewrites the values of all rules on a property, wherever they stand in a view's settings. */
function replaceRuleValues(node: unknown, propertyId: string, replace: (value: unknown) => unknown): unknown {
  if (Array.isArray(node)) return node.map((entry) => replaceRuleValues(entry, propertyId, replace));
  if (!isRecord(node)) return node;
  // The search ends at a rule: its value is replaced, one by one if it is a list, and nothing
  // below it is walked.
  if (node.property === propertyId && 'value' in node) {
    const { value } = node;
    return { ...node, value: Array.isArray(value) ? value.map(replace) : replace(value) };
  }
  return Object.fromEntries(
    Object.entries(node).map(([key, entry]) => [key, replaceRuleValues(entry, propertyId, replace)]),
  );
}

/** Filters and color rules name options: when `change` renames some of a property, the views are rewritten along. */
export async function withRulesFollowing<Result>(
  sql: Sql,
  { databaseId, propertyId }: { databaseId: string; propertyId: string },
  change: () => Promise<Result>,
): Promise<Result> {
  const before = await readOptions(sql, databaseId, propertyId);
  const result = await change();
  if (before.length === 0) return result;
  const names = new Map((await readOptions(sql, databaseId, propertyId)).map(({ id, name }) => [id, name]));
  const renamed = new Map(
    before.flatMap(({ id, name }) => {
      // An option that the change deleted has no name here, so rules that name it stay as they
      // are.
      const newName = names.get(id);
      return newName && newName !== name ? [[normalizeOptionName(name), newName] as const] : [];
    }),
  );
  if (renamed.size === 0) return result;
  const views = await sql.query<{ id: string; query: unknown; format: unknown }>(
    `select id, query, format from talvo_mindra.database_views
     where database_id = $1 and strpos(query::text || format::text, $2) > 0`,
    [databaseId, JSON.stringify(propertyId)],
  );
  // Each value is looked up once, so swapped names work: with A to B and B to A, a rule on A ends
  // at B and is not turned back.
  const replace = (value: unknown) =>
    typeof value === 'string' ? (renamed.get(normalizeOptionName(value)) ?? value) : value;
  for (const { id, ...settings } of views) {
    const stored = [settings.query, settings.format].map(storedJson);
    const rewritten = [settings.query, settings.format]
      .map((part) => replaceRuleValues(part, propertyId, replace))
      .map(storedJson);
    // A view can mention the property without naming a renamed option. It is not written, so its
    // `updated_at` stays.
    if (rewritten.every((text, index) => text === stored[index])) continue;
    await sql.query(
      `update talvo_mindra.database_views set query = $2::jsonb, format = $3::jsonb, updated_at = now() where id = $1`,
      [id, ...rewritten],
    );
  }
  return result;
}
