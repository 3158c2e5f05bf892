/*
 * Edits the stored settings of database views in place. The general step reads and locks the views
 * of some databases, passes each one's settings to a callback and writes back a result that
 * differs. Removing a property's rules is one such callback, applied to the view's filter, its
 * color rules and its dashboard filter.
 */
import { dequal } from 'dequal';
import { normalizeFilterTree, withoutPropertyRules } from '../../../src/database/engine/query/filter';
import { asRecord } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';

interface PropertyKey {
  databaseId: string;
  propertyId: string;
}

export interface ViewSettings {
  query: JsonRecord;
  format: JsonRecord;
}

/** Changes the filters, color rules and groups of all views of databases. */
export async function rewriteViews(
  sql: Sql,
  databaseIds: readonly unknown[],
  rewrite: (settings: ViewSettings, databaseId: string) => ViewSettings,
): Promise<void> {
  // The locks last until the caller's transaction ends, so no other update gets between this read
  // and the writes below. Locking in id order keeps two runs from waiting for each other.
  const views = await sql.query<ViewSettings & { id: string; database_id: string }>(
    `select id, database_id, query, format from talvo_mindra.database_views
     where database_id = any($1::text[]) order by id for update`,
    [databaseIds],
  );
  for (const { id, database_id, query, format } of views) {
    const next = rewrite({ query, format }, database_id);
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
    // Compared in normalized form, so that a mere difference in notation does not count as a
    // removal. Without one, the very same value comes back, which the color rules check by
    // identity.
    return dequal(left, normalizeFilterTree(filter)) ? filter : left;
  };
  // A color rule without a condition would color every row.
  const stripColorRule = (rule: unknown) => {
    const stored = asRecord(rule);
    // Older rules name their condition otherwise.
    const key = stored.filter ? 'filter' : 'query';
    const left = strip(stored[key]);
    // Nothing was removed, so even a rule that never had a condition stays.
    if (left === stored[key]) return [rule];
    return normalizeFilterTree(left).filters.length > 0 ? [{ ...stored, [key]: left }] : [];
  };
  return rewriteViews(sql, [property.databaseId], ({ query, format }) => {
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
