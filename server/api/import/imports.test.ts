/*
 * Sends archives to a running server over HTTP and compares what the account can read afterwards
 * with what the archive held. The upload's reply brings an import id or a refusal; the rest of the
 * work is a job, so tests drain the jobs before they read the status and the blocks. Most tests
 * share one server and stay apart by signing up a new account. The tests of a full disk and of a
 * restart start servers of their own, because they change the disk, the clock or the running
 * process.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { SchemaProperty } from '../../../src/shared/databaseTypes';
import { mergePageChildrenIntoContent } from '../../../src/shared/pageRecords';
import type { BlockRecord, EditorBlock, PageRecord } from '../../../src/shared/records';
import { extractTitleFromProperty } from '../../../src/shared/titles';
import { startTestServer, TEST_POSTGRES, type TestServer, type TestUser } from '../../testing';
import { exportId, type Files, htmlPage, markdownExport, PIXEL, zipOf } from './testing/sampleExport';

let server: TestServer;
/**
 * Counts on over all tests and servers, so no address is signed up twice.
 */
let accounts = 0;
beforeAll(async () => {
  server = await startTestServer();
});
afterAll(() => server.close());

/**
 * The default is read at the time of the call, when beforeAll has already set the server.
 */
const newUser = (on = server) => on.signUp(`importer-${accounts++}@example.com`);

/**
 * Returns the bare response, whatever its status, because some tests expect a refusal. The time
 * zone sent here decides which UTC times the date columns must hold.
 */
function upload(user: TestUser, archive: Uint8Array<ArrayBuffer>, on = server): Promise<Response> {
  const body = new FormData();
  body.append('timeZone', 'Europe/Berlin');
  body.append('file', new Blob([archive]), 'export.zip');
  return fetch(`${on.address}/api/v1/import`, {
    method: 'POST',
    body,
    headers: { Authorization: `Bearer ${user.accessToken}` },
  });
}

interface Status {
  status: string;
  processed_items: number;
  total_items: number;
  error_message: string | null;
}

/**
 * Reads a snapshot: blocks that change later do not show in it. Blocks come by position and
 * columns by property position, so the lists made from them can be compared in order.
 */
async function workspaceOf(user: TestUser) {
  const blocks: BlockRecord[] = (await user.client.from('blocks').select('*').order('position')).data ?? [];
  const properties: SchemaProperty[] =
    (await user.client.from('database_schemas').select('*').order('property_position')).data ?? [];
  const titleOf = (block: BlockRecord) => extractTitleFromProperty(block.properties.title);
  // Takes the first match by position where several blocks have one title. A missing title fails
  // the test here, so callers get a block and need no check.
  const named = (title: string) =>
    blocks.find((block) => titleOf(block) === title) ?? expect.unreachable(`No page "${title}"`);
  return {
    blocks,
    named,
    titleOf,
    // Content is stored as JSON text. For a missing block this parses the word undefined and
    // throws, so a test cannot mistake it for an empty page.
    bodyOf: (block: BlockRecord | undefined): EditorBlock[] => JSON.parse(String(block?.content)),
    // With null it gives the blocks at the top of the workspace.
    below: (parent: BlockRecord | null) => blocks.filter(({ parent_id }) => parent_id === (parent?.id ?? null)),
    columnsOf: ({ id }: BlockRecord) => properties.filter(({ database_id }) => database_id === id),
  };
}

/**
 * The order matters: the jobs must have run before the status and the workspace are read, or both
 * would show an import that is still under way.
 */
async function importArchive(archive: Uint8Array<ArrayBuffer>) {
  const user = await newUser();
  const started = await (await upload(user, archive)).json();
  await server.jobs.drain();
  const status = await user.send<Status>('GET', `/v1/import/status/${started.importId}`);
  return { user, started, status, ...(await workspaceOf(user)) };
}

/**
 * Holds one folder for each import, named by its id, so an empty list means that uploads and
 * unpacked files are gone.
 */
const leftInFolder = () => readdir(join(server.dataDir, 'imports'));

