/*
 * Tests database automations from the edit that triggers them to the values, reminders and run
 * records they leave behind. Rows and automations are created through a test server or straight in
 * its database, a sweep then carries out the runs that are due, and the tests read the tables to
 * see what happened. The tests share one server, one user and a clock that they move by hand,
 * while each starts with a new database and none of the user's earlier automations. Because the
 * clock, the server and the current database are variables of the module, the tests have to run
 * one after the other.
 */
import { getEventListeners } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { AutomationRun, DatabaseAutomation } from '../../../src/shared/automationRecords';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { EDIT_SLICE } from '../../api/databases/rowEdits';
import { TransactionTimeoutError } from '../../database/database';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { MemoryLimitError, Turns } from '../../workers/turns';
import { runAutomations } from './runAutomations';
import { nextRunAt } from './schedule';

const DAY = 86_400_000;
/**
 * The server asks for the time through a function that reads this variable, so an assignment moves
 * its clock at once, even by days.
 */
let now = Date.now();
let dataDir: string;
let server: TestServer;
let anna: TestUser;
let databaseId: string;

/**
 * The folder stays the same, so a second start finds the data of the first. The restart test at
 * the end depends on it.
 */
const start = () => startTestServer({ dataDir, now: () => new Date(now) });
beforeAll(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'automations-'));
  server = await start();
  anna = await server.signUp('anna@example.com');
}, 60_000);
afterAll(async () => {
  // The server has its data in this folder, so it is closed before the folder is removed.
  await server.close();
  await rm(dataDir, { recursive: true, force: true });
});

beforeEach(async () => {
  // Automations left by an earlier test would otherwise join in later, above all the recurring
  // ones once a test moves the clock by days.
  await query('delete from talvo_mindra.database_automations');
  // A minute ahead of real time, so that a run that waits ten seconds for its new row is already
  // due when a test sweeps right away. Tests that need the wait set the clock back to the real
  // time first.
  now = Date.now() + 60_000;
  databaseId = (await anna.send<{ id: string }>('POST', '/v1/pages', { title: 'Tasks', type: 'database' })).id;
  // Rows store the id and automations name the option: a text such as "done" has to end up as
  // `o-Done`.
  const options = ['Open', 'Done'].map((name) => ({ id: `o-${name}`, name }));
  const properties = [
    { property_id: 'title', property_name: 'Name', property_type: 'title' },
    { property_id: 'status', property_name: 'Status', property_type: 'status', property_config: { options } },
    { property_id: 'points', property_name: 'Points', property_type: 'number' },
    { property_id: 'tags', property_name: 'Tags', property_type: 'multi_select', property_config: { options } },
    { property_id: 'who', property_name: 'Who', property_type: 'people' },
  ];
  await anna.send('PUT', `/database-schema/${databaseId}/reorder`, { properties });
});

/**
 * Reads `server` at each call, so it also works after a test has replaced the server by a new one.
 */
const query = <Row>(text: string, values: unknown[] = []) =>
  server.context.database.asUser({ userId: anna.id, email: null }, (sql) => sql.query<Row>(text, values));
/**
 * Calls the job directly instead of waiting for the server to start it. The default signal is
 * never aborted; a test passes its own to look at it afterwards.
 */
const sweep = (signal = new AbortController().signal) =>
  runAutomations.run(server.context, { payload: {}, attempt: 1, signal });

const ADDED = { type: 'page_added', config: {} };
const edited = (property_id: string) => ({ type: 'property_edited', config: { property_id } });
const set = (property_id: string, value: string, type = 'edit_property') => ({ type, config: { property_id, value } });
const when = (property: string, condition: string, value = '') => ({
  conditions: { rules: [{ property, condition, value }] },
});

/**
 * `more` is spread last, so it can add conditions or a scope and can also replace the status, the
 * triggers or the actions given before it.
 */
