/*
 * Runs deletions of a large book of pages against a real test server and interferes while they are
 * under way. Each test builds its own book, hooks into the database's commits, and sends further
 * requests at the first commit that reports a deleted row. It then compares the answers and the
 * titles that are left below a page. The server and its one user are shared by all tests, so each
 * has to detach its hook with stop().
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';

/**
 * A book has 1 + 120 + 120 * 5 = 721 pages. The chapters alone exceed the DELETE_SLICE of 100, so
 * deleteBlocks needs several transactions, and other requests can get in between them.
 */
const CHAPTERS = 120;
const SECTIONS = 5;

let server: TestServer;
let ada: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  ada = await server.signUp('ada@example.com');
}, 60_000);
afterAll(() => server.close());

const create = async (body: object) => (await ada.send<{ id: string }>('POST', '/v1/pages', body)).id;
const query = <Row>(text: string, values: unknown[]) =>
  server.context.database.asUser({ userId: ada.id, email: null }, (sql) => sql.query<Row>(text, values));
const deleteForGood = async (id: string) =>
  (await ada.api(`/v1/pages/${id}?permanent=true`, { method: 'DELETE' })).status;
/**
 * Gives the titles of the page and of all below it, or an empty list when the page itself is gone.
 * `union` drops rows that it has seen, so a circle of parents would end too.
 */
const titlesBelow = async (id: string) =>
  (
    await query<{ title: string }>(
      `with recursive below as (
         select id, properties ->> 'title' as title from talvo_mindra.blocks where id = $1
         union select block.id, block.properties ->> 'title' from talvo_mindra.blocks block join below on parent_id = below.id)
       select title from below order by title`,
      [id],
    )
  ).map(({ title }) => title);

/** A book of chapters with sections, named "c7" and "c7 s1". */
async function createBook(): Promise<string> {
  const book = await create({ title: 'Book' });
  // `parent` and `title` are SQL expressions, not values: they are evaluated for each generated
  // row. With chapter 7 and section 1, the second call below makes the id "<book> c7 s1" under the
  // parent "<book> c7".
  const add = (parent: string, title: string, count: number) =>
    query(
      `insert into talvo_mindra.blocks (id, type, parent_id, properties)
       select $1 || ' ' || ${title}, 'page', ${parent}, jsonb_build_object('title', ${title})
       from generate_series(1, $2::int) chapter, generate_series(1, $3::int) section`,
      [book, CHAPTERS, count],
    );
  // A count of 1 gives one row for each chapter. The chapters go first, as the sections name them
  // as parents.
  await add('$1', `'c' || chapter`, 1);
  await add(`$1 || ' c' || chapter`, `'c' || chapter || ' s' || section`, SECTIONS);
  return book;
}

test.each(['the trash', 'a table request'])(
  'a large deletion through %s leaves what is moved out, written or put below it meanwhile',
  async (way) => {
    const book = await createBook();
    const shelf = await create({ title: 'Shelf' });
    const note = await create({ title: 'Note' });
    const chapter = (number: number) => `${book} c${number}`;
    const answers: Promise<number>[] = [];
    const stop = server.context.database.onCommit((changes) => {
      // Every slice reports its own deletions, but the four requests may go out only once. The
      // list is filled in the same call, so the next commit already finds it filled.
      if (answers.length > 0 || !changes.some(({ type }) => type === 'DELETE')) return;
      const put = (id: string, body: object) => ada.api(`/v1/pages/${id}`, { method: 'PUT', body });
      // One request for each way to keep a page: c120 moves out to the shelf, the note moves below
      // c119, c118 s1 is written, and a new page is made below c117.
      const requests = [
        put(chapter(CHAPTERS), { parent_id: shelf }),
        put(note, { parent_id: chapter(CHAPTERS - 1) }),
        put(`${chapter(CHAPTERS - 2)} s1`, { content: 'Words' }),
        ada.api('/v1/pages', { method: 'POST', body: { title: 'New', parent_id: chapter(CHAPTERS - 3) } }),
      ];
      answers.push(...requests.map(async (reply) => (await reply).status));
    });
    if (way === 'the trash') expect(await deleteForGood(book)).toBe(409);
    else await ada.client.from('blocks').delete().eq('id', book);
    // Detaching the hook before it has seen a deletion would leave the requests unsent.
    await vi.waitFor(() => expect(answers).not.toEqual([]));
    stop();

    // Nobody can move a page into the trash by moving it below another one.
    const putBelow = way === 'the trash' ? [] : [`c${CHAPTERS - 1}`, 'Note'];
    expect(await Promise.all(answers)).toEqual([200, putBelow.length > 0 ? 200 : 409, 200, 201]);
    // Chapter 120 takes its sections along: c120 and c120 s1 to c120 s5.
    const moved = [CHAPTERS, ...Array.from({ length: SECTIONS }, (_, n) => `${CHAPTERS} s${n + 1}`)];
    expect(await titlesBelow(shelf)).toEqual(['Shelf', ...moved.map((name) => `c${name}`)].sort());
    const last = `c${CHAPTERS - 2}`;
    // A written page keeps the pages above it but not its siblings: c118 stays with s1, while s2
    // to s5 go. With the trash, five titles remain; with the table request, c119 and Note make it
    // seven.
    expect(await titlesBelow(book)).toEqual(
      ['Book', ...putBelow, last, `${last} s1`, `c${CHAPTERS - 3}`, 'New'].sort(),
    );
  },
  60_000,
);

