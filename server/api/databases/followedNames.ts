import { expressionOf } from '../../../src/database/engine/formula/evaluate';
import { followRenames, hasRenames } from '../../../src/database/engine/formula/rename';
import { followTokenNames } from '../../../src/database/engine/rows/automations';
import type { SchemaProperty } from '../../../src/shared/databaseTypes';
import type { Sql } from '../../database/database';
import { runAtOnce } from '../../workers/turns';

const readNames = (sql: Sql, databaseId: string) =>
  sql.query<SchemaProperty>(
    `select property_id, property_name, property_type, property_config from talvo_mindra.database_schemas
     where database_id = $1 order by property_position, created_at, property_id`,
    [databaseId],
  );

/** Formulas and automations call properties and options by their names. When `change` renames some, they are rewritten along. */
export async function withNamesFollowing<Result>(
  sql: Sql,
  databaseId: string,
  change: () => Promise<Result>,
): Promise<Result> {
  const before = await readNames(sql, databaseId);
  const result = await change();
  const after = await readNames(sql, databaseId);
  if (!hasRenames(before, after)) return result;
  await rewriteFormulas(sql, databaseId, before, after);
  await rewriteTokens(sql, databaseId, before, after);
  return result;
}

async function rewriteFormulas(sql: Sql, databaseId: string, before: SchemaProperty[], after: SchemaProperty[]) {
  const formulas = before.filter(({ property_type }) => property_type === 'formula');
  const rewritten = runAtOnce(() => {
    const rewrite = followRenames(before, after);
    return formulas.map((formula) => ({
      formula,
      stored: expressionOf(formula),
      text: rewrite(expressionOf(formula)),
    }));
  });
  for (const { formula, stored, text } of rewritten) {
    if (text === stored) continue;
    // A formula that was edited meanwhile stays as its author wrote it.
    await sql.query(
      `update talvo_mindra.database_schemas
       set property_config = property_config || jsonb_build_object('expression', $4::text), updated_at = now()
       where database_id = $1 and property_id = $2 and property_config ->> 'expression' = $3`,
      [databaseId, formula.property_id, stored, text],
    );
  }
}

/** The messages and values of automations hold tokens such as "{{property.Stage}}". */
async function rewriteTokens(sql: Sql, databaseId: string, before: SchemaProperty[], after: SchemaProperty[]) {
  const automations = await sql.query<{ id: string; actions: unknown }>(
    `select id, actions from talvo_mindra.database_automations
     where database_id = $1 and strpos(actions::text, '{{property.') > 0 for update`,
    [databaseId],
  );
  const rewrite = followTokenNames(before, after);
  for (const { id, actions } of automations) {
    const stored = JSON.stringify(actions);
    const text = JSON.stringify(
      JSON.parse(stored, (_, value: unknown) => (typeof value === 'string' ? rewrite(value) : value)),
    );
    if (text === stored) continue;
    await sql.query('update talvo_mindra.database_automations set actions = $2::jsonb where id = $1', [id, text]);
  }
}