async function automate(trigger: object, action: object, more = {}): Promise<string> {
  const body = { status: 'active', triggers: [trigger], actions: [action], ...more };
  const { automation } = await anna.send<{ automation: DatabaseAutomation }>(
    'POST',
    `/database-automations/${databaseId}`,
    body,
  );
  return automation.id ?? '';
}
const addRow = async (properties: object) =>
  (await anna.send<DatabaseRow>('POST', '/v1/blocks', { database_id: databaseId, properties })).id;
/**
 * Merges the values into the row with an update of the table itself, not through the API.
 * Properties that are not named keep their value.
 */
const edit = (id: string, values: object) =>
  query('update talvo_mindra.blocks set properties = properties || $2::jsonb where id = $1', [
    id,
    JSON.stringify(values),
  ]);
/**
 * One entry for each row of the current database, oldest first, and undefined where the row lacks
 * the property. The position in an expected list is therefore the position of the row.
 */
const values = async (key: string) =>
  (
    await query<DatabaseRow>('select properties from talvo_mindra.blocks where database_id = $1 order by created_at', [
      databaseId,
    ])
  ).map(({ properties }) => properties[key]);
const rowIds = async () =>
  (
    await query<{ id: string }>('select id from talvo_mindra.blocks where database_id = $1 order by created_at', [
      databaseId,
    ])
  ).map(({ id }) => id);
/**
 * In the order in which the runs were queued. `block_id` becomes null when the row of a run is
 * deleted, while the run itself stays.
 */
const runsOf = (id: string) =>
  query<AutomationRun & { block_id: string | null }>(
    'select * from talvo_mindra.automation_runs where automation_id = $1 order by sequence',
    [id],
  );

it('edits a row that meets the conditions, and its edit triggers nothing', async () => {
  const score = await automate(edited('status'), set('points', '5'), when('status', 'equals', 'done'));
  const chained = await automate(edited('points'), set('status', 'Open'));
  const [first, second] = [await addRow({}), await addRow({})];
  await edit(first, { status: 'o-Done' });
  await edit(second, { status: 'o-Open' });
  await edit(second, { title: 'Another property' });
  await sweep();
  expect(await values('points')).toEqual([5, undefined]);
  // Two edits of the status leave two runs. The first row holds `o-Done` and gets its points; the
  // second holds `o-Open`, so its run is recorded as skipped. The edit of the title leaves none.
  expect(await runsOf(score)).toMatchObject([{ status: 'succeeded', result: { effects: 1 } }, { status: 'skipped' }]);
  // The first automation did change the points that this one watches, but an edit made by an
  // automation queues no further run.
  expect(await runsOf(chained)).toEqual([]);
});

