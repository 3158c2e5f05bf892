/*
 * Checks how pages are saved, created, moved, listed and deleted by sending requests to a test
 * server and comparing the replies with what a later read gives back. Server and users are shared,
 * so pages pile up between tests; those that compare whole lists sign up a user of their own. The
 * usual path is to create a page, change it one or more times and load it again with its child
 * rows. Some tests also write through the client of the hosted backend's protocol, listen to the
 * database's changes and commits, or call updatePage directly, to reach moments that a plain
 * request does not show.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { parseBlockList } from '../../../src/shared/blockContent';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord } from '../../../src/shared/json';
import { mergePageChildrenIntoContent, toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, JsonRecord, PageRecord } from '../../../src/shared/records';
import { textDigest } from '../../../src/shared/textDigest';
import { runsToText } from '../../../src/shared/textRuns';
import { extractTitle } from '../../../src/shared/titles';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { readSave, updatePage } from './savePage';

/**
 * Assigned once before the tests run. The helpers below read anna when they are called, not when
 * they are defined, so they work although they are declared before she has signed up.
 */
let server: TestServer;
let anna: TestUser;
let ben: TestUser;

// The second argument gives the start of the server and both sign-ups up to 60 seconds, in place
// of the runner's usual limit for a hook.
beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
}, 60_000);
afterAll(() => server.close());

/**
 * The type of the answer is taken on trust from the caller and not checked at run time. Tests that
 * expect a refusal call user.api instead, which hands back the response with its status.
 */
const send = <Answer = PageRecord>(method: string, path: string, body?: unknown, user = anna) =>
  user.send<Answer>(method, path, body);
const create = (fields: object, user = anna) => send('POST', '/v1/pages', fields, user);
/**
 * Sends as anna, whoever created the page. Tests with another user have to call send with that
 * user themselves; the same goes for load.
 */
const change = (page: { id: string }, patch: object) => send('PUT', `/v1/pages/${page.id}`, patch);
const load = (page: { id: string }) => send('GET', `/v1/pages/${page.id}?include=children`);
const list = (query: string, user = anna) => send<PageRecord[]>('GET', `/v1/pages?${query}`, undefined, user);

