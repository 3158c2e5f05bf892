/*
 * Tests quick tasks and recordings from the outside, through the HTTP interface of a real test
 * server whose AI providers are mocks. All tests share one server, one data folder and one set of
 * mocks, and keep apart by signing up users of their own. One test closes the server and starts
 * another on the same folder, so `server` must be read anew at each use and not be kept in a
 * constant. The last tests call the repacking and the placing of transcripts directly, without the
 * server.
 */
import { openAsBlob } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { QuickTaskCreation, QuickTaskDatabaseOptions, QuickTaskPreview } from '../../../src/shared/quickTask';
import type { EditorBlock, PageRecord } from '../../../src/shared/records';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { type MockProviders, startMockProviders } from '../ai/testing';
import { plainBlock } from './paragraphs';
import { placeTranscript } from './placeTranscript';
import repackMedia from './repackMedia.worker';
import { writeLiveRecording, writeRepeatingRecording } from './testing';

let providers: MockProviders;
let server: TestServer;
let folder: string;
/**
 * Read with each call of `now`, so a change takes effect at once, also in a server that is already
 * running. It is never set back, so later tests see the shifted time.
 */
let clockAheadMs = 0;
/**
 * Always uses the same data folder, which lets a second server carry on with the accounts, pages
 * and jobs of the first.
 */
const start = () =>
  startTestServer({
    dataDir: join(folder, 'data'),
    settings: providers.settings,
    now: () => new Date(Date.now() + clockAheadMs),
  });

