/*
 * Turns a plain English sentence into a row of a tasks database, through one route that previews,
 * one that creates and one that lists the databases to choose from. Fixed rules read the sentence
 * first, then a language model does, and its answer is checked against theirs. The preview sends
 * its reading back with a fresh request id; a client that returns both as `parsed` gets the task
 * it was shown, without a second reading. The sentence is read before the `asUser` call that
 * writes, so that call never waits for the model.
 */
import { randomUUID } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { z } from 'zod';
import { toWallTime, zoneNamed } from '../../../src/database/engine/dates/calendar';
import { buildDatePropertyReminders } from '../../../src/database/engine/dates/dateReminders';
import { normalizeSchemaProperties } from '../../../src/database/engine/values/schema';
import type { Zone } from '../../../src/shared/databaseTypes';
import { errorMessage } from '../../../src/shared/errorText';
import { nonEmptyText } from '../../../src/shared/json';
import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { runBounded } from '../../workers/runBounded';
import { generateStructured } from '../ai/models';
import { listProperties } from '../databases/databaseSchemas';
import { type ApiEnv, ApiFailure } from '../frame';
import { createBlock } from '../pages/blocks';
import { createOnce } from '../pages/createOnce';
import { parseBody } from '../parseBody';
import { remindOfTemplateDates } from '../reminders/dateReminders';
import { saveReminder } from '../reminders/reminders';
import { checkReading } from './checkReading';
import { plainBlock } from './paragraphs';
import { readTaskSentence } from './readTaskSentence';
import { readUserSettings } from './storedSettings';
import { type TaskReading, taskReadingSchema, toDueText } from './taskReading';
import { buildTaskRow, toDateValue } from './taskRow';
import { defaultOf, ensureTasksDatabase, listTaskDatabases, TASKS_SCHEMA, TASKS_TITLE } from './tasksDatabase';

/**
 * When the abort after 20 seconds makes the model call fail, `understand` answers with the reading
 * of the rules, so a slow model delays a task but does not lose it.
 */
const MODEL_TIMEOUT_MS = 20_000;

/**
 * Bad values of several fields are replaced instead of refused: a missing timezone becomes UTC,
 * and an unusable `reference_at`, `request_id` or `parsed` is dropped. A text that is too long
 * still fails the request.
 */
const requestSchema = z.object({
  text: z.string().trim().max(2000, 'keep a task under 2,000 characters.').default(''),
  timezone: z.string().catch('UTC'),
  // Days are counted from it, and after the year 9999 no date can be written.
  reference_at: z.iso
    .datetime({ offset: true })
    .refine((time) => time < '9000')
    .optional()
    .catch(undefined),
  database_id: z.string().nullish(),
  // The same id, sent again after a lost reply, makes no second task. A preview brings its own.
  request_id: z.string().optional().catch(undefined),
  parsed: taskReadingSchema.extend({ request_id: z.string().optional() }).nullish().catch(null),
});
type TaskRequest = z.infer<typeof requestSchema>;

async function readRequest(c: Context): Promise<TaskRequest> {
  const data = await parseBody(c, requestSchema);
  // The schema lets an empty text through and turns a broken `parsed` into null, so only here is
  // it certain that there is something to read.
  if (!data.text && !data.parsed) throw new ApiFailure(400, 'Describe your task in plain English first.', 'no_text');
  return data;
}

/** By the user's model when there is a key for it and it answers; by rules otherwise. */
async function understand(context: ServerContext, caller: Caller, request: TaskRequest): Promise<TaskReading> {
  const zone = zoneNamed(request.timezone);
  const now = request.reference_at ? Date.parse(request.reference_at) : context.now().getTime();
  const wallNow = toWallTime(now, zone);
  // A wall time holds the user's clock as if it were UTC, so it must be formatted as UTC. In a
  // zone eight hours behind, 01:00 on Wednesday would come out as Tuesday.
  const weekday = new Date(wallNow).toLocaleDateString('en-US', { timeZone: 'UTC', weekday: 'long' });
  const settings = await context.database.asUser(caller, readUserSettings);
  // The rules run even when the model will answer, because `checkReading` compares the answer with
  // their reading and the catch below returns it. This stands outside the try: if the rules fail,
  // nothing is left to fall back on.
  const reading = await runBounded(caller.userId, 'readTaskSentence', readTaskSentence, request.text, now, zone);
  try {
    const answer = await generateStructured(context, caller, {
      provider: nonEmptyText(settings.quickTaskProvider) ?? 'openai-codex',
      model: nonEmptyText(settings.quickTaskModel) ?? 'gpt-5.5',
      instructions: `Turn the user's sentence into one task. It is now ${weekday}, ${toDueText(wallNow)} on the user's clock. Leave out what the sentence does not say. With a day and no time, take 09:00. Name each day, time and repeat that you assume, also today.`,
      prompt: request.text,
      schema: taskReadingSchema,
      purpose: 'quick-task',
      signal: AbortSignal.timeout(MODEL_TIMEOUT_MS),
    });
    const checked = checkReading(answer, reading, request.text);
    if (checked) return checked;
    // Leads into the catch below, so that an answer that did not pass the check is logged and
    // replaced just like a failed call.
    throw new Error('It only repeated the sentence.');
  } catch (error) {
    // Having no key is an ordinary setup, so the user gets the plain reading, without a log entry
    // or a note about the model.
    if (error instanceof ApiFailure && error.code === 'missing_credential') return reading;
    context.log.error('The model could not read a task', errorMessage(error));
    return {
      ...reading,
      ambiguities: ['The AI model gave no usable answer, so simple rules read this task.', ...reading.ambiguities],
    };
  }
}