describe('saving a page', () => {
  it('lays properties and metadata over the stored ones key by key', async () => {
    const page = await create({ title: 'Plan', icon: '🌱', properties: { small_text: true }, content: '[{"id":"a"}]' });
    await change(page, { properties: { is_favorite: true } });
    await change(page, { metadata: { last_opened_at: '2026-01-01T00:00:00Z' } });
    const saved = await change(page, { title: 'Better plan', icon: null });

    // The last change sent icon: null, and the icon is still there. A bare null does not count as
    // removing it; that takes the page_chrome_action with 'remove' further down.
    expect(saved).toMatchObject({ title: 'Better plan', icon: '🌱', content: '[{"id":"a"}]' });
    expect(saved.properties).toMatchObject({ small_text: true, is_favorite: true, icon: '🌱' });
    // is_favorite was written to properties, yet it also shows in metadata: the reply flattens the
    // properties into it. The next test depends on this.
    expect(saved.metadata).toMatchObject({ last_opened_at: '2026-01-01T00:00:00Z', is_favorite: true });
    expect(Date.parse(saved.updated_at)).toBeGreaterThan(Date.parse(page.updated_at));

    const removed = await change(page, { page_chrome_action: { icon: 'remove' } });
    expect(removed.icon).toBeNull();
  });

  it('does not store the flattened metadata of a reply as a second truth', async () => {
    const page = await create({ title: 'Plan', properties: { is_favorite: true } });
    // This sends the metadata of a reply straight back, as an editor may do, including the
    // flattened is_favorite: true. Were that stored as metadata of its own, it would hide the
    // false that is written to properties next, and the reply would still say true.
    await change(page, { metadata: { ...page.metadata, cover: { type: 'color', value: '#fff' } } });
    const saved = await change(page, { properties: { is_favorite: false } });
    expect(saved.metadata).toMatchObject({ is_favorite: false, cover: { value: '#fff' } });
  });

  it('refuses a change that was made on an older revision', async () => {
    const page = await create({ title: 'Plan' });
    const first = await change(page, { title: 'One', expected_updated_at: page.updated_at });
    const late = await anna.api(`/v1/pages/${page.id}`, {
      method: 'PUT',
      body: { title: 'Two', expected_updated_at: page.updated_at },
    });
    expect(late.status).toBe(409);
    expect(await late.json()).toMatchObject({ code: 'block_update_conflict' });
    // The same outdated save again, now with conflict=reply in the Prefer header. The conflict
    // then arrives with status 200 and is told apart by the code in the body alone, so a caller
    // that uses this header must look at the code.
    const quiet = await anna.api(`/v1/pages/${page.id}`, {
      method: 'PUT',
      headers: { Prefer: 'return=minimal, conflict=reply' },
      body: { title: 'Two', expected_updated_at: page.updated_at },
    });
    expect([quiet.status, await quiet.json()]).toEqual([200, { code: 'block_update_conflict' }]);
    expect((await load(page)).title).toBe('One');
    // Neither refused save has made a new revision, so the one of the first change is still the
    // current one and can serve as the base of another save.
    await change(page, { title: 'Two', expected_updated_at: first.updated_at });
  });

  it('takes the last text of a closing window before or after the save that was running, but not over that of others', async () => {
    const put = async (id: string, body: JsonRecord) =>
      (await anna.api(`/v1/pages/${id}`, { method: 'PUT', body })).status;
    // Both orders of arrival are played through. If the running save lands first, the last one
    // finds a newer revision than it expects, but the stored text matches a digest it brought
    // along. If the last one lands first, the running save is outdated and has no digest to excuse
    // it, so it gets 409.
    for (const runningIsFirst of [true, false]) {
      const { id, updated_at } = await create({ title: 'Plan' });
      const running = { content: '["one"]', expected_updated_at: updated_at };
      // expected_texts lists digests of texts that this window has sent itself. Finding one of
      // them stored means that nobody else has written in between, so the save may go ahead
      // despite its old expected_updated_at.
      const last = { ...running, content: '["one more"]', expected_texts: [textDigest(running.content)] };
      if (runningIsFirst) expect(await put(id, running)).toBe(200);
      expect(await put(id, last)).toBe(200);
      if (!runningIsFirst) expect(await put(id, running)).toBe(409);
      expect((await load({ id })).content).toBe(last.content);
      // Now the stored text is neither at the expected revision nor one whose digest the window
      // knows, so the very same request that passed before has to be refused.
      await change({ id }, { content: '["of others"]' });
      expect(await put(id, last)).toBe(409);
    }
  });

  it.each([
    ['another line', ['one', 'two', 'end'], ['one', 'two of others', 'end'], ['one more', 'two of others', 'end']],
    ['the same line', ['one', 'two', 'end'], ['Number one', 'two', 'end'], ['Number one more', 'two', 'end']],
    [
      'the same word, which is then the later one',
      ['once', 'two', 'end'],
      ['three', 'two', 'end'],
      ['one more', 'two', 'end'],
    ],
    [
      'a line that the window added',
      ['two', 'end'],
      ['one', 'two of others', 'end'],
      ['one more', 'two of others', 'end'],
    ],
    [
      'a line that the window changed, by removing it',
      ['one', 'two', 'end'],
      ['two', 'end'],
      ['one more', 'two', 'end'],
    ],
    ['lines, by adding and removing some', ['one', 'two', 'end'], ['new', 'one', 'end'], ['new', 'one more', 'end']],
  ])('lays the last text of a closing window together with that of others, who changed %s', async (_what, ...texts) => {
    // Gives a line the same id in all versions of the text, whatever its words have become. 'two
    // of others' is found by its 'two', while 'once', 'three', 'Number one' and 'one more' hold
    // none of the key words and fall back to 'one', so they all count as versions of one block.
    const ids = new Map<string, string>();
    const idOf = (text: string) => {
      const line = /two|end|new/.exec(text)?.[0] ?? 'one';
      return ids.get(line) ?? ids.set(line, crypto.randomUUID()).get(line);
    };
    const line = (text: string) => ({ id: idOf(text), type: 'paragraph', children: [{ text }] });
    // The three lists of a case are the text that both sides started from, what the others made of
    // it, and the joined result. The closing window's own text is the same in all cases: 'one
    // more', 'two', 'end'.
    const [common, others, expected] = texts.map((lines) => lines.map(line));
    const page = await create({ title: 'Plan', content: JSON.stringify(common) });
    await change(page, { content: JSON.stringify(others) });
    const own = ['one more', 'two', 'end'].map(line);
    const upsert = [{ id: idOf('one'), type: 'paragraph', properties: { children: [{ text: 'one more' }] } }];
    // expected_updated_at is outdated by the change of the others just above, so the save can
    // succeed only by joining. text_base supplies what that needs: the common text first, then the
    // text that the window has already sent, which is empty here.
    await change(page, {
      content: JSON.stringify(own),
      expected_updated_at: page.updated_at,
      text_base: [common, []],
      block_changes: { upsert, remove: [] },
    });
    // The window also upserted a row for its first line, with the words 'one more'. Merging the
    // rows into the text before comparing covers both places: in the case of 'Number one', a row
    // left at 'one more' must not win over the joined 'Number one more'.
    const stored = await load(page);
    const { content } = mergePageChildrenIntoContent(stored, stored.children as BlockRecord[]);
    const shown = parseBlockList(content).map((one) => runsToText(asRecord(one).children));
    expect(shown).toEqual(expected?.map(({ children }) => runsToText(children)));
  });

  it('keeps the last words of several windows that close at once', async () => {
    const lines = (...texts: string[]) =>
      texts.map((text, index) => ({ id: `last-${index}`, type: 'paragraph', children: [{ text }] }));
    const common = lines('one', 'two', 'three', 'four');
    const { id, updated_at } = await create({ title: 'Plan', content: JSON.stringify(common) });
    // Builds a window that changed a single line: for 'two more' the lines are 'one', 'two more',
    // 'three', 'four', since only 'two' is a beginning of the new text.
    const close = (text: string) =>
      change(
        { id },
        {
          content: JSON.stringify(
            lines(...['one', 'two', 'three', 'four'].map((line) => (text.startsWith(line) ? text : line))),
          ),
          expected_updated_at: updated_at,
          text_base: [common, []],
        },
      );
    const last = ['one more', 'two more', 'three more', 'four more'];
    // All four saves name the same revision, so at most one of them can find it current. The
    // others have to be joined with what was stored meanwhile, and no window may put back the old
    // words of the three lines it did not touch.
    await Promise.all(last.map(close));
    expect(parseBlockList((await load({ id })).content).map((one) => runsToText(asRecord(one).children))).toEqual(last);
  });

  it('knows the words that a closing window has saved before its last text', async () => {
    const lines = (...texts: string[]) =>
      texts.map((text, index) => ({ id: `line-${index}`, type: 'paragraph', children: [{ text }] }));
    const common = lines('Plan', 'end');
    const sent = lines('Plan one two', 'end', 'buy milk');
    const { id, updated_at } = await create({ title: 'Plan', content: JSON.stringify(common) });
    await change({ id }, { content: JSON.stringify(sent) });
    await change({ id }, { content: JSON.stringify(lines('Plan one two', 'the end', 'buy some milk')) });
    const content = JSON.stringify(lines('Plan one too', 'end', 'buy milk'));
    // The second entry of text_base tells which stored words are the window's own. Compared with
    // sent, the window changed 'two' to 'too' and nothing else, while the others made 'the end'
    // and 'buy some milk'. With the common text alone, 'one two' and 'buy milk' would look like
    // words of somebody else or like new ones.
    await change({ id }, { content, expected_updated_at: updated_at, text_base: [common, sent] });
    const texts = parseBlockList((await load({ id })).content).map((one) => runsToText(asRecord(one).children));
    expect(texts).toEqual(['Plan one too', 'the end', 'buy some milk']);
  });

  // Ids follow the position, so the first text of any call belongs to the block named-0. Texts
  // made by separate calls can therefore be compared block by block.
  const lines = (...texts: string[]) =>
    texts.map((text, index) => ({ id: `named-${index}`, type: 'paragraph', children: [{ text }] }));
  // Saves a text under a name made of a window and its running number, such as ['a', 1]; from is
  // the name of the text it was made from, or null. The fields in more are spread last and so can
  // add to the body or replace parts of it. The raw response is returned because many callers
  // expect a 409.
  const saveAs = (page: { id: string }, save: unknown, from: unknown, texts: string[], more: JsonRecord = {}) => {
    const body = { content: JSON.stringify(lines(...texts)), save, text_from: from, ...more };
    return anna.api(`/v1/pages/${page.id}`, { method: 'PUT', body });
  };
  const textsOf = async (page: { id: string }) =>
    parseBlockList((await load(page)).content).map((one) => runsToText(asRecord(one).children));

  it('stores a named text once, on top of the one that it was made from, or of an earlier one of its window', async () => {
    const page = await create({ title: 'Plan', content: JSON.stringify(lines('one')) });
    const statuses = [];
    for (const [save, from, text] of [
      [['a', 1], null, 'one two'],
      // Its answer got lost.
      [['a', 2], null, 'one three'],
      [['b', 1], ['a', 2], 'one four'],
      // Late, and not knowing of the others.
      [['a', 1], null, 'one two'],
      [['a', 3], ['a', 2], 'one five'],
      // It has written more, which the restored backup of the page lacks.
      [['b', 9], ['b', 8], 'one six'],
    ] as const) {
      statuses.push((await saveAs(page, save, from, [text])).status);
    }
    // The second save passes without a base, since the stored text is an earlier one of its own
    // window. The fourth and fifth fail because b has written since: the text of ['a', 2] is no
    // longer the stored one. The sixth comes from window b itself, but builds on ['b', 8] while
    // the page stands at ['b', 1], so words in between would be missing.
    expect([statuses, await textsOf(page)]).toEqual([[200, 200, 200, 409, 409, 409], ['one four']]);
    // The names are kept with the newest first and one entry for a window: ['a', 2] has taken the
    // place of ['a', 1], and the refused saves have left no trace.
    const { saves, title } = await load(page);
    expect([saves, title]).toEqual([
      [
        ['b', 1],
        ['a', 2],
      ],
      'Plan',
    ]);
    await change(page, { title: 'Plan B' });
    // A save whose name is already stored is answered with success but not carried out again. That
    // shows in the title: the repeated request still says 'Plan', and the later 'Plan B' stays.
    const again = await saveAs(page, ['b', 1], ['a', 2], ['one four'], { title: 'Plan' });
    expect([again.status, (await again.json()).saves, (await load(page)).title]).toEqual([200, saves, 'Plan B']);
  });

  it.each<[string, (page: PageRecord) => Promise<unknown>]>([
    ['the REST API', (page) => change(page, { content: JSON.stringify(lines('new')) })],
    [
      "the hosted backend's protocol",
      async ({ id }) =>
        anna.client
          .from('blocks')
          .update({ content: JSON.stringify(lines('new')) })
          .eq('id', id),
    ],
    ['a template', (page) => send('POST', `/v1/templates/template-weekly-planner/apply/${page.id}`)],
  ])('names a text that was written through %s, so that no open window overwrites it', async (_way, write) => {
    const page = await create({ title: 'Plan', content: JSON.stringify(lines('old')) });
    await saveAs(page, ['a', 1], null, ['old']);
    await write(page);
    const { saves } = await load(page);
    // A writer that gives no name gets an entry with an empty window and a number, placed before
    // those of the windows. The entry of window a remains, but it no longer stands for the current
    // text.
    expect(saves).toEqual([
      ['', expect.any(Number)],
      ['a', 1],
    ]);
    // The base ['a', 1] is not the newest name any more, so the window gets a conflict instead of
    // replacing the text that was written without a name.
    expect((await saveAs(page, ['a', 2], ['a', 1], ['typed'])).status).toBe(409);
    // A change that leaves the text alone must not touch the names, or open windows would meet
    // conflicts over a mere new title.
    await change(page, { title: 'Plan B' });
    expect((await load(page)).saves).toEqual(saves);
  });

  it('lays the last text of a closing window together with that of others, and knows its own earlier words', async () => {
    const [common, sent, last] = [
      ['Plan', 'end'],
      ['Plan one two', 'end'],
      ['Plan one too', 'end'],
    ];
    const page = await create({ title: 'Plan', content: JSON.stringify(lines(...common)) });
    await saveAs(page, ['a', 4], null, sent);
    await saveAs(page, ['b', 1], ['a', 4], ['Plan one two', 'the end']);
    // sent_saves gives the number under which the sent text was saved, here 4, so that ['a', 4]
    // can be recognised as the window's own even though the save names no base. The result takes
    // 'Plan one too' from a and 'the end' from b.
    const more = { text_base: [lines(...common), lines(...sent)], sent_saves: [4] };
    const reply = await (await saveAs(page, ['a', 5], null, last, more)).json();
    expect(await textsOf(page)).toEqual(['Plan one too', 'the end']);
    // The window may still be there, and must not take this for its own text.
    expect(reply.saves.slice(0, 2)).toEqual([
      ['', expect.any(Number)],
      ['a', 5],
    ]);
  });

  it('puts the last words of a closing window below the later ones where they had waited for longer', async () => {
    const common = ['Meet on Monday', 'end'];
    const page = await create({ title: 'Plan', content: JSON.stringify(lines(...common)) });
    await saveAs(page, ['b', 1], null, ['Meet on Friday', 'the end']);
    // The closing window's line has waited for 60_000, while b saved 'Meet on Friday' a moment
    // ago, so b's words are the later ones. They stay in place and the older 'Meet on Sunday' goes
    // on a line below instead of being lost. 'the end' stays because window a did not change that
    // line.
    const more = { text_base: [lines(...common)], text_waited: { 'named-0': 60_000 } };
    await saveAs(page, ['a', 1], null, ['Meet on Sunday', 'end'], more);
    expect(await textsOf(page)).toEqual(['Meet on Friday', 'Meet on Sunday', 'the end']);
  });

  // A case lists what was typed, the text it was typed over, the texts already sent, what is
  // stored now and what should be kept. 'Milk and eggs' over 'Milk' adds ' and eggs', which put on
  // the stored 'Oat Milk' gives 'Oat Milk and eggs'. If the stored text is among those already
  // sent, it is the writer's own, so 'Milk' may simply replace 'Milk, eggs'.
  it.each<[string, typed: string, from: string, sent: string[], stored: string, kept: string]>([
    ['nobody else was there', 'Milk, eggs', 'Milk', [], 'Milk', 'Milk, eggs'],
    ['somebody else wrote more', 'Milk and eggs', 'Milk', [], 'Oat Milk', 'Oat Milk and eggs'],
    ['its answer got lost', 'Milk', 'Milk', ['Milk, eggs'], 'Milk, eggs', 'Milk'],
    ['its answer got lost after they were joined', '2027 call', '2027', ['2027 call'], 'monday call', 'monday call'],
    ['a request arrives twice, and somebody else wrote in between', 'Oat Milk', 'Milk', [], 'Oat Milk 2', 'Oat Milk 2'],
    ['somebody else gave it a new name, too', 'Recipes', 'Books', [], 'Films', 'Films Recipes'],
    ['the page got its first name', 'Milk', '', [], 'New Page', 'Milk'],
    ['it holds a character that is not stored', 'Milk\0 and eggs', 'Milk', [], 'Oat Milk', 'Oat Milk and eggs'],
    ['a text is too long to be joined', 'Milk', 'M', [], 'x'.repeat(5001), 'Milk'],
  ])('keeps the words of both in a short text when %s', async (_when, typed, from, sent, stored, kept) => {
    // The same words are stored as the title, the description and a property of the page's
    // metadata, so that one save per case checks all three places.
    const page = await create({ title: stored, properties: { description: stored }, metadata: { prop_1: stored } });
    // typed_over describes each field by its own base and sent texts. The entry for icon is a
    // plain string on purpose: a malformed one must neither fail the save nor disturb the other
    // fields.
    const saved = await change(page, {
      title: typed,
      metadata: { title: typed, prop_1: typed },
      properties: { description: typed },
      typed_over: { title: { from, sent }, description: { from, sent }, prop_1: { from, sent }, icon: 'no record' },
    });
    expect(saved).toMatchObject({ title: kept, properties: { description: kept }, metadata: { prop_1: kept } });
  });

  it('keeps later changes of a name and of properties that were edited before them, and says so', async () => {
    const page = await create({ title: 'Trip', metadata: { day: '2027-01-04', cost: 9 } });
    // This is the later change. It touches the title and the day but leaves the cost at 9, so the
    // save below meets two fields that have moved on and one that has not.
    await change(page, { title: 'Journey', metadata: { title: 'Journey', day: '2027-01-05' } });
    const waited = 60_000;
    // An edit that waited for 60_000 is older than the change just made. Title and day therefore
    // keep their stored values and are named in overtaken, while cost still has the value listed
    // in was and becomes 10. Without waited, a differing title would be joined with the stored
    // one, as in the cases above.
    const saved = await change(page, {
      title: 'Tour',
      metadata: { title: 'Tour', day: '2027-01-06', cost: 10 },
      typed_over: {
        title: { from: 'Trip', sent: [], waited },
        day: { was: ['2027-01-04'], waited },
        cost: { was: [9], waited },
      },
    });
    const kept = { title: 'Journey', metadata: { title: 'Journey', day: '2027-01-05', cost: 10 } };
    expect(saved).toMatchObject({ ...kept, overtaken: ['title', 'day'] });
    expect(await load(page)).toMatchObject({ ...kept, changed_ms_ago: expect.any(Number) });
  });

  it.each([
    ['icon', '🌳', '🌲', '🌵'],
    ['cover', { type: 'color', value: 'red' }, { type: 'color', value: 'green' }, { type: 'color', value: 'blue' }],
  ])('keeps a later %s, also when the earlier one that waited takes it away', async (part, first, later, earlier) => {
    const page = await create({ title: 'Trip', properties: { [part]: first } });
    // Sends a choice in all the places where it can stand: an icon goes to the top level and to
    // metadata as well, a cover to properties alone. A null value turns the action into 'remove',
    // without which the null would not take an icon away.
    const choose = (value: unknown, origin?: object) =>
      change(page, {
        ...(part === 'icon' && { icon: value, metadata: { icon: value } }),
        properties: { [part]: value },
        page_chrome_action: { [part]: value ? 'set' : 'remove' },
        ...(origin && { typed_over: { [part]: origin } }),
      });
    const waited = { was: [first], waited: 60_000 };
    // The edit has waited, but the stored value is still the one listed in was, so nothing has
    // overtaken it.
    expect(await choose(later, waited)).not.toHaveProperty('overtaken');
    // The stored value is now later, which was does not list. Both another value and a removal
    // must lose to it, and the reply gives the kept value so that the window can show it.
    for (const value of [earlier, null]) {
      expect(await choose(value, waited)).toMatchObject({ [part]: later, overtaken: [part] });
    }
    // Having waited is no reason to refuse by itself: as soon as was names the value that is
    // really stored, the removal goes through.
    expect(await choose(null, { ...waited, was: [later] })).toMatchObject({ [part]: null });
  });

  it('keeps the properties that two windows define or remove in a page at the same time', async () => {
    const [text, date, email] = [{ type: 'text' }, { type: 'date' }, { type: 'email' }];
    const from = { way: text, day: date };
    const page = await create({ title: 'Trip', metadata: { _properties: from } });
    const define = (_properties: object) =>
      change(page, { metadata: { _properties }, typed_over: { _properties: { from, sent: [] } } });
    // The first window removes way and adds mail. The second starts from the same base and still
    // sends way, but unchanged, so this must not bring it back. Its new name for day and its added
    // fax are laid over the result, and mail survives although the second window does not know of
    // it.
    await define({ day: date, mail: email });
    const saved = await define({ way: text, day: { ...date, name: 'Day' }, fax: text });
    expect(saved.metadata?._properties).toEqual({ day: { ...date, name: 'Day' }, mail: email, fax: text });
  });

  it('stores the title of a row where its database keeps it', async () => {
    const database = await create({ title: 'Books', type: 'database' });
    const property = { property_id: 'name', property_name: 'Name', property_type: 'title', property_position: 0 };
    await send('POST', '/database-schema/', { database_id: database.id, ...property });
    const name = [{ text: { content: 'Oat Milk' } }];
    const place = { type: 'database_row', database_id: database.id, parent_id: database.id };
    const row = await create({ ...place, properties: { name } });
    // The row keeps its title in the property called name, not under title. The stored 'Oat Milk'
    // has to be read from there for the joining, and 'Oat Milk, eggs' written back there;
    // otherwise the title of the reply and the cell of the table would differ.
    const saved = await change(row, { title: 'Milk, eggs', typed_over: { title: { from: 'Milk', sent: [] } } });
    expect([saved.title, runsToText(saved.properties.name)]).toEqual(['Oat Milk, eggs', 'Oat Milk, eggs']);
  });

  it('stores the text and the block rows together, or neither', async () => {
    const page = await create({ title: 'Plan' });
    const row = (id: string, text: string) => ({ id, type: 'paragraph', properties: { children: [{ text }] } });
    await change(page, {
      content: '["one"]',
      block_changes: { upsert: [row('a', 'base'), row('b', 'old')], remove: [] },
    });
    const patch = { content: '["two"]', block_changes: { upsert: [row('a', 'more'), row('c', 'new')], remove: ['b'] } };
    // The unknown parent makes the whole request fail with 404. Neither the new text nor the
    // upserts and the removal may remain from it, which the next read checks before the same patch
    // is sent with nothing wrong in it.
    const refused = { ...patch, parent_id: 'nowhere' };
    expect((await anna.api(`/v1/pages/${page.id}`, { method: 'PUT', body: refused })).status).toBe(404);
    expect(await load(page)).toMatchObject({ content: '["one"]', children: [row('a', 'base'), row('b', 'old')] });
    await change(page, patch);
    expect(await load(page)).toMatchObject({ content: '["two"]', children: [row('a', 'more'), row('c', 'new')] });
  });

  it.each<[string, (id: string, content: string) => PromiseLike<unknown>]>([
    ['the REST API', (id, content) => change({ id }, { content })],
    ["the hosted backend's protocol", (id, content) => anna.client.from('blocks').update({ content }).eq('id', id)],
  ])('lets the rows of blocks follow a text that is written alone through %s', async (_way, write) => {
    const block = (id: string, text: string, more = {}) => ({ id, type: 'paragraph', children: [{ text }], ...more });
    // Turns a block of the text into the form of its stored row: id and type stay outside, the
    // rest, children among it, moves into properties.
    const row = ({ id, type, children, ...properties }: ReturnType<typeof block>) => ({
      ...{ id, type, properties: { ...properties, children } },
    });
    const ids = Array.from({ length: 4 }, () => crypto.randomUUID()) as [string, string, string, string];
    // The four blocks stand for the cases that a written text can meet: unchanged, changed, left
    // out, and stored as a row without being in the text at all.
    const [same, changed, removed, besideText] = ids;
    const text = [block(same, 'one'), block(changed, 'two'), block(removed, 'three')];
    const page = await create({ title: 'Plan' });
    // Nobody who writes the text knows of newer words in its rows, or of a block that it lacks.
    const upsert = [row(block(same, 'newer')), row(block(changed, 'two')), row(block(removed, 'three'))];
    upsert.push(row(block(besideText, 'more')));
    await change(page, { content: JSON.stringify(text), block_changes: { upsert, remove: [] } });
    const link = block(changed, 'new', { type: 'embed', url: 'https://example.org' });
    await write(page.id, JSON.stringify([text[0], link]));
    // The text still says 'one' for the first block as it did before, so its row keeps the newer
    // words. The changed block takes over type, url and words from the text, the row of the block
    // that was left out is gone, and the one that the text did not hold before stays.
    const rows = [row(block(same, 'newer')), row(link), row(block(besideText, 'more'))];
    const { children } = await load(page);
    expect(children).toHaveLength(3);
    expect(children).toEqual(expect.arrayContaining(rows.map((one) => expect.objectContaining(one))));
    // A text that is no list of blocks, or an empty list, says nothing about single blocks.
    // Reading it as a removal of all of them would lose three rows here.
    await write(page.id, 'plain text');
    await write(page.id, '[]');
    expect((await load(page)).children).toHaveLength(3);
  });

  it('gives a window that reads the text of a long paste all of its rows as well', async () => {
    const page = await create({ title: 'Plan' });
    const upsert = Array.from({ length: 1000 }, (_, index) => ({ id: `line-${index}`, type: 'text', properties: {} }));
    // Resolves as soon as the database reports the first of the pasted rows, and stops listening
    // at that moment. The test thereby learns when the save has become visible without waiting for
    // its reply.
    const textSaved = new Promise<void>((resolve) => {
      const stop = server.context.database.onChange(({ record }) => record?.id === 'line-0' && resolve(stop()));
    });
    const pasting = change(page, { content: upsert, block_changes: { upsert, remove: [] } });
    await textSaved;
    // This read happens before the pasting request is awaited. Whoever can see the pasted text
    // must get all 1000 rows, not just those that were written first.
    const { children } = await load(page);
    await pasting;
    expect(children).toHaveLength(1000);
  });

  it('changes and removes many blocks at once, with all that belongs to them and nothing else', async () => {
    const [page, other] = [await create({ title: 'Plan' }), await create({ title: 'Other' })];
    const rows = (word: string) =>
      Array.from({ length: 150 }, (_, index) => ({ id: `many-${index}`, type: 'text', properties: { word } }));
    const foreign = { id: 'elsewhere', type: 'text', properties: { word: 'kept' } };
    await change(other, { block_changes: { upsert: [foreign], remove: [] } });
    // Stores 149 of the 150 rows, all but many-0. The next save then has to insert one and update
    // the others in the same request, and it also names a block of the other page, which must keep
    // its word 'kept'.
    await change(page, { block_changes: { upsert: rows('old').slice(1), remove: [] } });
    await change(page, { block_changes: { upsert: [...rows('new'), { ...foreign, properties: {} }], remove: [] } });
    const { children } = await load(page);
    expect(children?.map(({ properties }) => properties.word)).toEqual(rows('new').map(() => 'new'));

    const below = { id: 'below', type: 'text', parent_id: 'many-7', properties: {} };
    expect((await anna.client.from('blocks').insert(below)).error).toBeNull();
    const link = { source_block_id: 'many-8', instance_block_id: 'elsewhere' };
    expect((await anna.client.from('synced_blocks').insert(link)).error).toBeNull();
    const gone: unknown[] = [];
    // Collects the deletions of any table, so that rows which disappear along with the blocks are
    // counted too.
    const stop = server.context.database.onChange(({ type, old }) => type === 'DELETE' && gone.push(old?.id));
    await change(page, { block_changes: { upsert: [], remove: [...rows('').map(({ id }) => id), foreign.id] } });
    // 152 are the 150 blocks, the block below many-7 and the link whose source is many-8. The
    // foreign block is in the list to be removed as well, but belongs to another page and must not
    // be counted. The number is polled because the reports may come later than the reply.
    await expect.poll(() => gone.length).toBe(152);
    stop();
    expect(await load(page)).toMatchObject({ children: [] });
    expect((await load(other)).children).toMatchObject([foreign]);
    expect((await anna.client.from('blocks').select().eq('id', 'below')).data).toEqual([]);
    expect((await anna.client.from('synced_blocks').select()).data).toEqual([]);
  });

  it('brings an edit of a synced block to the texts of all its copies, a few pages at a time', async () => {
    // copy-0 is the origin, and the other copies point to it through synced_from. The line inside
    // has the same id in all of them.
    const copy = (index: number, text: string) => ({
      id: `copy-${index}`,
      type: 'synced_block',
      properties: {
        children: [{ id: 'line', type: 'paragraph', children: [{ text }] }],
        ...(index > 0 && { synced_from: 'copy-0' }),
      },
    });
    const pages: PageRecord[] = [];
    for (let index = 0; index < 12; index += 1) {
      const page = await create({ title: 'Copy', content: [copy(index, 'old')] });
      await change(page, { block_changes: { upsert: [copy(index, 'old')], remove: [] } });
      pages.push(page);
    }
    const written: number[] = [];
    // Notes for each commit how many pages it wrote. The limit of fewer than 6 asserted below
    // means that the 11 other pages cannot be written in one commit, but take at least three.
    const stop = server.context.database.onCommit((changes) =>
      written.push(changes.filter(({ record }) => record?.type === 'page').length),
    );
    await change(pages[0] ?? expect.unreachable(), { block_changes: { upsert: [copy(0, 'new')], remove: [] } });
    // The copies are compared only after the database has caught up, as their texts are not part
    // of the reply to the edit.
    await server.context.database.catchUp();
    stop();
    expect(Math.max(...written)).toBeLessThan(6);
    for (const page of pages.slice(1)) expect(JSON.stringify((await load(page)).content)).toContain('new');

    // Scripts write the text alone.
    const { type, properties } = copy(3, 'newest');
    const text = [{ id: 'copy-3', type, properties, children: properties.children }];
    // This time the edit starts from a copy instead of the origin, and comes as text without
    // block_changes. All twelve pages have to follow, the origin among them.
    await change(pages[3] ?? expect.unreachable(), { content: JSON.stringify(text) });
    await server.context.database.catchUp();
    for (const page of pages) expect(JSON.stringify((await load(page)).content)).toContain('newest');
  });

  it('takes the first block below a page for no change of the page itself', async () => {
    const page = await create({ title: 'Plan' });
    // has_children is set on the page's own row, yet the revision that the editor holds must stay
    // valid: the save after it still names the updated_at of the creation.
    const { data } = await anna.client.from('blocks').update({ has_children: true }).eq('id', page.id).select();
    expect(data).toMatchObject([{ has_children: true }]);
    await change(page, { title: 'Better plan', expected_updated_at: page.updated_at });
  });

  it('keeps one version for changes of one kind in a row, and none for opening the page', async () => {
    const page = await create({ title: 'Plan' });
    for (const text of ['a', 'b', 'c']) await change(page, { content: JSON.stringify([{ id: text }]) });
    await change(page, { metadata: { last_opened_at: '2026-01-01T00:00:00Z' } });
    const { metadata } = await change(page, { title: 'Renamed' });
    // The newest version comes first, and there are exactly two: the three changes of the content
    // share one, the opening has made none, and the new title begins another because it is a
    // change of a different kind.
    expect(metadata.version_history).toMatchObject([
      { changed_fields: ['title'], edited_by: 'anna@example.com' },
      { changed_fields: ['content'] },
    ]);
  });

  it.each(['page', 'database_row'])('keeps the time of the last edit when a %s is opened', async (type) => {
    const user = await server.signUp(`${type}-reader@example.com`);
    const base = await create({ title: 'Base', type: 'database' }, user);
    const place = type === 'page' ? { parent_id: base.id } : { database_id: base.id };
    const page = await create({ title: 'Plan', type, icon: '🌱', ...place }, user);
    const save = (patch: object) => send('PUT', `/v1/pages/${page.id}`, patch, user);
    const opened = await save({ metadata: { last_opened_at: '2026-01-01T00:00:00Z' } });
    expect(opened.metadata).toMatchObject({ last_opened_at: '2026-01-01T00:00:00Z' });
    expect(opened.updated_at).toBe(page.updated_at);
    // An opening that arrives together with a real edit counts as an edit. Ignoring the time
    // whenever last_opened_at is present would hide the new title from whoever compares revisions.
    const edited = await save({ title: 'Better plan', metadata: { last_opened_at: '2026-01-02T00:00:00Z' } });
    expect(Date.parse(edited.updated_at)).toBeGreaterThan(Date.parse(page.updated_at));
  });

  it('leaves the text out of the reply for an editor that has it', async () => {
    const { id } = await create({ title: 'Plan' });
    const request = { method: 'PUT', body: { content: '[{"id":"a"}]' }, headers: { Prefer: 'return=minimal' } };
    const reply = await (await anna.api(`/v1/pages/${id}`, request)).json();
    // The short reply must equal the full page in everything but content, so that an editor can go
    // on with its revision and metadata without loading the page again.
    expect(await anna.send('GET', `/v1/pages/${id}`)).toEqual({ ...reply, content: '[{"id":"a"}]' });
    expect(reply).not.toHaveProperty('content');
  });

  it('takes a page of 16 MB, and says so when one is longer', async () => {
    const page = await create({ title: 'Long' });
    const content = (bytes: number) => JSON.stringify([{ id: 'a', text: 'x'.repeat(bytes) }]);
    // The 22 characters beyond 16_000_000 are the JSON around the text: [{"id":"a","text":""}].
    // The limit therefore has to leave some room above 16 million characters, while 17 million are
    // refused with 413.
    expect((await change(page, { content: content(16_000_000) })).content).toHaveLength(16_000_022);
    const refused = await anna.api(`/v1/pages/${page.id}`, { method: 'PUT', body: { content: content(17_000_000) } });
    expect(refused.status).toBe(413);
    expect((await refused.json()).error).toContain('16 MB');
  });

  it('gives a long page back as it was written', async () => {
    // Long texts are sent in pieces, which must not cut these characters.
    const content = JSON.stringify([{ id: 'a', text: '😀'.repeat(300_000) }]);
    const page = await create({ title: 'Smiles', content });
    const upsert = ['one', 'two'].map((id) => ({ id, type: 'paragraph', properties: {} }));
    await change(page, { block_changes: { upsert, remove: [] } });
    const loaded = await anna.send('GET', `/v1/pages/${page.id}?include=children`);
    expect([page.content === content, loaded]).toMatchObject([true, { title: 'Smiles', content, children: upsert }]);
  });

  it('stores text that a database would refuse', async () => {
    // The title holds a NUL, which is dropped, and half of a surrogate pair, which becomes the
    // replacement character U+FFFD. The content is different: its backslash escape is six ordinary
    // characters, not a NUL, and must come back unchanged.
    const page = await create({ title: 'a\0b\ud800c', content: '["\\u0000"]' });
    expect(await load(page)).toMatchObject({ title: 'ab\ufffdc', content: '["\\u0000"]' });
  });
});

