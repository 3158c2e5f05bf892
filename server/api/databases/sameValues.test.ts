/*
 * Holds every reader of a row's values to one expected text: cell, card, notification, Markdown
 * and, for formulas, the CSV. The setup sends two databases to a test server, one job row with all
 * columns and one client row with rollups over that job, then collects what the server gives back
 * into the variables below. The tests read these variables, so they depend on the whole setup and
 * on its order, jobs before clients. Expected texts stand beside the stored values in two tables,
 * from which columns, row, message and test cases are derived.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { ON_DEVICE } from '../../../src/database/engine/dates/calendar';
import { formatPreviewValue } from '../../../src/database/engine/layouts/cards';
import { buildChartSeries, readChartSettings } from '../../../src/database/engine/layouts/charts';
import { compileSpanReader, formatDay } from '../../../src/database/engine/layouts/days';
import { computeColumnCalculation } from '../../../src/database/engine/query/calculations';
import { groupRows } from '../../../src/database/engine/query/group';
import { onDeviceIn } from '../../../src/database/engine/testing';
import { parseCsvText } from '../../../src/database/engine/transfer/csvText';
import { normalizeSchemaProperty } from '../../../src/database/engine/values/schema';
import { getPropertyValue } from '../../../src/database/engine/values/values';
import { compileValueText } from '../../../src/database/engine/values/valueText';
import type { DatabaseRow, SchemaProperty } from '../../../src/shared/databaseTypes';
import { runAutomations } from '../../jobs/automations/runAutomations';
import { startTestServer, type TestServer, type TestUser } from '../../testing';

/*
 * Whoever reads the values of a row says the same of them. The reader is in Los Angeles, where it is still the evening
 * before, and the server in Auckland, where the next morning has begun.
 */

const READER = 'America/Los_Angeles';
let server: TestServer;
let anna: TestUser;
let schema: SchemaProperty[];
/**
 * The job is at index 0 and the client at index 1, because the setup queries the databases in that
 * order.
 */
let rows: DatabaseRow[];
let exported: Record<string, string>[];
let printed: string[][];
let message: string;

/**
 * Each entry holds type, configuration, stored value and expected text. Formulas and Paid store
 * nothing. Gross is 1234.5 * 1.19 = 1469.055, shown with two decimals as 1469.06. Call is 21:30 on
 * January 4 in Los Angeles but 18:30 on January 5 in Auckland, so a reader that uses the wrong
 * zone shows another day. Launch has its own zone and stays on January 5, which makes Days 5 - 4 =
 * 1.
 */
const COLUMNS = {
  Job: ['text', {}, 'Roof', 'Roof'],
  Price: ['number', { format: 'dollar', precision: 2 }, 1234.5, '$1,234.50'],
  Gross: ['formula', { expression: 'Price * 1.19' }, undefined, '1469.06'],
  Half: ['formula', { expression: '10.5 * 1.19' }, undefined, '12.5'],
  Work: ['date', {}, { start: '2027-01-04', end: '2027-01-08' }, 'January 4, 2027 → January 8, 2027'],
  Call: ['date', { include_time: true }, '2027-01-05T05:30:00.000Z', 'January 4, 2027 9:30:00 PM'],
  Launch: ['date', { timezone: 'UTC' }, '2027-01-05T00:00:00.000Z', 'January 5, 2027'],
  Begin: ['formula', { expression: 'dateadd(Work, 0, "days")' }, undefined, 'January 4, 2027'],
  Called: ['formula', { expression: 'Call' }, undefined, 'January 4, 2027'],
  Days: ['formula', { expression: 'Launch - Work' }, undefined, '1'],
  Paid: ['date', {}, undefined, ''],
  Late: ['formula', { expression: 'today() - Paid' }, undefined, ''],
} as const;
type Column = keyof typeof COLUMNS;
const names = Object.keys(COLUMNS) as Column[];

const LAST_DAY = 'January 8, 2027';
/**
 * Keys serve as rollup function and property id; each value names the target column and the
 * expected text. The span from January 4 to 8 counts as 4 days. The maximum of Gross keeps its
 * third decimal, unlike the formula's own cell.
 */