it('rebuilds a Markdown export: pages, links, files, typed rows with their own pages, and relations', async () => {
  const { user, started, status, named, below, titleOf, bodyOf, columnsOf } = await importArchive(markdownExport());
  expect(started.files).toEqual({ pages: 7, databases: 2, media: 4 });
  expect(status).toMatchObject({ status: 'completed', processed_items: 14, total_items: 14, error_message: null });
  const [home, notes, tasks, projects] = [
    named('Home: our plans'),
    named('Заметки'),
    named('Tasks'),
    named('Projects'),
  ];
  expect(below(null).map(titleOf)).toEqual(['Home: our plans', 'Other files of the import']);
  expect(below(home).map(titleOf)).toEqual(['Заметки', 'Tasks', 'Projects']);

  const body = bodyOf(home);
  // toMatchObject lets a block have more fields than are named here, but the number and order of
  // the blocks must be exact.
  expect(body).toMatchObject([
    { children: [{ text: 'Read the ' }, { text: 'notes', bold: true, page_id: notes.id }, { text: ' and this.' }] },
    { type: 'database', id: tasks.id },
    { type: 'page_link', properties: { page_id: notes.id } },
    { type: 'image', children: [{ text: '' }] },
    { type: 'file', name: 'backup.zip' },
    { type: 'file', name: 'page.html' },
  ]);
  // Cuts the address down to what follows the first /api, since user.api adds that part itself.
  const download = (block?: EditorBlock) => user.api(String(block?.url).replace(/^.*?\/api/, ''));
  expect(Buffer.from(await (await download(body[3])).arrayBuffer())).toEqual(PIXEL);
  // With this type a browser downloads the HTML file instead of showing it as a page of the
  // server.
  expect((await download(body[5])).headers.get('Content-Type')).toBe('application/octet-stream');

  expect(columnsOf(tasks).map(({ property_type }) => property_type)).toEqual([
    'title',
    'number',
    'date',
    'relation',
    'text',
  ]);
  const { data: views } = await user.client.from('database_views').select('config').eq('database_id', tasks.id);
  // A view without an order would stand behind every view that is added later.
  expect(views?.[0]?.config.view_order).toBe(10);
  // Both sides are sorted: which columns are visible matters here, not their order.
  expect(views?.[0]?.config.visible_properties.sort()).toEqual(
    columnsOf(tasks)
      .map(({ property_id }) => property_id)
      .sort(),
  );
  // Two rows share the title Write, so the number and the text of the page tell them apart. The
  // times are UTC for Berlin: 14:00 in March is 13:00, one hour back, and 09:30 in July is 07:30,
  // two hours back.
  const rows = below(tasks);
  expect(
    rows.map((row) => [titleOf(row), row.properties.imported_1, row.properties.imported_2, bodyOf(row)[0]?.children]),
  ).toEqual([
    ['Write', 1.5, { start: '2025-03-01T13:00:00.000Z' }, [{ text: 'Hint: the cheap one.' }]],
    ['Write', 20, { start: '2025-07-04T07:30:00.000Z' }, [{ text: 'The dear one.' }]],
    ['@May 5, 2025', 3, undefined, [{ text: 'The dated one.' }]],
    ['Stray', 4, undefined, undefined],
  ]);
  // The link must lead to the second of the two rows named Write, so a search by title alone would
  // not do.
  expect(bodyOf(notes)[1]?.properties?.page_id).toBe(rows[1]?.id);

  // Columns after the title are numbered from 1, so imported_3 is the relation in Tasks, behind
  // the number and the date. Each side of the relation has to name the other's column.
  expect(columnsOf(projects)[1]?.property_config).toMatchObject({
    database_id: tasks.id,
    two_way: true,
    to_property_id: 'imported_3',
  });
  // A function, because the links are read again after one of them has been deleted.
  const linked = () =>
    user.client
      .from('relation_links')
      .select('to_page_id')
      .eq('from_page_id', named('Garden').id)
      .order('created_time', { ascending: false });
  expect((await linked()).data?.map((link) => link.to_page_id)).toEqual([rows[0]?.id, rows[1]?.id]);
  // Deletes the link from the side of the task. The project must lose it too, as the relation goes
  // both ways.
  await user.client.from('relation_links').delete().eq('from_page_id', rows[0]?.id);
  expect((await linked()).data).toEqual([{ to_page_id: rows[1]?.id }]);

  expect(await leftInFolder()).toEqual([]);
  // Another account gets the same answer as for an import that does not exist, and its own history
  // stays empty.
  const stranger = await newUser();
  expect((await stranger.api(`/v1/import/status/${started.importId}`)).status).toBe(404);
  expect(await stranger.send('GET', '/v1/import/history')).toEqual({ imports: [] });
});

