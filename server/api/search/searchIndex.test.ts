/*
 * Saves pages through the API or straight into the blocks table, then checks which ids a workspace
 * search returns and in which order. Most tests search right after saving; some first call
 * updateSearchIndex or run the server's jobs. They share one server, one user and a growing set of
 * pages, so each test needs words that no other page holds. Result lists stop at 100, which is why
 * the ranking tests add more pages than that.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { updateSearchIndex } from './searchIndex';
import { signatureOf } from './searchText';

let server: TestServer;
let ada: TestUser;
/**
 * Milliseconds by which the server's clock runs ahead. The test of the background job raises it
 * and does not reset it, so later tests run with the shifted clock.
 */
let laterMs = 0;

beforeAll(async () => {
  server = await startTestServer({ now: () => new Date(Date.now() + laterMs) });
  ada = await server.signUp('ada@example.com');
}, 60_000);
afterAll(() => server.close());

/**
 * Keeps the order of the reply, so that tests can check the ranking too.
 */
const find = async (search: string) => {
  const body = { scope: 'workspace', search };
  const { rows } = await ada.send<{ rows: { id: string }[] }>('POST', '/v1/database-query', body);
  return rows.map(({ id }) => id);
};

test('a long page that is saved while it is being indexed is found by its latest text', async () => {
  // About 460,000 characters as JSON, beyond LONG_CONTENT, so the text is indexed in turns and
  // leaves time for a save in between.
  const content = (word: string) => [...Array(20_000).fill({ text: 'Some words.' }), { text: word }];
  const { id } = await ada.send<{ id: string }>('POST', '/v1/pages', { content: content('early') });
  const { database } = server.context;
  // Not awaited yet, so that the save below can overlap them. Runs are serial per user id, and
  // null and ada.id differ, so these two can also overlap each other.
  const indexing = [updateSearchIndex(database, null), updateSearchIndex(database, ada.id)];
  await ada.send('PUT', `/v1/pages/${id}`, { content: content('late') });
  await Promise.all(indexing);
  // An entry made from the old text must not count as up to date: the save leaves a marker of its
  // own, which the next search works off.
  expect([await find('late'), await find('early')]).toEqual([[id], []]);
  await ada.send('PUT', `/v1/pages/${id}`, { content: [{ text: 'Señor' }, ...content('Über')] });
  for (const search of ['señor', 'senor', 'über', 'uber', 'some words'])
    expect([search, await find(search)]).toEqual([search, [id]]);
});

test('a search in very long pages gives no more text than a reply can hold, and still finds the short ones', async () => {
  // Each x run is twice its length in MiB: 2 for the short page and 28 for each of the others, 84
  // for the three together.
  for (const [id, length] of Object.entries({ short: 1, first: 14, second: 14, third: 14 })) {
    const content = `[{"text":"needle ${'x'.repeat(length * 2 ** 20)}"}]`;
    expect((await ada.client.from('blocks').insert({ id, type: 'page', content })).error).toBeNull();
  }
  // Newest first. The oldest long page is left out, but the short one, older still, is not lost
  // with it.
  expect(await find('needle')).toEqual(['third', 'second', 'short']);
}, 60_000);

test('a long text is found in megabytes of one letter only where it is', async () => {
  const content = `[{"text":"b${'a'.repeat(3 * 2 ** 20)}"}]`;
  expect((await ada.client.from('blocks').insert({ id: 'letters', type: 'page', content })).error).toBeNull();
  // With b in front, the text occurs once, at the very start. With c it occurs nowhere, though all
  // but its first letter matches almost everywhere.
  const letters = 'a'.repeat(1900);
  expect([await find(`b${letters}`), await find(`c${letters}`)]).toEqual([['letters'], []]);
});

test('a page is not found by the letters of a picture in its text', async () => {
  const picture = { type: 'image', properties: { url: 'data:image/png;base64,iVBORzebraCYII=' } };
  // Picture data comes in three places: a block's url, plain text without a media type, and a
  // Markdown image with the scheme in capitals. Words after the data must stay searchable.
  const content = [
    picture,
    { text: 'data:;base64,aZebraCY= a giraffe' },
    { text: '![](DATA:image/png;base64,xZebra=)' },
  ];
  const { id } = await ada.send<{ id: string }>('POST', '/v1/pages', { content });
  expect([await find('zebra'), await find('a giraffe')]).toEqual([[], [id]]);
});