// The restore writes the book after the deletion's start time. holdLevels then no longer holds it,
// so nothing below counts as being in place, and the remaining slices delete nothing.
test('a page that is restored while it is deleted keeps the rest, and is deleted whole when it is left alone', async () => {
  const book = await createBook();
  let restored: PromiseLike<unknown> | undefined;
  const stop = server.context.database.onCommit((changes) => {
    // then() starts the update within the hook without waiting for it, and ??= keeps later slices
    // from starting another.
    if (changes.some(({ type }) => type === 'DELETE'))
      restored ??= ada.client.from('blocks').update({ in_trash: false }).eq('id', book).then();
  });
  expect(await deleteForGood(book)).toBe(409);
  stop();
  await restored;
  // How many sections went before the restore depends on timing, so the test only asks for more
  // than 120 of the 721 titles.
  expect((await titlesBelow(book)).length).toBeGreaterThan(CHAPTERS);
  expect(await deleteForGood(book)).toBe(200);
  expect(await titlesBelow(book)).toEqual([]);
}, 60_000);

// Two deletions overlap here: that of the book, and that of the shelf which holds it. Both have to
// succeed, although each may find pages that the other has already deleted.
test('whoever empties the trash also gets rid of a large page that lay below another one there', async () => {
  const shelf = await create({ title: 'Shelf' });
  const book = await createBook();
  await ada.send('PUT', `/v1/pages/${book}`, { parent_id: shelf });
  for (const id of [book, shelf]) await ada.send('DELETE', `/v1/pages/${id}`);
  let other: Promise<number> | undefined;
  const stop = server.context.database.onCommit((changes) => {
    if (changes.some(({ type }) => type === 'DELETE')) other ??= deleteForGood(shelf);
  });
  // The elements are evaluated in order: `other` is read only after the first deletion has ended,
  // when the hook has set it.
  expect([await deleteForGood(book), await other]).toEqual([200, 200]);
  stop();
  expect(await titlesBelow(book)).toEqual([]);
}, 60_000);

// Both requests carry the same Idempotency-Key. The second one reads the titles as soon as it is
// answered, so a reply that came before the last slice would show up as titles that are left.
test('a large deletion that is asked for again while it runs is answered when all is gone', async () => {
  const book = await createBook();
  await ada.send('DELETE', `/v1/pages/${book}`);
  const headers = { 'Idempotency-Key': 'empty the trash' };
  const remove = () => ada.api(`/v1/pages/${book}?permanent=true`, { method: 'DELETE', headers });
  let left: Promise<[number, string[]]> | undefined;
  const stop = server.context.database.onCommit((changes) => {
    if (changes.some(({ type }) => type === 'DELETE')) {
      left ??= remove().then(async ({ status }) => [status, await titlesBelow(book)]);
    }
  });
  expect((await remove()).status).toBe(200);
  stop();
  expect(await left).toEqual([200, []]);
}, 60_000);