// Books and Board show both rows, the untitled view just Emma. The three tables must end as one
// database, with the other two places embedding it.
it('makes one database of the views in an HTML export that show the same rows', async () => {
  const [home, books, view, board, first, second] = [1, 2, 3, 4, 5, 6].map(exportId);
  // The class of the icon tells the type of the column. The codes 12 and 13 look like numbers, yet
  // the column is expected to be text, as its icon says.
  const head = (icon: string, name: string) =>
    `<th><span class="icon property-icon"><svg class="types${icon}"></svg></span>${name}</th>`;
  const line = (id = '', title = '', code = '') =>
    `<tr id="${id}"><td class="cell-title"><a href="x">${title}</a></td><td>${code}</td></tr>`;
  const table = (...lines: string[]) =>
    `<table class="collection-content"><thead><tr>${head('Title', 'Book')}${head('Text', 'Code')}</tr></thead><tbody>${lines.join('')}</tbody></table>`;
  // The filtered table repeats a row id of the whole one, which is what shows that both are views
  // of the same rows.
  const [whole, filtered] = [
    table(line(first, 'Dune', '12'), line(second, 'Emma', '13')),
    table(line(second, 'Emma', '13')),
  ];
  const inline = (id = '', shown = '') =>
    `<div id="${id}" class="collection-content"><h4 class="collection-title">Books</h4>${shown}</div>`;
  // State stands on the page of Dune and in no table. It must still become a column of the
  // database, with its option and color.
  const hidden = `<table class="properties"><tbody><tr class="property-row property-row-status"><th>State</th><td><span class="status-value select-value-color-green">Read</span></td></tr></tbody></table>`;
  const look = `<img class="page-cover-image" src="Home/c.png" style="object-position:center 70%"/><div class="page-header-icon"><span class="icon">🏠</span></div>`;
  // The second column is empty on purpose and has to survive as a column.
  const columns = `<div class="column-list"><div class="column">${inline(books, whole)}</div><div class="column"></div></div>`;
  const { user, named, below, titleOf, bodyOf, columnsOf, blocks } = await importArchive(
    zipOf({
      [`Home ${home}.html`]: htmlPage('Home', inline(view, filtered) + columns, look),
      'Home/c.png': PIXEL,
      [`Home/Untitled ${view}.html`]: htmlPage('', filtered),
      [`Home/Board ${board}.html`]: htmlPage('Books', whole),
      [`Home/Books ${books}.html`]: htmlPage('Books', whole),
      [`Home/Books/Dune ${first}.html`]: htmlPage('Dune', '<p id="p">Sand.</p>', hidden),
    }),
  );
  const database = named('Books');
  expect(blocks.filter(({ type }) => type === 'database')).toHaveLength(1);
  expect(below(named('Home')).map(titleOf)).toEqual(['Books', 'Board']);
  expect(named('Home').properties).toMatchObject({ icon: '🏠', cover: { type: 'image', position_y: 70 } });
  expect(bodyOf(named('Board'))).toMatchObject([{ type: 'database_embed', database_id: database.id }]);
  // Reads the page together with its children and merges them, as the stored content alone need
  // not show where a child stands. The database itself must appear once, in the column, and the
  // filtered view above it as an embed.
  const opened = await user.send<PageRecord>('GET', `/v1/pages/${named('Home').id}?include=children`);
  expect(JSON.parse(mergePageChildrenIntoContent(opened, opened.children).content ?? '')).toMatchObject([
    { type: 'database_embed', database_id: database.id },
    { type: 'column_list', children: [{ children: [{ type: 'database', id: database.id }] }, {}] },
  ]);
  expect(columnsOf(database)).toMatchObject([
    { property_name: 'Book', property_type: 'title' },
    { property_name: 'Code', property_type: 'text' },
    {
      property_name: 'State',
      property_type: 'status',
      property_config: { options: [{ name: 'Read', color: 'green' }] },
    },
  ]);
  // Emma has no page in the archive, so her row exists with an empty body.
  expect(below(database).map((row) => [titleOf(row), bodyOf(row).length])).toEqual([
    ['Dune', 1],
    ['Emma', 0],
  ]);
});

// Each name is awkward in its own way: a bare # would start a fragment, the bracket in "Cut (sh"
// is never closed, the PDF has a blank in its link and a leading ./ in the archive. The top page
// is also called Export-plan, which begins like the folder of an export.
it('follows links to oddly named pages, and keeps the files that words link to with their page', async () => {
  const [home, sharp, cut] = [1, 2, 3].map(exportId);
  const { named, below, titleOf, bodyOf } = await importArchive(
    zipOf({
      [`Export-plan ${home}.md`]: [
        '# Export-plan',
        `[C#](Export-plan/C#%20${sharp}.md)`,
        `[Cut (short)](Export-plan/Cut%20(sh%20${cut}.md)`,
        '![](Export-plan/Cut%20(sh/a.png)',
        '- See [this](Export-plan/b c.pdf)',
      ].join('\n\n'),
      [`Export-plan/C# ${sharp}.md`]: '# C#',
      [`Export-plan/Cut (sh ${cut}.md`]: '# Cut (short)',
      'Export-plan/Cut (sh/a.png': PIXEL,
      './Export-plan/b c.pdf': 'b',
    }),
  );
  // A single page at the top also shows that no file was left over, since those would get a page
  // of their own.
  expect(below(null).map(titleOf)).toEqual(['Export-plan']);
  // The PDF is linked from words within a list item, so it follows the item as a file block.
  expect(bodyOf(named('Export-plan'))).toMatchObject([
    { properties: { page_id: named('C#').id } },
    { properties: { page_id: named('Cut (short)').id } },
    { type: 'image' },
    { type: 'bulleted-list' },
    { type: 'file', name: 'b c.pdf' },
  ]);
});

