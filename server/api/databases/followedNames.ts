import { dequal } from 'dequal';
import { expressionOf } from '../../../src/database/engine/formula/evaluate';
import { compileNameFollower, hasRenames, type Schemas } from '../../../src/database/engine/formula/rename';
import { followTokenNames } from '../../../src/database/engine/rows/automations';
import { mapSettings } from '../../../src/database/engine/rows/settings';
import { isChoice } from '../../../src/database/engine/values/propertyTypes';
import { compileNamedOptionLookup } from '../../../src/database/engine/values/values';
import type { SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import { groupBy } from '../../../src/shared/objects';
import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';
import { runAtOnce } from '../../workers/turns';
import { rewriteViews, type ViewSettings } from './viewRules';

/*
 * Formulas, and the settings of views, buttons and automations, call properties and options by their names. They are
 * rewritten along when one is renamed, also in the databases that show its values by rollups. Settings may hold the ids of
 * options instead, which become names when their property gets a type without options.
 */

const COLUMNS = 'database_id, property_id, property_name, property_type, property_config';

const readProperties = (sql: Sql, databaseId: string) =>
  sql.query<SchemaProperty>(
    `select ${COLUMNS} from talvo_mindra.database_schemas
     where database_id = $1 order by property_position, created_at, property_id`,
    [databaseId],
  );

/** The properties of a database, and then of all that a rollup leads to it from, however many lie between. */
export async function readSchemasAround(
  sql: Sql,
  databaseId: string,
): Promise<Map<string | undefined, SchemaProperty[]>> {
  const properties = await sql.query<SchemaProperty>(
    `with recursive readers as (
       select $1::text as id
       union select from_database_id from talvo_mindra.relations join readers on to_database_id = readers.id
     )
     select ${COLUMNS} from talvo_mindra.database_schemas where database_id in (select id from readers)
     order by database_id <> $1, database_id, property_position, created_at, property_id`,
    [databaseId],
  );
  return groupBy(properties, ({ database_id }) => database_id);
}

/** Runs a change of a database's properties, and lets everything follow the names that it changes. */
export async function withNamesFollowing<Result>(
  sql: Sql,
  databaseId: string,
  change: () => Promise<Result>,
): Promise<Result> {
  const before = await readProperties(sql, databaseId);
  const result = await change();
  const after = await readProperties(sql, databaseId);
  if (!hasRenames(before, after)) return result;
  const around = await readSchemasAround(sql, databaseId);
  const schemas = { before: new Map([...around, [databaseId, before]]), after: around };
  const changes = runAtOnce(() => compileChanges(schemas, databaseId));
  for (const { property, key, value } of changes.properties) {
    // What was edited meanwhile stays as its author wrote it.
    await sql.query(
      `update talvo_mindra.database_schemas
       set property_config = jsonb_set(property_config, array[$3], $5::jsonb), updated_at = now()
       where database_id = $1 and property_id = $2 and property_config -> $3 = $4::jsonb`,
      [property.database_id, property.property_id, key, storedJson(property.property_config[key]), storedJson(value)],
    );
  }
  await rewriteViews(sql, [...around.keys()], changes.followInView);
  await rewriteAutomations(sql, [...around.keys()], changes.followInSettings);
  return result;
}

function compileChanges({ before, after }: { before: Schemas; after: Schemas }, databaseId: string) {
  const { followOption, followInFormula } = compileNameFollower(before, after);
  const followTokens = followTokenNames(before.get(databaseId) ?? [], after.get(databaseId) ?? []);

  /** The value that settings have for a property: an option by its name or id, or several between commas. */
  const followValue = (text: string, database: string, propertyId: unknown): string => {
    const findIn = (schemas: Schemas) => schemas.get(database)?.find(({ property_id }) => property_id === propertyId);
    const [property, later] = [findIn(before), findIn(after)];
    if (!property || !later) return text;
    const find = compileNamedOptionLookup(property);
    const follow = (written: string) => {
      const option = find(written);
      // An id outlives all names, but means nothing once the property is no choice.
      if (option?.id === written && isChoice(later.property_type)) return written;
      return followOption(String(option?.name ?? written), property);
    };
    const parts = text.split(', ');
    return follow(text) ?? parts.map((part) => follow(part) ?? part).join(', ');
  };
  const followInSettings = <Settings>(settings: Settings, database: string) =>
    mapSettings(settings, (text, propertyId, key) => {
      const followed = propertyId === undefined ? text : followValue(text, database, propertyId);
      return database === databaseId ? followTokens(followed, key) : followed;
    });

  const properties = [...before.values()].flat().flatMap((property) => {
    const { database_id = '', property_type: type, property_config: config } = property;
    const followed = {
      ...(type === 'formula' && { expression: followInFormula(expressionOf(property), database_id) }),
      ...(type === 'button' && { action: followInSettings(config.action, database_id) }),
      // A property that is no button any more may become one again.
      kept_settings: followInSettings(config.kept_settings, database_id),
    };
    return Object.entries(followed).flatMap(([key, value]) =>
      config[key] === undefined || dequal(value, config[key]) ? [] : [{ property, key, value }],
    );
  });

  const followInView = (settings: ViewSettings, database: string): ViewSettings => {
    const follow = (node: unknown) =>
      asRecord(mapSettings(node, (text, id) => (id === undefined ? text : followValue(text, database, id))));
    const groups = followInGroups(settings, (label, propertyId) => followValue(label, database, propertyId));
    return { query: follow(settings.query), format: { ...follow(settings.format), ...groups } };
  };
  return { properties, followInSettings, followInView };
}

/** The groups that a view hides or has closed, which it knows by their labels. */
function followInGroups({ query, format }: ViewSettings, follow: (label: string, propertyId: unknown) => string) {
  const followIn = (key: string, rename: (label: string) => string) => {
    const labels = format[key];
    return (
      Array.isArray(labels) && { [key]: labels.map((label) => (typeof label === 'string' ? rename(label) : label)) }
    );
  };
  const levels = (Array.isArray(query.groups) ? query.groups : []).map((group) => asRecord(group).property_id);
  const followOnPath = (path: string) =>
    path
      .split('|')
      .map((label, level) => follow(label, levels[level]))
      .join('|');
  return {
    ...followIn('hidden_chart_groups', (label) => follow(label, format.x_axis_property || format.group_by_property)),
    ...followIn('collapsed_timeline_groups', (label) => follow(label, format.timeline_group_by_property)),
    ...followIn('collapsed_group_keys', followOnPath),
  };
}

async function rewriteAutomations(
  sql: Sql,
  databaseIds: readonly unknown[],
  follow: (settings: unknown, databaseId: string) => unknown,
) {
  const automations = await sql.query<{ id: string; database_id: string; actions: unknown; conditions: unknown }>(
    `select id, database_id, actions, conditions from talvo_mindra.database_automations
     where database_id = any($1::text[]) order by id for update`,
    [databaseIds],
  );
  for (const { id, database_id, ...settings } of automations) {
    const followed = asRecord(follow(settings, database_id));
    if (dequal(followed, settings)) continue;
    await sql.query(
      'update talvo_mindra.database_automations set actions = $2::jsonb, conditions = $3::jsonb where id = $1',
      [id, storedJson(followed.actions), storedJson(followed.conditions)],
    );
  }
}