test('a page is found however its accents, quotation marks, dashes and blanks are written', async () => {
  const content = [{ text: 'A “well\u2011known”, naïve plan for 10\u00a0km' }];
  // The title has an e followed by a combining diaeresis, while the search below uses the single
  // letter ë.
  const { id } = await ada.send<{ id: string }>('POST', '/v1/pages', { title: 'Zoe\u0308 O’Brien', content });
  for (const search of ["Zoë O'Brien", 'ZOE O’BRIEN', '"well-known", naive', '10 km', '“'])
    expect([search, await find(search)]).toEqual([search, [id]]);
  // A combining mark on its own finds nothing, rather than every page.
  expect(await find('\u0308')).toEqual([]);

  // The entry as an earlier version has made it.
  const earlier = ['naive', `\\x${signatureOf('naive').toString('hex')}`, id];
  // This entry has only the plain spelling in its body and no accents noted, yet a search with an
  // accent must find it.
  const sql = 'update search.pages set body = $1, signature = $2, has_accents = false where id = $3';
  await server.context.database.asService((database) => database.query(sql, earlier));
  expect(await find('Naïve')).toEqual([id]);
});

test('a page is found by what it shows, line by line, and not by what it is made of', async () => {
  const line = (...children: unknown[]) => ({ id: randomUUID(), type: 'paragraph', children });
  const item = { ...line({ text: 'Honduras' }), type: 'bulleted-list' };
  const content = [
    line({ text: 'The harvest in ' }, { text: 'Col', bold: true }, { text: 'ombia was poor' }),
    { ...line({ text: 'if (dry &lt; wet &amp;&amp; late)' }), type: 'code', language: 'cobol' },
    { ...line({ text: 'Later' }), type: 'toggle', content: '<p>More <b>rain</b></p><p>Snow</p>', summary: 'Sooner' },
    { ...line(), type: 'toggle', summary: 'Kept by imports' },
    { ...line({ text: 'Beans' }, item), properties: { indent: 1, appearance: { textColor: 'magenta' } } },
    { id: randomUUID(), type: 'image', url: '/uploads/204.png', properties: { sourceName: 'IMG_204.png' } },
    { id: randomUUID(), type: 'file', url: '/uploads/204.pdf', name: 'Prices.pdf', children: [{ text: '' }] },
    { id: randomUUID(), type: 'table', headers: ['Farm'], rows: [['Farm'], ['Finca 9']] },
    line({ text: 'See ' }, { text: 'the news', href: 'https://news.example/drought' }),
  ];
  const { id } = await ada.send<{ id: string }>('POST', '/v1/pages', { title: 'Report', content });
  // Runs join within a line, so "Col" and "ombia" make one word. Entities are decoded and tags
  // dropped.
  const shown = ['harvest in Colombia was', 'dry < wet &&', 'more rain', 'beans', 'honduras', 'prices.pdf', 'finca 9'];
  for (const search of [...shown, 'kept by imports', 'see the news', 'news.example/drought'])
    expect([search, await find(search)]).toEqual([search, [id]]);
  // Urls, types, languages, colours and a picture's file name do not count, nor does the summary
  // of a toggle that has text of its own. Three searches run across the end of a line, such as
  // "poor if", and must fail too.
  for (const search of [
    '204',
    'sooner',
    'uploads',
    'cobol',
    'magenta',
    'beanshonduras',
    'poor if',
    'rain snow',
    'paragraph',
  ])
    expect([search, await find(search)]).toEqual([search, []]);
});

test('a row is found by the names of its options, also by new ones', async () => {
  const { id: database_id } = await ada.send<{ id: string }>('POST', '/v1/pages', { title: 'Bills', type: 'database' });
  // The id holds "17_ab", which the test searches for to show that ids are not found.
  const toOptions = (name: string) => ({ options: [{ id: 'option_17_ab', name, color: 'red' }] });
  const column = { database_id, property_id: 'state', property_name: 'State', property_type: 'select' };
  await ada.send('POST', '/database-schema/', { ...column, property_config: toOptions('Half paid') });
  const row = {
    id: 'bill',
    type: 'database_row',
    database_id,
    parent_id: database_id,
    properties: { state: 'option_17_ab' },
  };
  expect((await ada.client.from('blocks').insert(row)).error).toBeNull();
  expect([await find('half paid'), await find('17_ab')]).toEqual([['bill'], []]);
  const renamed = { property_config: toOptions('Settled') };
  // Changes only the column. The row still holds the same option id, but its entry has to be made
  // anew with the new name.
  const columns = ada.client.from('database_schemas').update(renamed).match({ database_id, property_id: 'state' });
  expect((await columns).error).toBeNull();
  await updateSearchIndex(server.context.database, null);
  expect([await find('settled'), await find('half paid')]).toEqual([['bill'], []]);
  // As a column of texts, it goes on showing them.
  await ada.send('PATCH', `/database-schema/${database_id}/state`, { type: 'text' });
  // Saving the row renews its entry, so "Settled" has to come from the options that the column has
  // kept.
  await ada.send('PUT', '/v1/pages/bill', { title: 'March' });
  expect([await find('settled'), await find('march')]).toEqual([['bill'], ['bill']]);
});