// Alternative text that merely repeats a file name is no caption, even if numbers or underscores
// differ. Untitled is dropped for the file Untitled 2.png but kept for image 1.png, where it says
// something else. In the last case the paragraph below repeats the caption and adds a link, so the
// two become one caption with the address in brackets.
it.each([
  ['![image.png](P/image%201.png)', ''],
  ['![Untitled](P/image%201.png)', 'Untitled'],
  ['![Untitled](P/Untitled%202.png)', ''],
  ['![Untitled 3](P/Untitled%202.png)', 'Untitled 3'],
  ['![Shot at 10.12.13.png](P/Shot_at_10.12.13.png)', ''],
  ['![image.png](https://e.org/image.png)', ''],
  ['![Seen in **May**](P/image%201.png)\n\nSeen in [May](https://e.org)', 'Seen in May (https://e.org)'],
])('gives the picture of %s the caption "%s", once', async (markdown, caption) => {
  // Every case gets all three pictures, though it links to one at most. The ones without a link
  // must not turn up on the page, which is expected to hold a single block.
  const files = { 'P/image 1.png': PIXEL, 'P/Untitled 2.png': PIXEL, 'P/Shot_at_10.12.13.png': PIXEL };
  const { named, bodyOf } = await importArchive(zipOf({ [`P ${exportId(1)}.md`]: `# P\n\n${markdown}`, ...files }));
  expect(bodyOf(named('P'))).toMatchObject([{ type: 'image', children: [{ text: caption }] }]);
});

// Folders carry no id, so two pages named Same share one folder, and so do two tables named List.
// The link in Parent tells whose page Child is; Apple belongs to the table that has a row of that
// name. In Moved the title is the second column.
it('gives siblings that share a folder their own children, and finds titles in any column', async () => {
  const { named, below, titleOf, bodyOf } = await importArchive(
    zipOf({
      [`Same ${exportId(1)}.md`]: '# Childless',
      [`Same ${exportId(2)}.md`]: `# Parent\n\n[Child](Same/Child%20${exportId(3)}.md)`,
      [`Same/Child ${exportId(3)}.md`]: '# Child',
      [`List ${exportId(4)}.csv`]: 'Name,Cost\nApple,1',
      [`List ${exportId(5)}.csv`]: 'Name,Size\nPear,2',
      [`List/Apple ${exportId(6)}.md`]: '# Apple\n\nCost: 1\n\nRed.',
      [`Moved ${exportId(7)}.csv`]: 'Cost,Name\n3,Plum',
      [`Moved/Plum ${exportId(8)}.md`]: '# Plum\n\nCost: 3\n\nBlue.',
    }),
  );
  expect(below(named('Parent')).map(titleOf)).toEqual(['Child']);
  expect(below(named('Moved')).map(titleOf)).toEqual(['Plum']);
  // Cost is imported_1 for both, although it is the first column in Moved, because the title is
  // not counted. The line with the cost must be gone from the body, which holds just the text.
  for (const [title, cost, text] of [
    ['Apple', 1, 'Red.'],
    ['Plum', 3, 'Blue.'],
  ] as const) {
    expect(named(title).properties.imported_1).toBe(cost);
    expect(bodyOf(named(title))).toMatchObject([{ children: [{ text }] }]);
  }
});

it('keeps all that differs of pages and files with one name, and what is there twice once', async () => {
  // Both parts use the same paths and the same page id. The page, a.txt and index.html differ
  // between them, while both.txt is equal.
  const part = (text: string, file: string) =>
    zipOf({
      [`Export-1/Same ${exportId(1)}.md`]: `# Same\n\n${text}`,
      'Export-1/a.txt': file,
      'Export-1/both.txt': 'both',
      'Export-1/index.html': text,
    });
  const { status, below, titleOf, bodyOf } = await importArchive(
    zipOf({ 'Export-1-Part-1.zip': part('One.', 'one'), 'Export-1-Part-2.zip': part('Two.', 'two') }),
  );
  expect(status).toMatchObject({ status: 'completed', error_message: null });
  const pages = below(null).map((block) => [
    titleOf(block),
    bodyOf(block).map(({ name, children }) => name ?? children),
  ]);
  // The two pages named Same compare as equal strings when sorted, so they keep their order from
  // the workspace. The differing a.txt is there twice, both.txt once, and index.html is not
  // imported as a file.
  expect(pages.sort()).toEqual([
    ['Other files of the import', ['a.txt', 'both.txt', 'a.txt']],
    ['Same', [[{ text: 'One.' }]]],
    ['Same', [[{ text: 'Two.' }]]],
  ]);
});