it('creates a page once for each request id, whoever else uses the same one', async () => {
  const body = { title: 'Shared', request_id: 'share-1' };
  // A repeated request id leads anna to her existing page, but ben to a new one. Looking the id up
  // without its user would hand him a page that belongs to her.
  const [first, again, other] = [await create(body), await create(body), await create(body, ben)];
  expect(again.id).toBe(first.id);
  expect(other.id).not.toBe(first.id);
});

it.each(['page', 'database_row'])(
  'names a new %s when the request comes again with a name, in either order',
  async (type) => {
    const table = await create({ title: 'Table', type: 'database' });
    const place = type === 'database_row' ? { parentId: table.id, database_id: table.id } : {};
    // A real name replaces the placeholder 'New Page', whichever comes first, and the placeholder
    // does not replace a real name. Of two real names the first stays, so 'Trip' does not change
    // 'Trip to Rome'.
    for (const titles of [
      ['New Page', 'Trip to Rome', 'New Page'],
      ['Trip to Rome', 'New Page'],
      ['Trip to Rome', 'Trip'],
    ]) {
      const request_id = generateUuid();
      // Who opens the page takes its text from the last answer.
      const content = '[{"text":"Tickets"}]';
      for (const title of titles)
        expect(await create({ type, title, content, request_id, ...place })).toMatchObject({ content });
      // One more request with the same id and without content finds the page again. Its 'New Page'
      // must not undo the name either, which the load confirms.
      const page = await create({ type, title: 'New Page', request_id, ...place });
      expect(extractTitle(await load(page)), titles.join()).toBe('Trip to Rome');
    }
  },
);