it('runs when rows are linked or unlinked, on both sides of a two-way relation', async () => {
  const other = (await anna.send<{ id: string }>('POST', '/v1/pages', { title: 'Projects', type: 'database' })).id;
  const config = { database_id: other, two_way: true };
  const project = { property_id: 'project', property_name: 'Project', property_type: 'relation' };
  await anna.send('POST', '/database-schema/', { database_id: databaseId, ...project, property_config: config });
  // The server creates the property on the other side of a two-way relation and chooses its id, so
  // the id has to be looked up.
  const [reverse] = await query<{ property_id: string }>(
    `select property_id from talvo_mindra.database_schemas where database_id = $1 and property_type = 'relation'`,
    [other],
  );
  const [near, unrelated] = [
    await automate(edited('project'), set('points', '5')),
    await automate(edited('points'), {}),
  ];
  const together = (...triggers: object[]) => automate({}, set('points', '5'), { trigger_match: 'all', triggers });
  const [addedWithProject, addedWithBoth, addedAlone] = [
    await together(ADDED, edited('project')),
    await together(ADDED, edited('project'), edited('status')),
    await together(ADDED),
  ];
  const tasks = databaseId;
  // `automate` and `addRow` use the current database, so it is switched for a moment to give the
  // other one an automation and a row.
  databaseId = other;
  const far = await automate(edited(reverse?.property_id ?? ''), set('title', 'Planned'));
  const target = await addRow({ title: 'House' });
  databaseId = tasks;
  const [first, second] = [await addRow({}), await addRow({})];
  const change = (action: string, ...rows: string[]) => {
    const pairs = rows.map((from_page_id) => ({ from_page_id, to_page_id: target }));
    // "complete" is a word of this test alone. It sends an "add" that also names its row as new,
    // so that the links count as part of adding that row.
    const new_row_id = action === 'complete' ? rows[0] : undefined;
    const body = { property_id: 'project', action: new_row_id ? 'add' : action, pairs, new_row_id };
    return anna.send('POST', '/database-schema/relations/links', body);
  };
  const runs = async (id: string) => (await runsOf(id)).map(({ block_id }) => block_id);

  await change('add', first, second);
  // This link exists already, so it must not queue anything on either side.
  await change('add', first);
  // Both rows were linked to the same target in one request: that makes a run for each of the two
  // rows, but a single one for the target.
  expect([await runs(near), await runs(far), await runs(unrelated)]).toEqual([[first, second], [target], []]);
  await change('remove', second);
  expect([await runs(near), await runs(far)]).toEqual([
    [first, second, second],
    [target, target],
  ]);
  await sweep();
  expect(await values('points')).toEqual([5, 5]);

  // These automations need the row to be added and linked together. Both rows were added first and
  // linked by a later request, so nothing fires.
  expect(await runs(addedWithProject), 'Somebody links a row that was there').toEqual([]);

  // A copy of the first row, which is linked to the target. The target gains a link and so a third
  // run, while the copy counts as added and not as edited.
  const copy = { type: 'database_row', database_id: tasks, properties: { metadata: { duplicated_from: first } } };
  const { id: copied } = await anna.send<DatabaseRow>('POST', '/v1/pages', copy);
  expect(await runs(near), 'The copy is stored with its link').toHaveLength(3);
  expect(await runs(far)).toEqual([target, target, target]);

  const completed = await addRow({ status: 'o-Open' });
  await change('complete', completed);
  expect(await runs(near), 'The links of a new row may follow it').toHaveLength(3);
  expect(await runs(far)).toHaveLength(4);
  // Both new rows count as added with a project. Only the completed one was also given a status,
  // so it alone meets all three triggers.
  expect([await runs(addedWithProject), await runs(addedWithBoth)]).toEqual([[copied, completed], [completed]]);
  expect(await runs(addedAlone)).toEqual([first, second, copied, completed]);

  // Deleting the row removes its link too, but that queues no run for the target: the count stays
  // at four.
  await query('delete from talvo_mindra.blocks where id = $1', [first]);
  expect(await runs(far), 'The link goes with its row').toHaveLength(4);
});

it('links the options and people that a text names, and refuses an unknown option', async () => {
  await automate(ADDED, set('tags', 'open, Done'));
  await automate(ADDED, set('who', 'Anna@example.com, Somebody'));
  // One of the two names exists. The automation must fail as a whole: had it stored just "Open",
  // the tags expected below would have lost "Done".
  const wrong = await automate(ADDED, set('tags', 'Open, Gone'));
  await addRow({});
  await sweep();
  expect(await values('tags')).toMatchObject([[{ id: 'o-Open' }, { id: 'o-Done' }]]);
  // An email address becomes the account it belongs to, whatever its case. A name that matches
  // nobody stays as text, unlike an unknown option, which fails the run.
  expect(await values('who')).toMatchObject([[{ id: anna.id }, 'Somebody']]);
  expect(await runsOf(wrong)).toMatchObject([{ status: 'failed' }]);
});