// Titles of punctuation leave little or nothing in a file name, and v1.0 has its children in the
// folder "v1 0". The attached ZIP is named like an export, but a page links to it, so it has to
// stay a file.
it('loses nothing beside titles of punctuation, in a text column, or of a row without its database', async () => {
  const values = `<table class="properties"><tr class="property-row-text"><th>Owner</th><td>Ada</td></tr></table>`;
  const { named, below, titleOf, bodyOf } = await importArchive(
    zipOf({
      [`Top/ ${exportId(2)}.md`]: '# ???',
      [`Top/... ${exportId(3)}.csv`]: 'Name,Note\nx,Top/a.png\ny,some words',
      [`Top/v1.0 ${exportId(4)}.html`]: htmlPage('v1.0', '', values),
      [`Top/v1 0/Below ${exportId(5)}.md`]: '# Below',
      [`Top ${exportId(1)}.md`]: '# Top\n\n[Export-data.zip](Export-data.zip)',
      'Top/a.png': PIXEL,
      'Export-data.zip': zipOf(page(6, 'attached')),
    }),
  );
  expect(below(named('Top')).map(titleOf)).toEqual(['???', '...', 'v1.0']);
  expect(below(named('v1.0')).map(titleOf)).toEqual(['Below']);
  // The page has property values but no table to belong to, so they are kept as a table in its
  // body.
  expect(bodyOf(named('v1.0'))).toMatchObject([{ rows: [['Owner', 'Ada']] }]);
  expect(bodyOf(named('Top'))).toMatchObject([{ type: 'file' }]);
  // The Note column also holds plain words and so stays text. The picture whose path stands in it
  // would be lost unless it went to the page of other files.
  expect(bodyOf(named('Other files of the import'))).toMatchObject([{ type: 'image' }]);
});

// View has fewer columns and rows than Fruit, but its row agrees with it: Apple costs 1. Other
// says 2 and therefore stays a database. The blank after Cost in the header of Fruit must not hide
// the match.
it('shows a CSV that only repeats the rows of a database as a view of it', async () => {
  const { named, blocks, titleOf, bodyOf } = await importArchive(
    zipOf({
      ...page(1, `[View](Page%201/View%20${exportId(2)}.csv)`),
      [`Page 1/View ${exportId(2)}.csv`]: 'Name,Cost\nApple,1',
      [`Page 1/Other ${exportId(3)}.csv`]: 'Name,Cost\nApple,2',
      [`Fruit ${exportId(4)}.csv`]: 'Name,Cost ,Size\nApple,1,3\nPear,2,4',
      [`Fruit/Apple ${exportId(5)}.md`]: '# Apple\n\nCost : 1\nSize: 3',
    }),
  );
  expect(blocks.filter(({ type }) => type === 'database').map(titleOf)).toEqual(['Fruit', 'Other']);
  expect(bodyOf(named('Page 1'))).toMatchObject([{ type: 'database_embed', database_id: named('Fruit').id }]);
  // The page of Apple holds nothing but its values, which belong to the columns, so no row may
  // have a body.
  expect(blocks.filter(({ type }) => type === 'database_row').flatMap(bodyOf)).toEqual([]);
});

// A has rows 11 to 13 and B has 14 to 16, with none in common. C shows 13 and 14 and so ties both
// to one database of six rows.
it('keeps the text around a bare table, and joins views that overlap only through a third', async () => {
  const table = (...rows: number[]) =>
    `<table class="collection-content"><thead><tr><th>Name</th></tr></thead><tbody>${rows.map((row) => `<tr id="${exportId(row)}"><td>${row}</td></tr>`).join('')}</tbody></table>`;
  const { named, below, titleOf, bodyOf } = await importArchive(
    zipOf({
      [`A ${exportId(1)}.html`]: htmlPage('A', table(11, 12, 13)),
      [`B ${exportId(2)}.html`]: htmlPage('B', table(14, 15, 16)),
      [`C ${exportId(3)}.html`]: htmlPage('C', `<p id="1">Both:</p>${table(13, 14)}`),
    }),
  );
  expect(below(named('A')).map(titleOf)).toEqual(['11', '12', '13', '14', '15', '16']);
  expect(bodyOf(named('C'))).toMatchObject([{ children: [{ text: 'Both:' }] }, { database_id: named('A').id }]);
});

// Comes has Yes, No and a blank, which is a third state that a checkbox cannot hold, so it becomes
// a select. Paid is filled in on every line of the table. Dora's empty value does not count
// against it, because she has a page but no line.
it('takes a blank in a table for no answer yet, and a page without a line in it for nothing', async () => {
  const { named, columnsOf } = await importArchive(
    zipOf({
      [`Guests ${exportId(1)}.csv`]: 'Name,Comes,Paid\nAnn,Yes,No\nBen,No,Yes\nCy,,Yes',
      [`Guests/Dora ${exportId(2)}.md`]: '# Dora\n\nPaid:\n\nIs new.',
    }),
  );
  const types = columnsOf(named('Guests')).map(({ property_type }) => property_type);
  expect(types).toEqual(['title', 'select', 'checkbox']);
  expect(['Ann', 'Ben', 'Cy'].map((name) => named(name).properties.imported_1)).toEqual([
    'option_1',
    'option_2',
    undefined,
  ]);
});