describe('moving', () => {
  it('takes the subpages along into another teamspace', async () => {
    const spaces = await server.context.database.asUser({ userId: anna.id, email: null }, (sql) =>
      sql.query<{ id: string }>(`insert into talvo_mindra.teamspaces (name) values ('Work'), ('Home') returning id`),
    );
    const [work, home] = spaces.map((space) => space.id);
    const target = await create({ title: 'Target', teamspaceId: home });
    const page = await create({ title: 'Page', teamspace_id: work });
    const child = await create({ title: 'Child', parentId: page.id });
    const grandchild = await create({ title: 'Grandchild', parent_id: child.id });
    expect(grandchild.teamspace_id).toBe(work);
    const tasks = { id: 'tasks-in-text', type: 'database', properties: {} };
    await change(page, { block_changes: { upsert: [tasks], remove: [] } });
    const { data: inText } = await anna.client.from('blocks').select('teamspace_id').eq('id', tasks.id).single();
    expect(inText?.teamspace_id, 'Also of a database that is written into the page').toBe(work);
    // The rows are inserted from one object repeated 250 times and carry no id, so they get their
    // own in the database. They lie three levels below the page that is moved, which makes the
    // move reach both deep and wide.
    const many = Array(250).fill({ type: 'page', parent_id: grandchild.id, teamspace_id: work });
    await anna.client.from('blocks').insert(many);

    await change(page, { parent_id: target.id });
    const moved = await anna.client.from('blocks').select('id').eq('parent_id', grandchild.id).eq('teamspace_id', home);
    expect(moved.data).toHaveLength(250);
    const { updated_at } = grandchild;
    // The grandchild changes its teamspace but keeps its parent and its updated_at: being taken
    // along is no edit, and an editor that has it open must not run into a conflict.
    expect(await load(grandchild)).toMatchObject({ teamspace_id: home, parent_id: child.id, updated_at });
    await change(page, { parent_id: null, teamspace_id: null, position: 7 });
    expect(await load(page)).toMatchObject({ teamspace_id: null, parent_id: null, position: 7 });
    expect((await load(grandchild)).teamspace_id).toBeNull();
  });

  it('leaves a page where it is when the one that should hold it went to the trash, also with another', async () => {
    const office = await create({ title: 'Office' });
    const plans = await create({ title: 'Plans', parent_id: office.id });
    const page = await create({ title: 'Page' });
    await anna.api(`/v1/pages/${office.id}`, { method: 'DELETE' });
    // Plans was not deleted itself; it went to the trash with the office above it. Moving a page
    // into it is refused with 409 all the same, as the page would vanish from view with it. Once
    // the office is restored, the identical request succeeds.
    const move = { method: 'PUT', body: { parent_id: plans.id } };
    expect((await anna.api(`/v1/pages/${page.id}`, move)).status).toBe(409);
    expect(await load(page)).toMatchObject({ parent_id: null });
    await anna.client.from('blocks').update({ in_trash: false }).eq('id', office.id);
    expect((await anna.api(`/v1/pages/${page.id}`, move)).status).toBe(200);
  });

  it('leaves a subpage alone that is moved away while the many others follow their page', async () => {
    const { data: teamspace } = await anna.client.from('teamspaces').insert({ name: 'Archive' }).select().single();
    const page = await create({ title: 'Page' });
    await anna.client.from('blocks').insert(Array(500).fill({ type: 'page', parent_id: page.id }));
    const child = await create({ title: 'Child', parent_id: page.id });
    const leaving = await create({ title: 'Leaving', parent_id: child.id });
    const { database } = server.context;
    const caller = { userId: anna.id, email: null };
    await database.asUser(caller, async (sql) => {
      // Registered before updatePage is called, so that the subpage leaves after the commit of the
      // move but ahead of the work that updatePage puts off until then. That work must look again
      // at what still lies below the page, or it would carry the leaving one into the new
      // teamspace.
      sql.afterCommit(async () => void (await change(leaving, { parent_id: null })));
      await updatePage(sql, page.id, readSave({ teamspace_id: teamspace.id }), { caller, now: new Date() });
    });
    expect(await load(child)).toMatchObject({ teamspace_id: teamspace.id });
    expect(await load(leaving)).toMatchObject({ teamspace_id: null });
  });

  it('brings along what a broken-off move has left behind when the same move is asked for again', async () => {
    const { data: teamspace } = await anna.client.from('teamspaces').insert({ name: 'Archive' }).select().single();
    const page = await create({ title: 'Page' });
    await anna.client.from('blocks').insert(Array(250).fill({ type: 'page', parent_id: page.id }));
    const move = { parent_id: null, teamspace_id: teamspace.id };
    const caller = { userId: anna.id, email: null };
    // The afterCommit that does nothing throws away the work meant for after the commit, as if the
    // server had stopped there. The page itself has moved, but subpages are left behind.
    await server.context.database.asUser(caller, (sql) =>
      updatePage({ ...sql, afterCommit() {} }, page.id, readSave(move), { caller, now: new Date() }),
    );
    // For the page this move changes nothing any more. It must still go through what lies below,
    // as all 250 subpages have to be in the new teamspace afterwards.
    await change(page, move);
    const moved = anna.client.from('blocks').select('id').eq('parent_id', page.id).eq('teamspace_id', teamspace.id);
    expect((await moved).data).toHaveLength(250);
  });

  it('takes an inline database out of the text that it leaves, also out of a column', async () => {
    const target = await create({ title: 'Target' });
    const page = await create({ title: 'Page' });
    const createInline = async (title: string) => {
      const { id } = await create({ title, type: 'database', parent_id: page.id });
      return { id, type: 'database' };
    };
    const [inline, inColumn] = [await createInline('Tasks'), await createInline('Ideas')];
    const line = { id: 'line', type: 'paragraph', children: [{ text: 'Kept' }] };
    const columns = (...blocks: object[]) => ({ id: 'columns', type: 'column_list', children: blocks });
    const { type, children } = columns(line, inColumn);
    const upsert = [{ id: 'columns', type, properties: { children } }];
    // The databases stand in the text at two depths, one at the top and one in a column. The
    // column list is stored as a row as well, so the move has to clean both the text and that row.
    const content = JSON.stringify([inline, line, columns(line, inColumn)]);
    await change(page, { content, block_changes: { upsert, remove: [] } });

    await change(inline, { parent_id: target.id });
    await change(inColumn, { parent_id: null });
    const left = await load(page);
    // Just the moved databases are gone. The line beside them and the column list with its
    // remaining line keep their place and their content.
    expect(JSON.parse(left.content ?? '')).toEqual([line, columns(line)]);
    expect(left.children).toMatchObject([{ id: 'columns', properties: { children: [line] } }]);
    expect((await load(target)).children).toMatchObject([{ id: inline.id }]);

    const linked = await createInline('Linked');
    const link = { ...line, children: [{ text: 'See', href: `/files/editor/${linked.id}` }] };
    // A long text is worked on before the move, in another thread.
    const long = { ...line, children: [{ text: 'x'.repeat(600_000) }] };
    // These texts contain the id of the database without showing it as a block: as words in a text
    // that is no list, and as the target of a link. Moving the database away must leave them
    // exactly as they are, which is why the strings are compared and not the parsed values.
    for (const text of [
      `{"type":"doc","text":"See ${linked.id}"}`,
      JSON.stringify([link]),
      JSON.stringify([link, long]),
    ]) {
      await change(page, { content: text });
      await change(linked, { parent_id: target.id });
      expect((await load(page)).content).toBe(text);
      await change(linked, { parent_id: page.id });
      const stored = JSON.parse(text);
      // When the database comes back, a list gets it as a new block at the end. A text that is no
      // list has no place for a block and stays as it is, even though the database lies below the
      // page again.
      const joined = Array.isArray(stored) ? [...stored, { id: linked.id, type: 'database' }] : stored;
      expect(JSON.parse((await load(page)).content ?? '')).toMatchObject(joined);
      await change(linked, { parent_id: target.id });
      expect(JSON.parse((await load(page)).content ?? '')).toEqual(stored);
      await change(linked, { parent_id: page.id });
    }
  });

  it('refuses to put a page below itself', async () => {
    const page = await create({ title: 'Page' });
    const child = await create({ title: 'Child', parent_id: page.id });
    const reply = await anna.api(`/v1/pages/${page.id}`, { method: 'PUT', body: { parent_id: child.id } });
    expect(reply.status).toBe(400);
    expect((await load(page)).parent_id).toBeNull();
  });
});