it('adds one page, not an endless chain, and notifies with the row’s values', async () => {
  await automate(ADDED, { type: 'add_page', config: { properties: { title: 'Review {{page.title}}' } } });
  await automate(ADDED, { type: 'send_notification', config: { message: '{{page.title}}: {{property.Points}}' } });
  const id = await addRow({ title: 'Draft', points: 3 });
  await sweep();
  // If the added page had triggered the automations again, this second sweep would carry that out
  // and leave a third row.
  await sweep();
  expect(await values('title')).toMatchObject(['Draft', [{ plain_text: 'Review Draft' }]]);
  // The action names a title and nothing else, yet the new page has the first status option, as a
  // page added by hand would not need to say either.
  expect((await values('status'))[1]).toBe('o-Open');
  expect(await query('select message, metadata from talvo_mindra.reminders where target_block_id = $1', [id])).toEqual([
    { message: 'Draft: 3', metadata: { version: 1, automation_run_id: expect.any(String) } },
  ]);
});

it('adds nothing to a database that went to the trash with its page', async () => {
  const { id: office } = await anna.send<{ id: string }>('POST', '/v1/pages', { title: 'Office', type: 'page' });
  await anna.send('PUT', `/v1/pages/${databaseId}`, { parent_id: office });
  const review = await automate(ADDED, { type: 'add_page', config: { properties: { title: 'Review' } } });
  // The server may look for work at any moment, so the page is gone before there is some.
  await anna.send('DELETE', `/v1/pages/${office}`);
  const id = await addRow({});
  await sweep();
  // The row that was added after the page had gone is still stored. What must not appear beside it
  // is a "Review" page.
  expect(await rowIds()).toEqual([id]);
  expect(await runsOf(review)).toMatchObject([{ status: 'skipped' }]);
});

it('sets a day as that day where times belong, until it is known in which zone its owner lives', async () => {
  const due = { property_id: 'due', property_type: 'date', property_config: { include_time: true } };
  await anna.send('POST', '/database-schema/', { database_id: databaseId, ...due });
  await automate(ADDED, set('due', '2040-05-01'));
  await addRow({});
  await sweep();
  await anna.send('POST', '/v1/notification-devices', { device_id: 'laptop', timezone: 'America/New_York' });
  await addRow({});
  await sweep();
  // The time zone would otherwise stay known in the tests that follow.
  await query('delete from talvo_mindra.notification_devices');
  // The first row was filled without a known zone and keeps the plain day. For the second the day
  // begins at midnight in New York, which is four hours behind UTC in May, hence 04:00.
  expect(await values('due')).toEqual(['2040-05-01', '2040-05-01T04:00:00.000Z']);
});

it('reminds of the dates that it sets, and no longer of those that it replaces', async () => {
  const due = { property_id: 'due', property_type: 'date', property_config: { reminder: 'at_time' } };
  await anna.send('POST', '/database-schema/', { database_id: databaseId, ...due });
  await automate(edited('status'), set('due', '2040-05-01'), when('status', 'equals', 'open'));
  // This date is long past, so setting it cancels the reminder of the old date and schedules no
  // new one.
  await automate(edited('status'), set('due', '2001-05-01'), when('status', 'equals', 'done'));
  await automate(ADDED, { type: 'add_page', config: { properties: { due: '2041-05-01' } } });
  // Shows the month and not the exact moment, which is enough to tell the dates of this test
  // apart.
  const reminders = () =>
    query(`select to_char(due_at, 'YYYY-MM') as due, status from talvo_mindra.reminders
           where source_property_id = 'due' order by due_at`);
  const id = await addRow({});
  await edit(id, { status: 'o-Open' });
  await sweep();
  const added = { due: '2041-05', status: 'scheduled' };
  expect(await reminders()).toEqual([{ due: '2040-05', status: 'scheduled' }, added]);
  await edit(id, { status: 'o-Done' });
  await sweep();
  expect(await reminders()).toEqual([{ due: '2040-05', status: 'cancelled' }, added]);

  // The automation replaces the start alone. The end moves with it, so the two days between them
  // remain, from 1 and 3 January to 1 and 3 May, and the recurrence is kept.
  await edit(id, { due: { start: '2030-01-01', end: '2030-01-03', recurrence: 'weekly' }, status: 'o-Open' });
  await sweep();
  expect((await values('due'))[0]).toEqual({ start: '2040-05-01', end: '2040-05-03', recurrence: 'weekly' });
});