// The title and the note run over a line break, and the page has bold marks that the table lacks.
// Title and values must still be recognized as those of the row and removed, leaving the last
// paragraph.
it('takes a title and values of several lines off the page of a row', async () => {
  const { named, below, bodyOf } = await importArchive(
    zipOf({
      [`List ${exportId(1)}.csv`]: 'Name,Note,Cost\n"Two\nlines","a b\nc",1',
      [`List/Two lines ${exportId(2)}.md`]: '# Two\nlines\n\nNote: a **b**\nc\nCost: 1\n\nText.',
    }),
  );
  expect(below(named('List')).map(bodyOf)).toMatchObject([[{ children: [{ text: 'Text.' }] }]]);
});

// The first text has one byte for each letter, which is not valid UTF-8 for the umlaut and the
// sharp s. The table is UTF-16 and begins with a byte order mark.
it('reads texts and tables as Windows saves them', async () => {
  const { below, titleOf, named, bodyOf } = await importArchive(
    zipOf({
      [`Plan ${exportId(1)}.md`]: Buffer.from('# Plan\n\nGrößer', 'latin1'),
      [`Sizes ${exportId(2)}.csv`]: Buffer.from('\ufeffName,Cost\nGröße,1', 'utf16le'),
    }),
  );
  expect(bodyOf(named('Plan'))).toMatchObject([{ children: [{ text: 'Größer' }] }]);
  expect(below(named('Sizes')).map(titleOf)).toEqual(['Größe']);
});

// By the rules of Markdown, a blank line ends a table, a link without words shows nothing, and a
// bracket with a colon can be read as a link definition that vanishes. The text has to survive in
// each case; just the icon's markup may go.
it('keeps cells of several lines, links without words and remarks in brackets, and drops the markup of icons', async () => {
  const text = [
    '| a | b |\n| --- | --- |\n| one\n\ntwo | three |\n| x | y |',
    '[](https://example.com/a)',
    '[Note]: remember',
    '<aside>\n<img src="/icons/a.svg" alt="a" width="40px" /> Mind this\n\n</aside>',
  ].join('\n\n');
  const { named, bodyOf } = await importArchive(zipOf(page(1, text)));
  expect(bodyOf(named('Page 1'))).toMatchObject([
    {
      rows: [
        ['a', 'b'],
        ['one\n\ntwo', 'three'],
        ['x', 'y'],
      ],
    },
    { children: [{ text: 'https://example.com/a', href: 'https://example.com/a' }] },
    { children: [{ text: '[Note]: remember' }] },
    { type: 'callout', children: [{ text: 'Mind this' }] },
  ]);
});

/**
 * The id comes from the number, so pages of one archive need different numbers. Tests further up
 * can use this constant because their bodies run after the module has been evaluated.
 */
const page = (number: number, text: string): Files => ({
  [`Page ${number} ${exportId(number)}.md`]: `# Page ${number}\n\n${text}`,
});

/** The archive with other letters in place of some that it stores unpacked. */
function corrupt(files: Files, letters: string): Uint8Array<ArrayBuffer> {
  // Zero turns packing off, so the letters can be found as they are. Replacing them by as many
  // question marks keeps every offset in the archive right, and just the checksum of that entry no
  // longer fits. The first match is changed, so the letters must not occur in an earlier name.
  const archive = Buffer.from(zipOf(files, 0));
  return new Uint8Array(archive.fill('?', archive.indexOf(letters), archive.indexOf(letters) + letters.length));
}

// Archives are given as functions, so each is built when its own case runs.
it.each<[string, () => Uint8Array<ArrayBuffer>, RegExp]>([
  ['a file that is no archive', () => new TextEncoder().encode('hello'), /not a ZIP archive, or it is damaged/],
  ['an archive that was cut off', () => markdownExport().slice(0, 900), /not a ZIP archive, or it is damaged/],
  ['a damaged part', () => corrupt({ 'Export-1-Part-1.zip': zipOf(page(1, 'words'), 0) }, 'words'), /damaged/],
  ['an archive of other things', () => zipOf({ 'notes.md': '# Notes' }), /not a Notion export/],
  ['a name that leads out', () => zipOf({ ...page(1, ''), '../../evil.png': 'x' }), /leads out of its folder/],
  ['a bomb', () => zipOf({ ...page(1, ''), 'zeros.bin': new Uint8Array(30e6) }), /\d+ times its size/],
  [
    'a bomb in a part',
    () => zipOf({ 'Export-1-Part-1.zip': zipOf({ ...page(1, ''), z: new Uint8Array(30e6) }) }),
    /times its size/,
  ],
])('refuses %s and keeps nothing of it', async (_name, archive, sentence) => {
  const user = await newUser();
  const reply = await upload(user, archive());
  // The refusal is the reply to the upload itself. No jobs are drained here, and the folder must
  // already be empty when the reply arrives.
  expect([reply.status, (await reply.json()).error]).toEqual([400, expect.stringMatching(sentence)]);
  expect(await leftInFolder()).toEqual([]);
  expect((await workspaceOf(user)).blocks).toEqual([]);
});