const ROLLUPS = {
  earliest_date: ['Work', 'January 4, 2027'],
  latest_date: ['Work', LAST_DAY],
  date_range: ['Work', '4 days'],
  sum: ['Price', '1,234.5'],
  max: ['Gross', '1,469.055'],
} as const;

/** Markdown would mark the lines in the ids. */
const nameOf = (rollup: string) => rollup.replace('_', ' ');

/**
 * Works only after the setup has filled the schema, so call it inside a test, not while the cases
 * are being listed.
 */
const columnOf = (name: string): SchemaProperty => {
  const property = schema.find(({ property_name }) => property_name === name);
  if (!property) throw new Error(`There is no column called ${name}`);
  return property;
};

beforeAll(async () => {
  // Set before the server starts, so that code falling back on the zone of the process gets
  // Auckland's day and differs from the expected texts.
  vi.stubEnv('TZ', 'Pacific/Auckland');
  // An automation waits some seconds for further edits.
  server = await startTestServer({ now: () => new Date(Date.now() + 60_000) });
  anna = await server.signUp('anna@example.com');
  // Queries and exports below send the zone along. The automation runs without such a request, so
  // the zone has to be known from this device.
  await anna.send('POST', '/v1/notification-devices', { device_id: 'phone', timezone: READER });
  const create = async (title: string) =>
    (await anna.send<{ id: string }>('POST', '/v1/pages', { title, type: 'database' })).id;
  const [jobs, clients] = [await create('Jobs'), await create('Clients')];
  // Property ids are the names in lower case, which later steps rely on when they write 'price',
  // 'call' or 'jobs'.
  await anna.send('PUT', `/database-schema/${jobs}/reorder`, {
    properties: names.map((name, property_position) => ({
      property_id: name.toLowerCase(),
      property_name: name,
      property_type: COLUMNS[name][0],
      property_config: COLUMNS[name][1],
      property_position,
    })),
  });
  // One message carries all columns, split again at the bars by position in `names`. No expected
  // text may therefore contain a bar.
  const tokens = names.map((name) => `{{property.${name}}}`).join('|');
  // Must exist before the job is added, since the added page is what triggers it.
  await anna.send('POST', `/database-automations/${jobs}`, {
    status: 'active',
    triggers: [{ type: 'page_added', config: {} }],
    actions: [{ type: 'send_notification', config: { message: tokens } }],
  });
  const properties = Object.fromEntries(names.map((name) => [name.toLowerCase(), COLUMNS[name][2]]));
  const add = (database_id: string, values: object) =>
    anna.send<{ id: string }>('POST', '/v1/blocks', { type: 'database_row', database_id, properties: values });
  const job = await add(jobs, properties);
  // Run by hand after the row is added and before the reminder is read; the message comes from
  // this run.
  await runAutomations.run(server.context, { payload: {}, attempt: 1, signal: new AbortController().signal });
  const { data } = await anna.client.from('reminders').select('message').eq('target_block_id', job.id);
  message = data?.[0]?.message;

  // The rollups refer to this relation by its id, so it is created before them.
  const relation = { database_id: clients, property_id: 'jobs', property_name: 'Jobs', property_type: 'relation' };
  await anna.send('POST', '/database-schema/', { ...relation, property_config: { database_id: jobs } });
  for (const [name, [target]] of Object.entries(ROLLUPS)) {
    const config = { relation_property_id: 'jobs', rollup_property_id: target.toLowerCase(), function: name };
    const rollup = { property_id: name, property_name: nameOf(name), property_type: 'rollup', property_config: config };
    await anna.send('POST', '/database-schema/', { database_id: clients, ...rollup });
  }
  const client = await add(clients, {});
  // With a single linked job, each rollup has one value to work on: the sum of Price is 1234.5
  // itself.
  const pairs = [{ from_page_id: client.id, to_page_id: job.id }];
  await anna.send('POST', '/database-schema/relations/links', { property_id: 'jobs', action: 'add', pairs });

  schema = [];
  rows = [];
  for (const databaseId of [jobs, clients]) {
    const { schemas } = await anna.send<{ schemas: object[] }>('GET', `/database-schema/${databaseId}`);
    schema.push(...schemas.map((entry) => normalizeSchemaProperty({ ...entry })));
    const query = { scope: 'database', databaseId, timeZone: READER };
    rows.push(...(await anna.send<{ rows: DatabaseRow[] }>('POST', '/v1/database-query', query)).rows);
  }
  const exportAs = async (id: string, format: string) =>
    (await anna.api(`/v1/pages/${id}/export?format=${format}&timeZone=${READER}`)).text();
  exported = [];
  printed = [];
  for (const id of [jobs, clients]) {
    exported.push(...parseCsvText(await exportAs(id, 'csv')).records);
    // Keeps the table lines and cuts the outer bars: "| Roof | $1,234.50 |" becomes "Roof" and
    // "$1,234.50". The divider below the header stays in the list as a line of its own.
    const lines = (await exportAs(id, 'md')).split('\n').filter((line) => line.startsWith('| '));
    printed.push(...lines.map((line) => line.slice(2, -2).split(' | ')));
  }
}, 60_000);
afterAll(async () => {
  await server.close();
  vi.unstubAllEnvs();
});