describe('the page list', () => {
  it('pages through everything once, in a stable order, without what lies in the trash', async () => {
    const user = await server.signUp('lists@example.com');
    // The positions alternate between 0 and 1, so six pages share each of them. Without a second
    // criterion for the order, reading in steps of 5 could show a page twice and miss another.
    for (let index = 0; index < 12; index++) await create({ title: `Page ${index}`, position: index % 2 }, user);
    const parent = await create({ title: 'Old', position: 9 }, user);
    const table = await create({ title: 'Below old', type: 'database', parent_id: parent.id }, user);
    const row = await create({ title: 'Row', type: 'database_row', parent_id: table.id }, user);
    await create({ title: 'Below a row', parent_id: row.id }, user);
    await create({ title: 'Pattern', metadata: { is_template: true } }, user);
    await send('DELETE', `/v1/pages/${parent.id}`, undefined, user);

    const seen: string[] = [];
    // Reads at the offsets 0, 5 and 10 and gets 5, 5 and 2 pages; the short answer ends the loop.
    // The template and everything below the trashed page would show as more than 12 titles.
    for (let offset = 0; ; offset += 5) {
      const page = await list(`limit=5&offset=${offset}`, user);
      seen.push(...page.map((entry) => entry.title));
      if (page.length < 5) break;
    }
    expect(seen).toHaveLength(12);
    expect(new Set(seen).size).toBe(12);
    // The even pages have position 0 and come first. Among them the newest leads, which is Page
    // 10.
    expect(seen[0]).toBe('Page 10');
    expect(await list('favoritesOnly=true', user)).toEqual([]);
    // constructor is a name that every plain JavaScript object inherits. Looking up the sort
    // column must not mistake it for a known one, so the request is answered like an ordinary
    // list.
    expect(await list('sortBy=constructor&limit=1', user)).toHaveLength(1);
  });

  it('keeps the order of pages while they are opened and written in, the newest page first', async () => {
    const cleo = await server.signUp('cleo@example.com');
    const titles = async () => (await list('sortBy=position&sortOrder=asc&types=page', cleo)).map(({ title }) => title);
    const first = await create({ title: 'First' }, cleo);
    for (const title of ['Second', 'Third']) await create({ title }, cleo);
    await send('PUT', `/v1/pages/${first.id}`, { metadata: { last_opened_at: '2026-01-01T00:00:00Z' } }, cleo);
    // The pages were created without a position, and the newest comes first. Opening the oldest
    // must not lift it, or the list would jump with every click.
    expect(await titles()).toEqual(['Third', 'Second', 'First']);
  });

  it('gives the same as stored rows, of which a client makes its pages, and says when there are no more', async () => {
    const user = await server.signUp('summaries@example.com');
    await create({ title: 'Plan', icon: '🌱', properties: { is_favorite: true, due: null } }, user);
    await create({ title: 'Base', type: 'database', metadata: { cover: { type: 'color', value: '#fff' } } }, user);
    const ask = async (query: string) => {
      const reply = await user.api(`/v1/pages?${query}`);
      return { entries: await reply.json(), isEnd: reply.headers.has('X-TalvoMindra-List-End') };
    };
    const { entries: pages } = await ask('');
    const { entries: rows, isEnd } = await ask('form=rows');
    // Both forms of the list have to agree: a client that turns the rows into pages with
    // toListedPage gets what the server would have sent. The property with the value null is there
    // because empty values are easily treated differently on the two ways.
    expect(pages).toMatchObject(rows.map(toListedPage));
    expect([rows.length, isEnd]).toEqual([2, true]);
    // With a limit of 1 there is a second page left, so the header that marks the end must be
    // missing.
    expect((await ask('form=rows&limit=1')).isEnd).toBe(false);
  });

  it('finds children, roots and favourites, rows among them when asked', async () => {
    const user = await server.signUp('rows@example.com');
    const base = await create({ title: 'Base', type: 'database' }, user);
    const row = await create({ title: 'Row', type: 'database_row', database_id: base.id }, user);
    await send('PUT', `/v1/pages/${row.id}`, { properties: { is_favorite: true } }, user);
    const ids = async (query: string) => (await list(query, user)).map((page) => page.id);
    expect(await ids('parentId=root')).toEqual([base.id]);
    // The row was created with database_id alone, and is still found as a child of its database.
    expect(await ids(`parentId=${base.id}&types=database_row`)).toEqual([row.id]);
    expect(await ids('types=database_row&includeDatabaseRowsInGlobalList=true&favoritesOnly=true')).toEqual([row.id]);
    const opened = 'types=database_row&openedOnly=true';
    expect(await ids(opened)).toEqual([]);
    await send('PUT', `/v1/pages/${row.id}`, { metadata: { last_opened_at: new Date().toISOString() } }, user);
    // The second list is read as anna, who must not see the opened row of another user.
    expect([await ids(opened), await list(opened)]).toEqual([[row.id], []]);
    // When rows are asked for, the list of roots contains them next to the pages although they lie
    // in a database. Without that parameter, the first query of this test returned the database
    // alone.
    expect(await ids('parentId=root&includeDatabaseRowsInGlobalList=true&sortBy=created_at')).toEqual([
      row.id,
      base.id,
    ]);
    const { database } = await send<{ database: PageRecord }>('POST', '/v1/talvodocs/home/ensure', {}, user);
    const made = await create(
      { title: 'Made in no other place', type: 'database_row', database_id: database.id },
      user,
    );
    expect(await ids('types=database_row&homeOnly=true')).toEqual([made.id]);
    await send('DELETE', `/v1/pages/${made.id}`, undefined, user);
    expect(await ids('types=database_row&homeOnly=true')).toEqual([]);
  });
});