it('names a page that cannot be read, and imports the others', async () => {
  const { status, named, bodyOf } = await importArchive(
    corrupt({ ...page(1, 'spoiled'), ...page(2, 'whole') }, 'spoiled'),
  );
  // An import can be completed and still carry a message. The damaged page is made all the same,
  // with a note in its body, so that its place is not lost.
  expect(status).toMatchObject({ status: 'completed', error_message: 'The page "Page 1" could not be read.' });
  expect(JSON.stringify(bodyOf(named('Page 1')))).toContain('could not be read');
  expect(bodyOf(named('Page 2'))).toMatchObject([{ children: [{ text: 'whole' }] }]);
});

it('takes back what it had stored when it fails', async () => {
  // The picture is intact, so there is a stored file to take back as well.
  const files: Files = { 'a.png': PIXEL };
  // More than one slice is stored before it turns out that no page can be read.
  for (let number = 1; number <= 200; number += 1) Object.assign(files, page(number, 'spoiled'));
  // Latin-1 maps each byte to one character and back, so the archive survives the trip through a
  // string. Unlike corrupt, this spoils all 200 pages.
  const archive = Buffer.from(zipOf(files, 0)).toString('latin1').replaceAll('spoiled', '???????');
  const { user, status, blocks } = await importArchive(new Uint8Array(Buffer.from(archive, 'latin1')));
  expect(status).toMatchObject({
    status: 'failed',
    error_message: expect.stringMatching(/damaged.*Nothing was imported/),
  });
  expect(blocks).toEqual([]);
  // Files of an import lie below the id of the user, so an empty list there shows that none was
  // left behind.
  expect((await user.client.storage.from('talvo-mindra-media').list(user.id)).data).toEqual([]);
  expect(await leftInFolder()).toEqual([]);
});

// While the import runs, the owner moves a page into the first imported page and writes in the
// second. A failed import removes its pages, but not those two if the changes came in time.
it('keeps what its owner has put or written in its pages when it fails', async () => {
  const user = await newUser();
  const create = async (body: object) => (await user.send<{ id: string }>('POST', '/v1/pages', body)).id;
  const [diary, shelf] = [await create({ title: 'Diary' }), await create({ title: 'Shelf' })];
  const day = await create({ title: 'Monday', parent_id: diary });
  const files: Files = {};
  for (let number = 1; number <= 200; number += 1) Object.assign(files, page(number, 'spoiled'));
  const archive = Buffer.from(zipOf(files, 0)).toString('latin1').replaceAll('spoiled', '???????');
  // The listener takes the first two new blocks for imported ones. The three pages created above
  // must therefore have been reported before it is added.
  await server.context.database.catchUp();
  const changes: Promise<Response>[] = [];
  const stop = server.context.database.onChange(({ table, type, record }) => {
    if (table !== 'blocks' || type !== 'INSERT' || changes.length === 2) return;
    // The first imported block becomes the parent of Diary, which has a page of its own below it.
    // The second gets words of the owner.
    const [id, body] =
      changes.length === 0 ? [diary, { parent_id: record?.id }] : [record?.id, { content: 'My words' }];
    // Only collects the promises, as the import goes on meanwhile. The answers are awaited after
    // the jobs have been drained.
    changes.push(user.api(`/v1/pages/${id}`, { method: 'PUT', body }));
  });
  const { importId } = await (await upload(user, new Uint8Array(Buffer.from(archive, 'latin1')))).json();
  await server.jobs.drain();
  stop();
  // On a busy machine the page may be gone before its change arrives, which is refused then.
  const answers = (await Promise.all(changes)).map(({ ok }) => ok);
  // May be 0, 1 or 2, depending on which changes arrived in time. The expectations below follow
  // from it.
  const kept = answers.filter(Boolean).length;
  expect(await user.send('GET', `/v1/import/status/${importId}`)).toMatchObject({
    status: 'failed',
    error_message: expect.stringContaining(
      kept > 0 ? 'Only pages that hold something of yours were kept' : 'Nothing was imported',
    ),
  });
  const { blocks } = await workspaceOf(user);
  // The owner's three pages stay in any case, and each accepted change keeps one imported page.
  // With both accepted that makes 5.
  expect(blocks.length).toBe(3 + kept);
  expect(blocks.map(({ id }) => id)).toEqual(expect.arrayContaining([diary, day, shelf]));
  expect(blocks.filter(({ content }) => String(content).includes('My words'))).toHaveLength(answers[1] ? 1 : 0);
});