test('pages that have the words as they were typed come first, however many newer ones have other accents', async () => {
  // The text goes into the JSON unescaped, so it must hold no quotation marks or backslashes.
  const add = async (text: string, count: number, title = 'Note') => {
    const pages = Array.from({ length: count }, () => ({
      type: 'page',
      properties: { title },
      content: `[{"text":"${text}"}]`,
    }));
    const { data, error } = await ada.client.from('blocks').insert(pages).select('id');
    expect(error).toBeNull();
    return (data ?? []).map(({ id }) => id);
  };
  const [accented] = await add('Es war schön', 1);
  const [plain] = await add('Es ist schon spät', 1);
  const [called] = await add('', 1, 'Schon');
  // More than the 100 results of a search, so by date alone these would push out the older page
  // with the plain spelling.
  await add('Schön, und schön', 110);
  expect((await find('schon')).slice(0, 2)).toEqual([called, plain]);
  await add('Das ist schon erledigt', 110);
  const found = await find('schön');
  // The page titled "Schon" leads even for "schön". The 110 newer pages with the umlaut are enough
  // to fill the other 99 places, so the oldest one drops out.
  expect([found[0], found.length, found.includes(accented ?? '')]).toEqual([called, 100, false]);
  expect(await find('war schön')).toEqual([accented]);
  expect(await find('WAR SCHON')).toEqual([accented]);
});

test('many new rows are indexed soon, before anybody searches', async () => {
  // Works off what earlier tests left, so that the count of pending markers can reach 0.
  await server.jobs.drain();
  const rows = Array.from({ length: 200 }, (_, index) => ({
    type: 'database_row',
    properties: { title: `Row ${index}` },
  }));
  expect((await ada.client.from('blocks').insert(rows)).error).toBeNull();
  // Six seconds, well short of the 30 between the job's regular runs. No search follows, as that
  // would index the rows itself.
  laterMs = 6000;
  await server.jobs.drain();
  const sql =
    'select (select count(*)::int from search.pending) as pending, count(*)::int as rows from search.pages where title like $1';
  // The pattern is in lower case because entries hold their titles that way.
  const counts = await server.context.database.asService((database) => database.query(sql, ['row %']));
  expect(counts).toEqual([{ pending: 0, rows: 200 }]);
});

test('pages whose values a script has stored in another form are indexed with the others, and can be saved', async () => {
  const odd = ['a text', 5, ['one'], { title: { text: [null] } }];
  // Lists nested 50,000 deep, which can exhaust the stack of a recursive reader. There are two, so
  // the last two rows get no content.
  const deep = ['"children":[', '"title":['].map((key) => `${`{${key}`.repeat(50_000)}${']}'.repeat(50_000)}`);
  const rows = odd.map((properties, index) => ({ id: `odd-${index}`, type: 'page', properties, content: deep[index] }));
  expect((await ada.client.from('blocks').insert(rows)).error).toBeNull();
  await updateSearchIndex(server.context.database, null);
  for (const { id } of rows)
    await ada.send('PUT', `/v1/pages/${id}`, { title: 'Lapwing', metadata: { checked: true } });
  // Sorted, because the search gives its own order and only the set of pages matters here.
  expect((await find('lapwing')).sort()).toEqual(rows.map(({ id }) => id));
});

test('the page that is called just that comes first, however many newer ones begin with it or hold it', async () => {
  const titles = ['Zeppelin', 'A zeppelin', ...Array.from({ length: 120 }, (_, index) => `Zeppelin flight ${index}`)];
  const ids: string[] = [];
  // One after the other, so that the exact title is the oldest page and has no help from its date.
  for (const title of titles) ids.push((await ada.send<{ id: string }>('POST', '/v1/pages', { title })).id);
  const found = await find('zeppelin');
  expect([found[0], found.length, found.includes(ids[1] ?? '')]).toEqual([ids[0], 100, false]);
});

test('the one page with the text is found behind hundreds that hold all of its letters', async () => {
  const content = '[{"text":"abracadabra"}]';
  const { id } = await ada.send<{ id: string }>('POST', '/v1/pages', { title: 'Spells', content });
  // Every run of three letters in "abracadabra" occurs in this title too, but the whole word does
  // not.
  const others = Array.from({ length: 300 }, () => ({ type: 'page', properties: { title: 'abrac racadabra' } }));
  for (let times = 0; times < 2; times += 1) expect((await ada.client.from('blocks').insert(others)).error).toBeNull();
  expect(await find('abracadabra')).toEqual([id]);
  // All 601 pages hold this part, so the list is cut at 100.
  expect(await find('racadabra')).toHaveLength(100);
});