it('deletes a page for good with all that lies below it', async () => {
  const page = await create({ title: 'Page' });
  const child = await create({ title: 'Child', parent_id: page.id });
  const trashed = await create({ title: 'Trashed before', parent_id: child.id });
  const below = await create({ title: 'Below', parent_id: trashed.id });
  // The order matters: below and trashed go to the trash by themselves before the page does,
  // whereas child goes there just because the page above it is deleted.
  for (const { id } of [below, trashed, page]) await send('DELETE', `/v1/pages/${id}`);
  expect((await load(page)).in_trash).toBe(true);
  await send('DELETE', `/v1/pages/${page.id}?permanent=true`);
  expect((await anna.api(`/v1/pages/${page.id}`)).status).toBe(404);
  expect((await anna.api(`/v1/pages/${child.id}`)).status).toBe(404);
  // What is in the trash by itself can still be restored.
  expect(await load(trashed)).toMatchObject({ in_trash: true, parent_id: null });
  // trashed has lost its parent, since child is gone for good, and so becomes a root. below keeps
  // its parent, because that one still exists.
  expect(await load(below)).toMatchObject({ in_trash: true, parent_id: trashed.id });
});

it('leaves a removed database alone while the text of its page shows it, unless it is deleted by itself', async () => {
  const page = await create({ title: 'Plan' });
  const { id } = await create({ title: 'Tasks', type: 'database', parent_id: page.id });
  // Puts the given blocks into a toggle, so the database is not at the top of the text and has to
  // be looked for at depth. Called without blocks, it writes a text that no longer shows the
  // database.
  const show = (...children: object[]) =>
    change(page, {
      content: JSON.stringify([{ id: 'toggle', type: 'toggle', children: [{ text: 'a' }, ...children] }]),
    });
  // Returns what the reply claims together with what is stored, so that a refusal which deletes
  // anyway, or a success which does nothing, would be noticed.
  const remove = async (query = '') => {
    const { success } = await send<{ success: boolean }>('DELETE', `/v1/pages/${id}${query}`);
    return [success, (await load({ id })).in_trash];
  };
  await show({ id, type: 'database' });
  expect(await remove('?unless_shown=true')).toEqual([false, false]);
  await show();
  const { updated_at, content } = await load(page);
  expect(await remove('?unless_shown=true')).toEqual([true, true]);
  // Windows that show the database follow a new revision of the text.
  expect(await load(page)).toMatchObject({ content, updated_at: expect.not.stringContaining(updated_at) });
  await anna.client.from('blocks').update({ in_trash: false }).eq('id', id);
  await show({ id, type: 'database' });
  // Without unless_shown the deletion is meant for the database itself, and is carried out
  // although the text shows it again.
  expect(await remove()).toEqual([true, true]);
});