// Page 0 has 200 pages below it and is deleted as soon as it is stored. The import must then
// neither fail nor store the rest as orphans, and Page 300 beside it has to arrive.
it('skips what lies below a page that is deleted while it runs', async () => {
  const user = await newUser();
  const files: Files = { ...page(0, 'top') };
  // The file holds a single page here, so this is its path. Without the .md it is the folder that
  // the pages below go into.
  const [name = ''] = Object.keys(files);
  for (let number = 1; number <= 200; number += 1) {
    for (const [path, text] of Object.entries(page(number, 'below')))
      files[`${name.replace(/\.md$/, '')}/${path}`] = text;
  }
  let deletion: Promise<unknown> | undefined;
  const stop = server.context.database.onChange(({ table, record }) => {
    // Waits for the first block without a parent and reacts once: the pending deletion makes later
    // calls return.
    if (table !== 'blocks' || !record || record.parent_id || deletion) return;
    deletion = user.api(`/v1/pages/${record.id}?permanent=true`, { method: 'DELETE' });
  });
  const { importId } = await (await upload(user, zipOf({ ...files, ...page(300, 'beside') }))).json();
  await server.jobs.drain();
  stop();
  // Awaited before the workspace is read, or the deletion might still be under way then.
  await deletion;
  expect(await user.send('GET', `/v1/import/status/${importId}`)).toMatchObject({ status: 'completed' });
  expect((await workspaceOf(user)).blocks.map(({ properties }) => properties.title)).toEqual(['Page 300']);
});

// An external database has a disk of its own.
it.skipIf(TEST_POSTGRES)(
  'gives up its room on a full disk, and says why it failed once that can be stored',
  async () => {
    // The server reads both through functions, so a test can fill the disk or move the clock while
    // it runs.
    let [freeBytes, clockAhead] = [2 ** 40, 0];
    const full = await startTestServer({ freeBytes: () => freeBytes, now: () => new Date(Date.now() + clockAhead) });
    try {
      const user = await newUser(full);
      const { importId } = await (await upload(user, zipOf(page(1, 'words')), full)).json();
      // Leaves 100 MiB of the former 1 TiB, after the upload has been accepted with plenty of
      // room.
      freeBytes = 100 * 2 ** 20;
      // Moves the clock on by a minute before the jobs are drained, so that a retry which waits
      // for its time can become due.
      const tryAgain = async () => {
        clockAhead += 60_000;
        await full.jobs.drain();
      };
      for (let tries = 0; tries < 3; tries += 1) await tryAgain();
      // The upload has been removed to give its room back. What remains is the note of the
      // failure, which waits here until the database can take it.
      expect(await readdir(join(full.dataDir, 'imports', importId))).toEqual(['failure']);
      // With room again, one more try is enough to store the status and its message.
      freeBytes = 2 ** 40;
      await tryAgain();
      expect(await user.send('GET', `/v1/import/status/${importId}`)).toMatchObject({
        status: 'failed',
        error_message: expect.stringMatching(/disk is full.*Nothing was imported\./),
      });
    } finally {
      await full.close();
    }
  },
);

it('goes on after a restart, and makes each page once', async () => {
  // Both servers get this folder, so the second finds the database and the unpacked import that
  // the first one left.
  const dataDir = join(server.dataDir, 'restarted');
  const first = await startTestServer({ dataDir });
  const user = await newUser(first);
  // So many pages that the import is still running when its first progress is seen.
  const files: Files = Object.assign({}, ...Array.from({ length: 1500 }, (_, number) => page(number, 'words')));
  const { importId } = await (await upload(user, zipOf(files), first)).json();
  const statusOf = () => user.send<Status>('GET', `/v1/import/status/${importId}`);
  // Asks every 5 ms, to close the server soon after the first pages have been counted and long
  // before the last.
  await vi.waitFor(async () => expect((await statusOf()).processed_items).toBeGreaterThan(0), {
    timeout: 30_000,
    interval: 5,
  });
  await first.close();

  const second = await startTestServer({ dataDir });
  try {
    await second.jobs.drain();
    // Asks the database directly, since the account's client belongs to the first server, which is
    // closed. The cast turns the bigint of count into an int, which can be compared with a plain
    // number.
    const [stored] = await second.context.database.asService((sql) =>
      sql.query(
        'select status, processed_items, (select count(*)::int from talvo_mindra.blocks) as pages from talvo_mindra.imports',
      ),
    );
    // A page made again after the restart would raise the count of blocks above 1500, and a
    // skipped one would lower it.
    expect(stored).toEqual({ status: 'completed', processed_items: 1500, pages: 1500 });
  } finally {
    await second.close();
  }
}, 90_000);