// The order matters: the server's settings need the addresses of the mocks, and its data needs the
// folder.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'capture-'));
  providers = await startMockProviders();
  server = await start();
});
afterAll(async () => {
  await server.close();
  await providers.close();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Without this call a user has no key, and the tests then expect the simple rules or the browser's
 * transcript.
 */
const saveKey = (user: TestUser) =>
  user.send('PUT', '/v1/ai/provider-credentials/openai', { credential: 'sk-for-this-test-only' });
const saveSettings = (user: TestUser, settings: object) =>
  user.client.from('user_settings').upsert({ user_id: user.id, settings }, { onConflict: 'user_id' });
/**
 * A block without text shows as its type, so a page can be compared as a list such as `['audio',
 * 'Transcript', 'Hello there']`.
 */
const textsOf = (blocks: EditorBlock[]) => blocks.map(({ type, children }) => children?.[0]?.text || type);
const blocksOf = (page: { content?: unknown } | undefined): EditorBlock[] => JSON.parse(String(page?.content));

describe('quick tasks', () => {
  // A fixed Wednesday, 10:30 in Berlin. Summer time has not begun yet, so every expected time
  // below is one hour behind the local one.
  const request = { timezone: 'Europe/Berlin', reference_at: '2026-03-11T09:30:00.000Z' };
  const preview = (user: TestUser, body: object) =>
    user.send<QuickTaskPreview>('POST', '/v1/tasks/from-natural-language/preview', { ...request, ...body });
  const create = (user: TestUser, body: object) =>
    user.send<QuickTaskCreation>('POST', '/v1/tasks/from-natural-language', { ...request, ...body });

  it('makes the Tasks database once, with the first task and not with a preview', async () => {
    const user = await server.signUp('tasks@example.com');
    const options = () => user.send<QuickTaskDatabaseOptions>('GET', '/v1/tasks/database-options');
    const { parsed, target_database } = await preview(user, { text: 'Pay rent Friday at 5, urgent' });
    // The id is null and the list of databases stays empty: a preview names its target without
    // making it.
    expect([target_database, await options()]).toEqual([
      { id: null, title: 'Tasks' },
      { databases: [], default_database_id: null },
    ]);

    // Sent at the same time, so that both find no database and compete to make it. The first also
    // shows that `parsed` from the preview counts, and not the text beside it.
    const [rent, milk] = await Promise.all([
      create(user, { text: 'ignored', parsed }),
      create(user, { text: 'Buy milk' }),
    ]);
    // "Friday at 5" is taken as 17:00 on 13 March in Berlin, which is 16:00 UTC.
    expect(rent.task).toMatchObject({
      title: 'Pay rent',
      properties: { due: { start: '2026-03-13T16:00:00.000Z' }, priority: 'priority_high' },
    });
    expect(milk.database).toEqual(rent.database);
    // Its reply was lost, and the person pressed again.
    expect((await create(user, { text: 'ignored', parsed })).task?.id).toBe(rent.task?.id);
    // Here no preview was made, so the `request_id` is what marks the second request as a
    // repetition of the first.
    const unseen = () => create(user, { text: 'Feed the cat', request_id: 'cat' });
    expect((await unseen()).task?.id).toBe((await unseen()).task?.id);
    expect(await options()).toMatchObject({
      databases: [{ is_tasks_template: true }],
      default_database_id: rent.database?.id,
    });
  });

  // The namesake is an ordinary database that the user made. It must not be taken for the Tasks
  // database by its title, so the user is warned of a second one unless the namesake was chosen by
  // its id.
  it('says that a new Tasks database will stand beside one of the same name', async () => {
    const user = await server.signUp('namesake@example.com');
    const { id } = await user.send<PageRecord>('POST', '/v1/pages', { title: 'Tasks', type: 'database' });
    const title = { property_id: 'title', property_name: 'Name', property_type: 'title' };
    await user.send('POST', '/database-schema', { database_id: id, ...title });
    const doubtsOf = async (body: object) => (await preview(user, { text: 'Buy milk', ...body })).preview?.ambiguities;
    expect(await doubtsOf({})).toEqual([expect.stringContaining('new Tasks database')]);
    expect(await doubtsOf({ database_id: id })).toEqual([]);
    expect((await create(user, { text: 'Buy milk' })).database?.id).not.toBe(id);
    // The doubt is gone, because the Tasks database now exists and no new one would be made.
    expect(await doubtsOf({})).toEqual([]);
  });

  it("fills a chosen database by its own columns, and never another user's", async () => {
    const [user, stranger] = [await server.signUp('own@example.com'), await server.signUp('stranger@example.com')];
    const { id } = await user.send<PageRecord>('POST', '/v1/pages', { title: 'Chores', type: 'database' });
    // With two date columns the due date has to find the right one: it belongs in "Deadline",
    // although "Started" comes first.
    for (const [property_id, property_name, property_type] of [
      ['n', 'Chore', 'title'],
      ['s', 'Started', 'date'],
      ['d', 'Deadline', 'date'],
    ]) {
      await user.send('POST', '/database-schema', { database_id: id, property_id, property_name, property_type });
    }
    const body = { text: 'Mow the lawn tomorrow at 3pm, low priority', database_id: id };
    expect((await preview(user, body)).preview?.ambiguities).toEqual([
      expect.stringContaining('no place for the priority'),
    ]);
    const { task } = await create(user, body);
    // Compared in full, so that a value in "Started" or a priority under some invented column
    // would fail the test.
    expect(task?.properties).toEqual({
      n: [expect.objectContaining({ plain_text: 'Mow the lawn' })],
      d: { start: '2026-03-12T14:00:00.000Z', reminder: 'at_time' },
    });
    // With no column to hold it, the priority is kept as a line in the task's page.
    expect(textsOf(blocksOf(task))).toEqual(['Priority: Low']);
    // The stranger gets a Tasks database of their own and no error, although the id in the request
    // belongs to someone else.
    expect((await create(stranger, body)).database).toMatchObject({ title: 'Tasks' });
  });

  // Reminders are told apart by the block they point to, so a copy that shared the original's
  // would lower the count.
  it('gives the copy of a task, and of its whole database, reminders of its own', async () => {
    const user = await server.signUp('copies@example.com');
    const { task, database } = await create(user, { text: 'Stretch every day at 7am' });
    const properties = { ...task?.properties, metadata: { duplicated_from: task?.id } };
    await user.send('POST', '/v1/pages', { type: 'database_row', database_id: database?.id, properties });
    await user.send('POST', '/v1/pages', { type: 'database', properties: { _copyOf: database?.id } });
    const { reminders } = await user.send<{ reminders: { target_block_id: string }[] }>('GET', '/v1/reminders');
    // The task and its copy make two rows; the duplicate of the database holds both again, which
    // makes four.
    expect(new Set(reminders.map((reminder) => reminder.target_block_id)).size).toBe(4);
  });

  it('asks the chosen model when there is a key, and falls back to the rules when its answer is wrong', async () => {
    const user = await server.signUp('model@example.com');
    await saveKey(user);
    await saveSettings(user, { quickTaskProvider: 'openai', quickTaskModel: 'gpt-4o-mini' });
    // The mock picks its answer by a word in the prompt. The German sentence shows that the model
    // is really used, with 08:00 in Berlin becoming 07:00 UTC.
    providers.mock.onMessage('Miete', { content: '{"title": "Miete zahlen", "due": "2026-03-13T08:00"}' });
    // "soonish" is no date, so the whole answer is dropped. The title proves it: "Call the
    // plumber" comes from the rules, where the model had said "Plumber".
    providers.mock.onMessage('plumber', { content: '{"title": "Plumber", "due": "soonish"}' });
    expect((await preview(user, { text: 'Freitag früh Miete zahlen' })).preview).toMatchObject({
      title: 'Miete zahlen',
      due: { start: '2026-03-13T07:00:00.000Z' },
    });
    expect((await preview(user, { text: 'Call the plumber tomorrow at 2pm' })).preview).toMatchObject({
      title: 'Call the plumber',
      ambiguities: [expect.stringContaining('simple rules')],
    });
  });

  it('keeps date, reminder and repeat of a task, whatever a model fails to answer', async () => {
    const user = await server.signUp('repeats@example.com');
    await saveKey(user);
    await saveSettings(user, { quickTaskProvider: 'openai', quickTaskModel: 'gpt-4o-mini' });
    const text = 'Water plants every Monday at 8am, remind me 1 hour before';
    // In turn: a server error, a used-up quota, an empty answer, JSON that breaks off, a title
    // that merely repeats the sentence, and an answer that loses the repeat. All must lead to the
    // same task.
    const answers = [
      { error: { message: 'Overloaded' }, status: 500 },
      { error: { message: 'Quota' }, status: 429 },
      { content: '' },
      { content: '{"title": "Water plants", "due": "2026-' },
      { content: JSON.stringify({ title: text }) },
      { content: '{"title": "Water plants", "due": "2026-03-16T08:00", "reminder": "1_hour_before", "repeat": null}' },
    ];
    for (const answer of answers) {
      // The reset removes the answer of the round before, which would match the same word.
      providers.mock.reset().onMessage('Water', answer);
      // The second argument names the answer in the report, since the loop runs all of them in one
      // test. Day 1 is Monday, here 16 March at 08:00 in Berlin.
      expect((await create(user, { text })).task, JSON.stringify(answer)).toMatchObject({
        title: 'Water plants',
        properties: {
          due: {
            start: '2026-03-16T07:00:00.000Z',
            reminder: '1_hour_before',
            recurrence: 'weekly_on_days',
            recurrence_days_of_week: [1],
          },
        },
      });
    }
  });
});

describe('recordings', () => {
  async function upload(user: TestUser, filePath: string, seconds: number, bytesPerSecond = 4000) {
    // Every upload writes this same file, so uploads must run one after another: a blob from
    // `openAsBlob` can't be read once its file has changed.
    const file = join(folder, 'recording.webm');
    await writeLiveRecording(file, seconds, bytesPerSecond);
    const body = new FormData();
    body.append('media', await openAsBlob(file, { type: 'audio/webm' }), 'a.webm');
    body.append('filePath', filePath);
    // Plain `fetch` gives back the status of a refusal, whereas `user.send` rejects.
    return fetch(`${server.address}/api/recordings/media`, {
      method: 'POST',
      body,
      headers: { Authorization: `Bearer ${user.accessToken}` },
    });
  }
  const announce = (user: TestUser, filePath: string, transcript = '') =>
    user.send<{ page: PageRecord; transcriptionInitiated: boolean }>('POST', '/recordings/uploaded', {
      mode: 'audio',
      fileName: 'a.webm',
      filePath,
      duration: 3,
      transcript,
    });

  it("makes one page for a file, with the user's icon and the browser's transcript when there is no key", async () => {
    const [user, stranger] = [await server.signUp('voice@example.com'), await server.signUp('other@example.com')];
    const path = `${user.id}/a.webm`;
    await saveSettings(user, { recordingPageDefaults: { audio: { icon: '🦜', cover: null } } });
    // The path begins with the owner's id, which is why the stranger is refused. The owner may
    // send the same file twice, as after a lost reply.
    expect([
      (await upload(stranger, path, 1)).status,
      (await upload(user, path, 3)).status,
      (await upload(user, path, 3)).status,
    ]).toEqual([403, 200, 200]);
    await expect(announce(stranger, path)).rejects.toThrow('404');

    // Two announcements at once must end in one page; the ids are compared below.
    const [first, again] = await Promise.all([
      announce(user, path, 'Hello there'),
      announce(user, path, 'Hello there'),
    ]);
    expect(first).toMatchObject({
      transcriptionInitiated: false,
      page: { id: again.page.id, type: 'database_row', properties: { icon: '🦜', audioFilePath: path, duration: 3 } },
    });
    expect(textsOf(blocksOf(first.page))).toEqual(['audio', 'Transcript', 'Hello there']);
  });

  it('transcribes a long recording in parts, after a failure and a restart, and keeps what was typed meanwhile', async () => {
    const user = await server.signUp('long@example.com');
    await saveKey(user);
    // The first attempt fails, so that the job has to be taken up again after the restart.
    providers.routes.set('/v1/audio/transcriptions', () => [500, {}]);
    const path = `${user.id}/long.webm`;
    // 30 seconds of 1,000,000 bytes make about 30 MB, more than the 25 MB allowed for one request
    // below, so the recording must be split.
    await upload(user, path, 30, 1_000_000);
    const { page, transcriptionInitiated } = await announce(user, path, 'rough words');
    expect(transcriptionInitiated).toBe(true);
    // Typed while the transcript is still missing. The finished text must replace "rough words"
    // and leave this note alone.
    await user.send('PUT', `/v1/pages/${page.id}`, { content: [...blocksOf(page), plainBlock('My own note')] });
    await server.jobs.drain();
    await server.close();

    const sizes: number[] = [];
    // `push` returns the new length, so it records the size and numbers the pieces in the order of
    // their arrival: "Piece 1.", then "Piece 2.".
    providers.routes.set('/v1/audio/transcriptions', ({ headers }) => [
      200,
      { text: `Piece ${sizes.push(Number(headers['content-length']))}.` },
    ]);
    // Half an hour ahead, so that the failed job need not be waited for in real time.
    clockAheadMs = 30 * 60_000;
    server = await start();
    await server.jobs.drain();
    // A client for the new server, with the access token from before the restart, which must still
    // be accepted.
    const { data } = await server
      .clientWith(user.accessToken)
      .from('blocks')
      .select('content')
      .eq('id', page.id)
      .single();
    expect(textsOf(blocksOf(data ?? undefined))).toEqual(['audio', 'Transcript', 'Piece 1. Piece 2.', 'My own note']);
    // The header counts the whole form and not just the audio, so the limit holds for the request
    // as it is sent.
    expect(Math.max(...sizes)).toBeLessThan(25_000_000);
  }, 90_000);

  it('hears all of a recording whose last packets stand there twice', async () => {
    const source = join(folder, 'repeating.mp4');
    await writeRepeatingRecording(source, 150);
    const task = { kind: 'audioParts', source, target: join(folder, 'part'), maxBytes: 1_000_000 } as const;
    // The list has exactly one part, and `closeTo` accepts less than 0.005 seconds of difference,
    // so lost packets would show in the length.
    expect(await repackMedia(task)).toEqual([expect.objectContaining({ seconds: expect.closeTo(3.2) })]);
  });

  // In the first case the live words no longer stand on the page as they were, so the user's
  // version stays and the final text gets a heading of its own. In the second there was nothing to
  // replace.
  it.each([
    [
      'a live transcript that was corrected',
      'rough words',
      ['tough words'],
      ['tough words', 'Full transcript', 'Final.'],
    ],
    ['a page without a live transcript', '', ['Notes'], ['Notes', 'Transcript', 'Final.']],
  ])('adds the transcript below %s', (_name, live, typed, expected) => {
    expect(
      textsOf(
        placeTranscript(
          typed.map((text) => plainBlock(text)),
          live,
          'Final.',
        ),
      ),
    ).toEqual(expected);
  });
});