it('treats the pages of others as if they did not exist', async () => {
  const page = await create({ title: 'Secret' });
  const attempts: Array<[method: string, path: string, body?: object]> = [
    ['GET', `/v1/pages/${page.id}`],
    ['PUT', `/v1/pages/${page.id}`, { title: 'Mine' }],
    ['DELETE', `/v1/pages/${page.id}`],
    ['DELETE', `/v1/pages/${page.id}?permanent=true`],
    ['POST', '/v1/pages', { title: 'Below', parent_id: page.id }],
  ];
  // All attempts get 404, also the one to create a page below the foreign one. A 403 would tell
  // ben that a page with this id exists.
  for (const [method, path, body] of attempts) {
    expect((await ben.api(path, { method, body })).status, `${method} ${path}`).toBe(404);
  }
  expect(await load(page)).toMatchObject({ title: 'Secret', in_trash: false });
});

it('still lists, edits and shortens a page whose title was stored before titles had a limit', async () => {
  // The size check is switched off just for this insert and switched on again in the same call, so
  // the later requests meet it. Each title is a digit followed by 3_000_000 letters, which gives
  // the length of 3_000_001 expected below.
  await server.context.database.asService((sql) =>
    sql.query(`alter table talvo_mindra.blocks disable trigger check_size;
      insert into talvo_mindra.blocks (id, type, created_by, properties)
        select 'endless ' || n, 'page', '${anna.id}', jsonb_build_object('title', n || repeat('x', 3000000))
        from generate_series(1, 3) n;
      alter table talvo_mindra.blocks enable trigger check_size`),
  );
  const listed = await list('sortBy=created_at&limit=3');
  expect(listed.map(({ id, title }) => [id, title.length])).toEqual(
    [1, 2, 3].map((place) => [`endless ${place}`, 3_000_001]),
  );
  const statusAfter = async (body: object) => (await anna.api('/v1/pages/endless%201', { method: 'PUT', body })).status;
  expect(await statusAfter({ content: '[]' })).toBe(200);
  // A title that is already too long may become shorter but not longer: 3_010_000 is refused and
  // 2_000_000 accepted, although both are over the limit.
  expect(await statusAfter({ title: 'x'.repeat(3_010_000) })).toBe(400);
  expect(await statusAfter({ title: 'x'.repeat(2_000_000) })).toBe(200);
  expect(await statusAfter({ title: 'Short' })).toBe(200);
  // After 'Short' the page has no claim to an exception any more, so 600_000 letters are refused
  // although 2_000_000 passed two steps earlier.
  expect(await statusAfter({ title: 'x'.repeat(600_000) })).toBe(400);
});