// Each case is an action, further parts of the automation, and the exact error that its run must
// record. A value shaped like an option's id gets a message of its own, since showing that id
// would tell the reader nothing.
it.each([
  [set('status', 'Later'), {}, '"Later" is not an option of "Status"'],
  [set('status', 'option_later_x1y2z3'), {}, 'The option of "Status" that this sets was deleted'],
  [set('points', 'many'), {}, '"many" is not a value for "Points"'],
  [set('points', '{{property.Gone}}'), {}, 'There is no property called "Gone"'],
  [set('points', '1', 'edit_pages'), when('deleted', 'equals', 'x'), 'A property that this uses no longer exists'],
  [
    set('points', '1'),
    { scope: { type: 'view', view_id: 'gone' } },
    'The view that this automation is limited to no longer exists',
  ],
])('records a failure of %j and carries on with the others', async (action, more, error) => {
  const broken = await automate(ADDED, action, more);
  await automate(ADDED, set('status', 'open'));
  await addRow({});
  await sweep();
  expect(await runsOf(broken)).toMatchObject([{ status: 'failed', error }]);
  // The sound automation is newer and still sets the status after the broken one has failed. No
  // case leaves any points behind.
  expect([await values('status'), await values('points')]).toEqual([['o-Open'], [undefined]]);
});

it('carries out the automations of others during a long run', async () => {
  const finish: (() => void)[] = [];
  const run = Turns.run;
  // Holds each turn taken for Anna until its resolver is called, as if her automation took very
  // long. The turns of others pass straight through to the real function.
  const spy = vi.spyOn(Turns, 'run').mockImplementation(async (userId, work) => {
    if (userId === anna.id) await new Promise<void>((resolve) => finish.push(resolve));
    return run(userId, work);
  });
  await automate(ADDED, set('points', '1'));
  await addRow({ title: 'Slow' });
  const swept = sweep();
  // Ben's part means something only once Anna's run is really stuck in its turn.
  await vi.waitFor(() => expect(finish).not.toEqual([]));

  const ben = await server.signUp('ben@example.com');
  const notes = await ben.send<{ id: string }>('POST', '/v1/pages', { title: 'Notes', type: 'database' });
  const property = { property_id: 'points', property_name: 'Points', property_type: 'number' };
  await ben.send('POST', '/database-schema', { database_id: notes.id, ...property });
  const body = { status: 'active', triggers: [ADDED], actions: [set('points', '2')] };
  await ben.send('POST', `/database-automations/${notes.id}`, body);
  const { id } = await ben.send<DatabaseRow>('POST', '/v1/blocks', { database_id: notes.id, properties: {} });
  const stored = async () => (await ben.client.from('blocks').select('properties').eq('id', id).single()).data;
  // The test starts no sweep for Ben. The server itself has to find his row while the sweep above
  // still waits for Anna.
  await vi.waitFor(async () => expect(await stored()).toMatchObject({ properties: { points: 2 } }), 10_000);

  // The real function comes back before the held turns are let go. Otherwise a later turn of
  // Anna's could be held with nobody left to release it, and `swept` would never settle.
  spy.mockRestore();
  for (const resolve of finish) resolve();
  await swept;
  expect(await values('points')).toEqual([1]);
});

it('lets the oldest automation of a row go first', async () => {
  now = Date.now();
  // Each automation appends its letter to the title it finds, so "rabcde" comes out only if the
  // five run in the order of their creation and each sees the result of the one before.
  for (const letter of 'abcde') await automate(ADDED, set('title', `{{page.title}}${letter}`));
  await anna.send('POST', '/v1/database-rows', { databaseId, rows: Array(3).fill({ title: 'r' }) });
  now += 60_000;
  await sweep();
  expect(await values('title')).toMatchObject(Array(3).fill([{ plain_text: 'rabcde' }]));
});

