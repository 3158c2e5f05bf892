/*
 * Rewrites the formulas of one database when a change renames properties or options that they
 * mention. The properties are read before and after the change runs, the two lists are compared,
 * and new expressions are written back one by one through the same `sql`. The result of the change
 * is passed on as it came.
 */
import { expressionOf } from '../../../src/database/engine/formula/evaluate';
import { followRenames, hasRenames } from '../../../src/database/engine/formula/rename';
import type { SchemaProperty } from '../../../src/shared/databaseTypes';
import type { Sql } from '../../database/database';
import { runAtOnce } from '../../workers/timeSlices';

const readNames = (sql: Sql, databaseId: string) =>
  sql.query<SchemaProperty>(
    `select property_id, property_name, property_type, property_config from talvo_mindra.database_schemas
     where database_id = $1 order by property_position, created_at, property_id`,
    [databaseId],
  );

/** Formulas name properties and their options: when `change` renames some, the database's formulas are rewritten along. */
export async function withFormulasFollowing<Result>(
  sql: Sql,
  databaseId: string,
  change: () => Promise<Result>,
): Promise<Result> {
  const before = await readNames(sql, databaseId);
  const result = await change();
  // Taken from the list read before the change, so a formula that the change itself adds is not
  // among them. Without formulas, the second read is spared.
  const formulas = before.filter(({ property_type }) => property_type === 'formula');
  if (formulas.length === 0) return result;
  const after = await readNames(sql, databaseId);
  if (!hasRenames(before, after)) return result;
  const rewritten = runAtOnce(() => {
    const rewrite = followRenames(before, after);
    return formulas.map((formula) => ({
      formula,
      stored: expressionOf(formula),
      text: rewrite(expressionOf(formula)),
    }));
  });
  for (const { formula, stored, text } of rewritten) {
    // An expression that comes out the same needs no update, so its row keeps its updated_at.
    if (text === stored) continue;
    // A formula that was edited meanwhile stays as its author wrote it.
    await sql.query(
      `update talvo_mindra.database_schemas
       set property_config = property_config || jsonb_build_object('expression', $4::text), updated_at = now()
       where database_id = $1 and property_id = $2 and property_config ->> 'expression' = $3`,
      [databaseId, formula.property_id, stored, text],
    );
  }
  return result;
}