/** What a document says of a column, below its name. */
const printedValue = (name: string): string | undefined => {
  const [header, values] = [printed.findIndex((cells) => cells.includes(name)), printed];
  // The values are two lines below the header, past the divider. An unknown name gives index -1
  // and so undefined, which fails the comparison instead of matching an empty text.
  return values[header + 2]?.[printed[header]?.indexOf(name) ?? -1]?.trim();
};

it.each(names)('every reader says the same of %s', (name) => {
  const text = COLUMNS[name][3];
  const property = columnOf(name);
  const [job = { id: '', properties: {} }] = rows;
  // The process itself is in Auckland, so whatever stands for the screen has to run inside this
  // call.
  const onScreen = onDeviceIn(READER, () => {
    const value = getPropertyValue(job, property);
    return { cell: compileValueText(property, ON_DEVICE)(value), card: formatPreviewValue(value, property) };
  });
  const told = message.split('|')[names.indexOf(name)];
  expect({ ...onScreen, printed: printedValue(name), told }).toEqual({
    cell: text,
    card: text,
    printed: text,
    told: text,
  });
  if (property.property_type === 'formula') expect(exported[0]?.[name]).toBe(text);
});

it('views put the rows on the days that their cells show', () => {
  const [job = { id: '', properties: {} }] = rows;
  const seen = onDeviceIn(READER, () => {
    const work = columnOf('Work');
    const span = compileSpanReader(work, work)(job);
    const [header] = groupRows([job], [{ property_id: 'call' }], schema, ON_DEVICE);
    return {
      timeline: [span?.start, span?.end].map((day) => formatDay(day ?? 0, 'long')),
      group: header?.isGroupHeader && header.groupInfo.value,
      chart: buildChartSeries([job], columnOf('Call'), {}, ON_DEVICE).map(({ label }) => label),
      amount: readChartSettings({ y_axis_property: 'price' }, schema).formatValue(1234.5),
      footers: ['earliest', 'latest'].map((id) => computeColumnCalculation([job], work, id, ON_DEVICE)?.value),
      sum: computeColumnCalculation([job], columnOf('Price'), 'sum', ON_DEVICE)?.value,
    };
  });
  // Call falls under January 4 in group and chart, though its stored time says January 5. The
  // footer's sum keeps the dollar format of Price, whereas the rollup's sum is a plain 1,234.5.
  expect(seen).toEqual({
    timeline: ['January 4, 2027', LAST_DAY],
    group: 'January 4, 2027',
    chart: ['January 4, 2027'],
    amount: '$1,234.50',
    footers: ['January 4, 2027', LAST_DAY],
    sum: '$1,234.50',
  });
});

it.each(Object.entries(ROLLUPS))('a rollup by %s says the same on the screen and in a document', (name, [, text]) => {
  const property = columnOf(nameOf(name));
  // The rollups belong to the client, the second row; the job has none of them.
  const client = rows[1] ?? { id: '', properties: {} };
  const onScreen = onDeviceIn(READER, () => compileValueText(property, ON_DEVICE)(getPropertyValue(client, property)));
  expect([onScreen, printedValue(nameOf(name))]).toEqual([text, text]);
});