it('makes the runs of many changed rows a few at a time, in the order of the rows, and each once', async () => {
  const COUNT = 60;
  // A rule that reads the new row waits ten seconds, so nothing runs before the sweeps below.
  now = Date.now();
  const added = await Promise.all([
    automate(ADDED, set('title', '{{page.title}}a')),
    automate(ADDED, set('points', '1'), when('title', 'is_not_empty')),
  ]);
  await anna.send('POST', '/v1/database-rows', { databaseId, rows: Array(COUNT).fill({ title: 'r' }) });
  // Just after the request not all of the 60 runs exist yet. The sweeps have to make the rest as
  // well.
  expect((await runsOf(added[0])).length).toBeLessThan(COUNT);
  const ids = await rowIds();
  // Takes the last row but one out of the list as well, so `ids` keeps the 59 rows that remain.
  // Near the end of 60, its run is among the last to be made.
  const [gone] = ids.splice(-2, 1);
  await query('delete from talvo_mindra.blocks where id = $1', [gone]);
  now += 60_000;
  // Two sweeps at the same time compete for the same runs. A run carried out twice would turn the
  // title into "raa".
  await Promise.all([sweep(), sweep()]);
  for (const automation of added) {
    const runs = await runsOf(automation);
    // The deleted row keeps its place in the order: 58 runs, then one without a row, then the run
    // of the last row, 60 in all.
    expect(runs.map(({ block_id }) => block_id)).toEqual([...ids.slice(0, -1), null, ids.at(-1)]);
    expect(runs.filter(({ status }) => status !== 'succeeded')).toMatchObject([{ block_id: null, status: 'skipped' }]);
  }
  expect(await values('title')).toMatchObject(ids.map(() => [{ plain_text: 'ra' }]));
}, 60_000);

it('queues a run for those of many rows that fire the triggers, and for no other', async () => {
  await anna.send('POST', '/v1/database-rows', { databaseId, rows: [{ status: 'o-Done' }, {}, { status: 'o-Open' }] });
  // The automations are created after the rows, so adding the rows has queued nothing for them.
  const any = await automate(edited('status'), set('points', '1'));
  const all = await automate(edited('status'), set('points', '1'), {
    trigger_match: 'all',
    triggers: [edited('status'), edited('title')],
  });
  await query(
    `update talvo_mindra.blocks set properties = properties || case when properties ? 'status'
       then '{"status": "o-Done", "title": "x"}' else '{"status": "o-Done"}' end::jsonb
     where database_id = $1`,
    [databaseId],
  );
  const [, blank, open] = await rowIds();
  const blocksOf = async (id: string) => (await runsOf(id)).map(({ block_id }) => block_id);
  // The first row had the status "Done" already, so just its title changes. The second changes its
  // status alone, and the third both. Any change of status therefore fires for the second and
  // third, and both changes together for the third.
  expect([await blocksOf(any), await blocksOf(all)]).toEqual([[blank, open], [open]]);

  const addedWithPoints = await automate(ADDED, set('title', 'x'), {
    trigger_match: 'all',
    triggers: [ADDED, edited('points')],
  });
  await anna.send('POST', '/v1/database-rows', { databaseId, rows: [{}, { points: 1 }, { points: null }] });
  // The new rows have the positions 3, 4 and 5. Only the one at 4 comes with points: a missing
  // property does not count as edited, and neither does null.
  expect(await blocksOf(addedWithPoints)).toEqual([(await rowIds())[4]]);
});

it('leaves nothing waiting for the shutdown after each of many short turns', async () => {
  const { signal } = new AbortController();
  await automate(ADDED, set('points', '1'));
  await addRow({});
  await sweep(signal);
  // A turn may listen for the abort while it lasts. Listeners that stayed behind would pile up on
  // a signal that outlives many turns.
  expect([await values('points'), getEventListeners(signal, 'abort')]).toEqual([[1], []]);
});

