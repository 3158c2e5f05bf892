/*
 * Lists the databases that can receive a task and makes the default Tasks database when there is
 * none. The default is known by a flag in its metadata, not by its title, so it can be renamed.
 * ensureTasksDatabase first searches the list through defaultOf; if that finds nothing, it creates
 * the block, then its columns, then a view that shows them.
 */
import { DEFAULT_STATUS_OPTIONS } from '../../../src/database/engine/values/presentation';
import { normalizeSchemaProperties } from '../../../src/database/engine/values/schema';
import type { SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { QuickTaskDatabaseOption } from '../../../src/shared/quickTask';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import { extractTitle, extractTitleFromProperties } from '../../../src/shared/titles';
import { lock, type Sql } from '../../database/database';
import { createView } from '../databases/databaseViews';
import { outsideTrash } from '../pages/blockRecords';
import { createBlock } from '../pages/blocks';

export const TASKS_TITLE = 'Tasks';

/**
 * The names have to fit the patterns by which buildTaskRow picks an option for a priority; the row
 * stores the id.
 */
const PRIORITY_OPTIONS = [
  { id: 'priority_high', name: 'High', color: 'red' },
  { id: 'priority_medium', name: 'Medium', color: 'yellow' },
  { id: 'priority_low', name: 'Low', color: 'gray' },
];

/**
 * buildTaskRow finds these columns by type and name, so a renamed Priority or Notes column would
 * no longer get its value. The order here becomes the stored position of each column.
 */
export const TASKS_SCHEMA: readonly SchemaProperty[] = normalizeSchemaProperties([
  { property_id: 'title', property_name: 'Task', property_type: 'title', property_config: {} },
  {
    property_id: 'status',
    property_name: 'Status',
    property_type: 'status',
    property_config: { options: DEFAULT_STATUS_OPTIONS },
  },
  { property_id: 'due', property_name: 'Due', property_type: 'date', property_config: { include_time: true } },
  {
    property_id: 'priority',
    property_name: 'Priority',
    property_type: 'select',
    property_config: { options: PRIORITY_OPTIONS },
  },
  { property_id: 'notes', property_name: 'Notes', property_type: 'text', property_config: {} },
]);

/** The databases that can take a task, oldest first, so that the first Tasks database is the default and a copy is not. */
export async function listTaskDatabases(sql: Sql): Promise<QuickTaskDatabaseOption[]> {
  // The version history is cut out in the query, so it is not loaded with the properties. A
  // database without any schema row is left out, and the id settles the order of equal creation
  // times.
  const databases = await sql.query<Pick<BlockRecord, 'id' | 'properties'>>(
    `select id, properties #- '{metadata,version_history}' as properties
     from (${outsideTrash('id, properties, created_at', "type = 'database'")}) listed
     where coalesce(properties #>> '{metadata,is_template}', '') <> 'true'
       and exists (select from talvo_mindra.database_schemas where database_id = listed.id)
     order by created_at, id`,
  );
  return databases.map(({ id, properties }) => {
    const title = extractTitleFromProperties(properties);
    // A database can have a title of its own beside that of its page; when it is empty, the page
    // title stands in and no mismatch is reported.
    const ownTitle = extractTitle({ title: asRecord(properties.database).title }) || title;
    return {
      id,
      title,
      page_title: title,
      database_title: ownTitle,
      title_mismatch: ownTitle.toLowerCase() !== title.toLowerCase(),
      is_tasks_template: asRecord(properties.metadata).is_tasks_template === true,
    };
  });
}

/**
 * Takes the first one flagged, so it relies on the oldest-first order of the list. Undefined when
 * none is flagged.
 */
export const defaultOf = (databases: QuickTaskDatabaseOption[]) =>
  databases.find((database) => database.is_tasks_template);

/** The user's default Tasks database, made once. */
export async function ensureTasksDatabase(sql: Sql, userId: string): Promise<{ id: string; title: string }> {
  // The lock must come before the search; otherwise two requests at once could both find nothing
  // and each make a database. The key holds the user's id, so different users do not wait for each
  // other.
  await lock(sql, `tasks-database:${userId}`);
  const found = defaultOf(await listTaskDatabases(sql));
  if (found) return found;
  // The metadata flag is what defaultOf looks for on the next call; without it each call would
  // make another database.
  const properties = { title: TASKS_TITLE, icon: '✅', _needsSetup: false, metadata: { is_tasks_template: true } };
  const { id } = await createBlock(sql, { type: 'database', properties });
  // These rows are also what makes the new database appear in listTaskDatabases, which skips one
  // without a schema.
  for (const [position, property] of TASKS_SCHEMA.entries()) {
    await sql.query(
      `insert into talvo_mindra.database_schemas
         (database_id, property_id, property_name, property_type, property_config, property_position)
       values ($1, $2, $3, $4, $5::jsonb, $6)`,
      [
        id,
        property.property_id,
        property.property_name,
        property.property_type,
        storedJson(property.property_config),
        position,
      ],
    );
  }
  // A column of the usual width cuts a date off before its year and time.
  await createView(sql, id, {
    is_default: true,
    config: { icon: '📋', view_order: 10 },
    visible_properties: TASKS_SCHEMA.map(({ property_id }) => property_id),
    format: { column_widths: { due: 260 } },
  });
  return { id, title: TASKS_TITLE };
}