const schemaOf = async (sql: Sql, databaseId: string) =>
  normalizeSchemaProperties(await listProperties(sql, databaseId));

/** What people are told of a task, before it is made or after. */
function describeReading(reading: TaskReading, warnings: readonly string[], zone: Zone) {
  const { title, notes, priority, ambiguities } = reading;
  return { title, notes, due: toDateValue(reading, zone), priority, ambiguities: [...ambiguities, ...warnings] };
}

async function previewTask(sql: Sql, reading: TaskReading, { database_id, timezone }: TaskRequest) {
  const zone = zoneNamed(timezone);
  const databases = await listTaskDatabases(sql);
  const chosen = databases.find(({ id }) => id === database_id);
  const target = chosen ?? defaultOf(databases);
  // Without a target the row is planned against the schema that a new Tasks database would get,
  // and the id in the reply stays null. The database itself is made in `createTask`.
  const { warnings } = buildTaskRow(reading, target ? await schemaOf(sql, target.id) : TASKS_SCHEMA, zone);
  if (database_id && !chosen) warnings.push('The chosen database is gone, so the default Tasks database is used.');
  const isNamesake = ({ title }: { title: string }) => title.toLowerCase() === TASKS_TITLE.toLowerCase();
  if (!target && databases.some(isNamesake)) {
    warnings.push('This makes a new Tasks database. To use your own, choose it in the Quick Task settings.');
  }
  return {
    preview: describeReading(reading, warnings, zone),
    parsed: { ...reading, request_id: randomUUID() },
    target_database: { id: target?.id ?? null, title: target?.title ?? TASKS_TITLE },
  };
}

async function createTask(
  sql: Sql,
  reading: TaskReading,
  { database_id, timezone, parsed, request_id }: TaskRequest,
  caller: Caller,
  context: ServerContext,
) {
  // The choice is looked up again, as the database may have gone since the preview; then the
  // default one is used, and made if need be.
  const chosen = (await listTaskDatabases(sql)).find(({ id }) => id === database_id);
  const { id, title } = chosen ?? (await ensureTasksDatabase(sql, caller.userId));
  const schema = await schemaOf(sql, id);
  const zone = zoneNamed(timezone);
  const { properties, defaults, dateProperty, paragraphs, warnings } = buildTaskRow(reading, schema, zone);
  // The id from the preview goes before the one of the request. The row and its reminders are made
  // in the same callback, so both depend on that one id.
  const task = await createOnce(sql, parsed?.request_id ?? request_id, async () => {
    const row = await createBlock(sql, {
      database_id: id,
      properties,
      defaults,
      from_default_template: true,
      content: paragraphs.map((text) => plainBlock(text)),
    });
    if (dateProperty) {
      const value = properties[dateProperty.property_id];
      const source = {
        targetBlockId: row.id,
        property: dateProperty,
        value,
        rowProperties: { title: reading.title },
        timezone,
      };
      for (const reminder of buildDatePropertyReminders(source)) await saveReminder(sql, null, reminder, context.now());
    }
    await remindOfTemplateDates(context, sql, row, dateProperty?.property_id);
    return row;
  });
  const preview = describeReading(reading, warnings, zone);
  return { task: { ...task, title: reading.title }, parsed: reading, database: { id, title }, preview };
}

/** A sentence becomes a row of a tasks database. */
export function quickTasks(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;

  api.post('/v1/tasks/from-natural-language/preview', async (c) => {
    const [caller, request] = [c.get('caller'), await readRequest(c)];
    const reading = await understand(context, caller, request);
    return c.json(await database.asUser(caller, (sql) => previewTask(sql, reading, request)));
  });

  api.post('/v1/tasks/from-natural-language', async (c) => {
    const [caller, request] = [c.get('caller'), await readRequest(c)];
    const reading = request.parsed ?? (await understand(context, caller, request));
    return c.json(await database.asUser(caller, (sql) => createTask(sql, reading, request, caller, context)), 201);
  });

  api.get('/v1/tasks/database-options', async (c) => {
    const databases = await database.asUser(c.get('caller'), listTaskDatabases);
    return c.json({ databases, default_database_id: defaultOf(databases)?.id ?? null });
  });

  return api;
}