it('runs on schedule for the matching rows of its view, once for all the times that were missed', async () => {
  const filter = [{ property: 'points', condition: 'greater_than', value: 1 }];
  const [view] = await query<{ id: string }>(
    'insert into talvo_mindra.database_views (database_id, query) values ($1, $2::jsonb) returning id',
    [databaseId, JSON.stringify({ filter })],
  );
  const daily = { type: 'recurring', config: { frequency: 'daily', interval: 1, timezone: 'UTC' } };
  const scope = { type: 'view', view_id: view?.id };
  // Rows have to pass both the filter of the view and the condition. Of the three below, the
  // second has too few points for the view and the third already has a status.
  const id = await automate(daily, set('status', 'Done'), { ...when('status', 'is_empty'), scope });
  await automate(daily, { type: 'send_notification', config: { message: 'Look at {{page.title}}' } });
  for (const row of [{ points: 2 }, { points: 1 }, { points: 2, status: 'o-Open' }]) await addRow(row);
  await sweep();
  // The first daily time is still ahead, so this sweep must not run anything.
  expect(await runsOf(id)).toEqual([]);
  // Three daily times pass at once. They are made up for by one run, even with two sweeps
  // competing for it.
  now += 3.5 * DAY;
  await Promise.all([sweep(), sweep()]);
  expect(await runsOf(id)).toMatchObject([{ status: 'succeeded' }]);
  expect(await values('status')).toEqual(['o-Done', undefined, 'o-Open']);
  // The action without a page of its own to work on concerns the database, so the message holds
  // its title, "Tasks", and comes once, not once per row.
  expect(await query('select message from talvo_mindra.reminders where target_block_id = $1', [databaseId])).toEqual([
    { message: 'Look at Tasks' },
  ]);
});

it('runs the others when one schedule cannot be read', async () => {
  const daily = { type: 'recurring', config: { frequency: 'daily' } };
  const [broken, sound] = [await automate(daily, set('points', '1')), await automate(daily, set('points', '2'))];
  // No next time can be worked out from an infinite date. That must not keep the sweep from
  // reaching the other schedule.
  await query(`update talvo_mindra.database_automations set activated_at = 'infinity' where id = $1`, [broken]);
  now += 1.5 * DAY;
  await sweep();
  expect(await runsOf(sound)).toMatchObject([{ status: 'succeeded' }]);
});

it.each([
  [new TransactionTimeoutError(), 'The automation took too long'],
  [new MemoryLimitError(), expect.stringMatching('not enough memory free.*Try again later')],
])('fails a run that is too much, instead of trying it at every sweep, and says why: %s', async (error, reason) => {
  // A rule that reads the new row waits ten seconds, so no sweep of the server's own comes first.
  now = Date.now();
  const id = await automate(ADDED, set('title', '{{page.title}} 2'));
  await addRow({ title: 'One' });
  // Stands in for work that exceeds a limit. It is set after the row was added, because the
  // helpers of this test use the same function.
  const timeOut = vi.spyOn(server.context.database, 'asUser').mockRejectedValue(error);
  now += 60_000;
  // `runsOf` goes through `asUser` too, so the real function has to be back before the result is
  // read, also when the sweep fails.
  await sweep().finally(() => timeOut.mockRestore());
  expect(await runsOf(id)).toMatchObject([{ status: 'failed', error: reason }]);
});

it.each([
  [{ triggers: Array(26).fill(ADDED) }, 'at most 25 triggers'],
  [{ actions: Array(51).fill(set('points', '1')) }, 'at most 50 actions'],
  [{ actions: [set('title', 'x'.repeat(100_000))] }, 'too long'],
])('refuses to start an automation beyond the limits, also through the table interface (%#)', async (parts, reason) => {
  // `parts` replaces the valid triggers or actions, so a single limit is exceeded in each case: 26
  // triggers against 25, or 51 actions against 50.
  await expect(automate(ADDED, set('points', '1'), parts)).rejects.toThrow(reason);
  const id = await automate(ADDED, set('points', '1'));
  // Here a valid automation is already active and is then changed in the table, where the checks
  // of the API route do not come into play.
  const { error } = await anna.client.from('database_automations').update(parts).eq('id', id);
  expect(error?.message).toContain(reason);
});

it('refuses a database’s 51st active automation, and still saves a paused one', async () => {
  // Written straight to the table, which spares fifty requests and brings the database exactly to
  // its limit.
  await query(
    'insert into talvo_mindra.database_automations (database_id, execution_enabled) select $1, true from generate_series(1, 50)',
    [databaseId],
  );
  await expect(automate(ADDED, set('points', '1'))).rejects.toThrow('at most 50 active automations');
  expect(await automate(ADDED, set('points', '1'), { status: 'paused' })).not.toBe('');
});

it('edits many rows in short transactions, and does not repeat the edits of a run that was cut off', async () => {
  // Two full slices and one row more, so the last transaction has a single row.
  const rows = Array(2 * EDIT_SLICE + 1).fill({ title: 'a' });
  await anna.send('POST', '/v1/database-rows', { databaseId, rows });
  const id = await automate({ type: 'recurring', config: { frequency: 'daily' } }, set('title', '{{page.title}}b'));
  // On PostgreSQL the notices of the new rows come a moment after them.
  await server.context.database.catchUp();
  const sizes: number[] = [];
  // Notes how many blocks each commit changes. Commits that touch other tables add a zero, which
  // is filtered out below.
  const stop = server.context.database.onCommit((changes) =>
    sizes.push(changes.filter(({ table }) => table === 'blocks').length),
  );
  now += 1.5 * DAY;
  await server.jobs.drain();
  await server.context.database.catchUp();
  stop();
  expect(sizes.filter(Boolean)).toEqual([EDIT_SLICE, EDIT_SLICE, 1]);

  // Leaves a run behind as if the server had stopped after storing its first slice.
  await server.context.database.asService((sql) =>
    sql.query(
      `insert into talvo_mindra.automation_runs (automation_id, is_scheduled, result) values ($1, true, '{"storedSlices": 1}')`,
      [id],
    ),
  );
  await sweep();
  // It is not known to the reader of such a run which rows were done, so it fails as interrupted
  // and is not started again. A repeat would have made titles of "abb".
  expect(await runsOf(id)).toMatchObject([
    { status: 'succeeded', result: { effects: rows.length } },
    { status: 'failed', error: expect.stringContaining('interrupted') },
  ]);
  expect(await values('title')).toMatchObject(rows.map(() => [{ plain_text: 'ab' }]));
});

it('keeps the hour across a clock change, and the month’s end in a short month', () => {
  const next = (frequency: string, from: string) =>
    nextRunAt(
      {
        trigger_match: 'any',
        triggers: [{ id: '', type: 'recurring', config: { frequency, interval: 1, timezone: 'Europe/Berlin' } }],
      },
      new Date(from),
      new Date(from),
    )?.toISOString();
  // 07:00 UTC is nine o'clock in Berlin in summer time. The clocks go back on 26 October 2025, so
  // nine o'clock a week later is 08:00 UTC.
  expect(next('weekly', '2025-10-20T07:00:00Z')).toBe('2025-10-27T08:00:00.000Z');
  // February 2025 has no 31st, so the run falls on its last day, at the same hour.
  expect(next('monthly', '2025-01-31T08:00:00Z')).toBe('2025-02-28T08:00:00.000Z');
});

it('carries out a run that a restart came between exactly once', async () => {
  // A rule that reads the new row waits ten seconds, so the run is still queued when the server stops.
  now = Date.now();
  const id = await automate(ADDED, { type: 'add_page', config: { properties: { title: '{{page.title}} 2' } } });
  await addRow({ title: 'One' });
  expect(await runsOf(id)).toMatchObject([{ status: 'queued' }]);
  // The run is queued in the database and not just in memory, so it has to survive the stop.
  await server.close();
  now += 60_000;
  server = await start();
  // The restarted server may also look for work by itself. However many sweeps meet, the row gets
  // one added page, which makes two titles.
  await Promise.all([sweep(), sweep()]);
  expect(await runsOf(id)).toMatchObject([{ status: 'succeeded' }]);
  expect(await values('title')).toHaveLength(2);
}, 60_000);
