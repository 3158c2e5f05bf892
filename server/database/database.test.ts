/*
 * Checks the promises of the `Database` interface against a real engine: the embedded one, or an
 * external PostgreSQL when `TEST_POSTGRES` is set. One database is opened for the whole run, with
 * a followed table `notes` whose rows belong to their owner. Most work goes through `asUser` as
 * ada or bob, while `asService` sets up and inspects without their limits. Committed changes reach
 * the shared list `changes`, which is complete only after `catchUp`. Tests that wear out or stop
 * an engine open one in a folder of their own, so that the shared one is left alone.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { PGlite } from '@electric-sql/pglite';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { postgresSettings, preparedDatabase, TEST_POSTGRES } from '../testing';
import { type Database, DatabaseBusyError, databaseFault, type RowChange, type Sql } from './database';
import { ensureDatabaseFolder } from './databaseFolder';
import { openEmbeddedDatabase } from './embeddedDatabase';
import { openExternalDatabase } from './externalDatabase';
import { runMaintenance } from './maintenance';

const ada = { userId: '00000000-0000-4000-8000-00000000000a', email: null };
const bob = { userId: '00000000-0000-4000-8000-00000000000b', email: null };

let folder: string;
let database: Database;
const changes: RowChange[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'workspace-database-'));
  // The tests of hanging and endless work wait until this limit has passed, so a short one keeps
  // them quick.
  const options = { requestTimeoutMs: 3000, onBackgroundError: () => {} };
  if (TEST_POSTGRES) {
    database = await openExternalDatabase((await postgresSettings(folder, TEST_POSTGRES)).DATABASE_URL, options);
  } else {
    await ensureDatabaseFolder(join(folder, 'database'), await preparedDatabase());
    database = await openEmbeddedDatabase(join(folder, 'database'), options);
  }
  await database.asService(async (sql) => {
    // The default fills in the caller's id, so an insert through `asUser` belongs to that user
    // without naming an owner.
    await sql.query('create table talvo_mindra.notes (id int primary key, owner uuid default auth.uid(), body text)');
    await sql.query('alter table talvo_mindra.notes enable row level security');
    // A policy with only `using` applies the same condition to new rows. That is why an insert in
    // somebody else's name is refused and not just hidden.
    await sql.query('create policy own on talvo_mindra.notes using (owner = auth.uid())');
    await sql.query("select notices.follow('talvo_mindra.notes')");
  });
  database.onChange((change) => changes.push(change));
}, 60_000);
beforeEach(async () => {
  await database.asService((sql) => sql.query('delete from talvo_mindra.notes'));
  // The deletions above are announced too. Without waiting for them, they could arrive after the
  // list is emptied and turn up in the next test.
  await database.catchUp();
  changes.length = 0;
});
afterAll(async () => {
  await database.close();
  await rm(folder, { recursive: true, force: true });
});

const write = (id: number, body = '') =>
  database.asUser(ada, (sql) => sql.query('insert into talvo_mindra.notes (id, body) values ($1, $2)', [id, body]));

test('each committed change is announced once, in order, with its whole rows', async () => {
  // Each of these characters takes two bytes in UTF-8, so the text is 300,000 characters but
  // 600,000 bytes long. A mix-up of the two lengths, or a cut inside a character, would show in
  // the comparison.
  const long = 'ä'.repeat(300_000);
  await write(1, long);
  await write(2);
  await database.asUser(ada, async (sql) => {
    // One statement changes both rows: 1 becomes 11 and 2 becomes 12. The deletion that follows in
    // the same transaction must therefore report 11 as the old id, not 1.
    await sql.query('update talvo_mindra.notes set id = id + 10');
    await sql.query('delete from talvo_mindra.notes where id = 11');
  });
  await database.catchUp();
  expect(changes.map(({ type, old, record }) => [type, old?.id, record?.id])).toEqual([
    ['INSERT', undefined, 1],
    ['INSERT', undefined, 2],
    ['UPDATE', 1, 11],
    ['UPDATE', 2, 12],
    ['DELETE', 11, undefined],
  ]);
  expect(changes[0]?.record?.body).toBe(long);
  expect(changes[4]?.old?.body).toBe(long);
});

test.skipIf(TEST_POSTGRES)('a save goes before what else its user waits for', async () => {
  const order: string[] = [];
  const ask = (name: string, isSave = false) => {
    const work = async (sql: Sql) => {
      await sql.query('select 1');
      order.push(name);
    };
    return database.asUser(ada, work, { isSave });
  };
  // The first request has its turn before the saves are asked for. The saves then overtake the
  // second list, but keep their order among themselves.
  await Promise.all([ask('list'), ask('longer list'), ask('save', true), ask('later save', true)]);
  expect(order).toEqual(['list', 'save', 'later save', 'longer list']);
});

test('a user who saves all the time still gets answers', async () => {
  let saves = 0;
  let isAnswered = false;
  const saver = async () => {
    // Each of the 20 savers asks for its next save as soon as the last is done, so the user's
    // saves keep arriving. The limit of 300 ends the test even if the plain read never gets a
    // turn.
    for (; !isAnswered && saves < 300; saves += 1) {
      await database.asUser(ada, (sql) => sql.query('select 1'), { isSave: true });
    }
  };
  const savers = Array.from({ length: 20 }, saver);
  await database.asUser(ada, (sql) => sql.query('select 1'));
  isAnswered = true;
  await Promise.all(savers);
  // The count reaches 300 if the savers had to run out first. A lower one means that the read was
  // answered while they were still saving.
  expect(saves).toBeLessThan(300);
});

test('a change of thousands of rows after a change of one ends in time, and pairs each row with its old state', async () => {
  await database.asUser(ada, (sql) => sql.query('insert into talvo_mindra.notes (id) select generate_series(1, 2000)'));
  const change = (condition: string) =>
    database.asUser(ada, (sql) => sql.query(`update talvo_mindra.notes set body = 'new' where ${condition}`));
  await change('id = 1');
  await change('id > 1');
  await database.catchUp();
  // The first update gives one pair and the second 1,999, together 2,000. The announced inserts
  // drop out, because they have no old id to match the new one.
  expect(changes.filter(({ old, record }) => old?.id === record?.id && old?.body === null)).toHaveLength(2000);
});

test('a prepared statement that was planned for a small table uses the index once the table has grown', async () => {
  // This counts the sequential scans of the table within the current transaction, so both readings
  // and the statement between them must share one transaction.
  const scans = "select pg_stat_get_xact_numscans('talvo_mindra.small'::regclass) as count";
  const readsWholeTable = () =>
    database.asService(async (sql) => {
      const [before] = await sql.query(scans);
      await sql.query('select body from talvo_mindra.small where id = $1', [1], { prepared: true });
      return (await sql.query(scans))[0]?.count !== before?.count;
    });
  // The statistics are taken while the table holds one row, and with autovacuum off nothing
  // refreshes them in the background. The planner thus keeps believing that reading the whole
  // table is cheapest.
  await database.asService((sql) =>
    sql.query(`create table talvo_mindra.small (id int primary key, body text) with (autovacuum_enabled = off);
      select notices.follow('talvo_mindra.small'); insert into talvo_mindra.small values (1); analyze talvo_mindra.small`),
  );
  // PostgreSQL plans the first five runs of a prepared statement for their actual values, and may
  // then settle on one general plan. Ten runs go past that point.
  for (let time = 0; time < 10; time += 1) expect(await readsWholeTable()).toBe(true);
  await database.asService((sql) => sql.query('insert into talvo_mindra.small select generate_series(2, 2000)'));
  await database.catchUp();
  expect(await readsWholeTable()).toBe(false);
});

test('a failed first statement leaves no way to run the next outside the transaction', async () => {
  const failed = database.asUser(ada, async (sql) => {
    // The text is not valid SQL, and the work swallows the error and goes on. The next statement
    // must still meet the failed transaction.
    await sql.query('no statement $1', [1]).catch(() => {});
    // The row names bob as its owner, which ada's rights do not allow. It could only be stored if
    // the statement escaped her transaction.
    await sql.query('insert into talvo_mindra.notes values ($1, $2)', [1, bob.userId]);
  });
  await expect(failed).rejects.toThrow();
  // A select without columns still returns one empty object for each row, so an empty list proves
  // that there are no rows. Full rights are needed to see one that belongs to bob.
  expect(await database.asService((sql) => sql.query('select from talvo_mindra.notes'))).toEqual([]);
});

test('what was undone is not announced, and neither is what a part of a transaction took back', async () => {
  const failed = database.asUser(ada, async (sql) => {
    await sql.query("insert into talvo_mindra.notes values (1, $1, 'lost')", [ada.userId]);
    throw new Error('changed my mind');
  });
  await expect(failed).rejects.toThrow('changed my mind');
  await database.asUser(ada, async (sql) => {
    // This transaction does commit, but the row written after the savepoint is taken back. Only
    // row 3 may be announced, neither 2 nor the 1 of the failed transaction above.
    await sql.query('savepoint here');
    await sql.query("insert into talvo_mindra.notes values (2, $1, 'lost')", [ada.userId]);
    await sql.query('rollback to here');
    await sql.query("insert into talvo_mindra.notes values (3, $1, 'kept')", [ada.userId]);
  });
  await database.catchUp();
  expect(changes.map(({ record }) => record?.id)).toEqual([3]);
});

test("a user's transaction reads and changes only what the access rules allow", async () => {
  await write(1, 'secret');
  // Row-level security hides foreign rows from reading and updating instead of raising an error,
  // so both lists are empty. Only the insert with a foreign owner fails outright.
  const [seen, changed] = await database.asUser(bob, async (sql) => [
    await sql.query('select * from talvo_mindra.notes'),
    await sql.query("update talvo_mindra.notes set body = 'mine' returning id"),
  ]);
  expect([seen, changed]).toEqual([[], []]);
  const stolen = database.asUser(bob, (sql) =>
    sql.query("insert into talvo_mindra.notes values (2, $1, 'forged')", [ada.userId]),
  );
  await expect(stolen).rejects.toThrow('row-level security');
});

test('the error of a refused statement, which ends up in the log, holds none of its values', async () => {
  // The second insert with id 1 breaks the primary key. Its refusal becomes the resolved value, so
  // that its contents can be examined below.
  const error: unknown = await write(1)
    .then(() => write(1, 'my secret'))
    .catch((refusal) => refusal);
  // 23505 is PostgreSQL's code for a unique violation. Checking it makes sure that the text is
  // searched for in the right error.
  expect(databaseFault(error)?.code).toBe('23505');
  // `inspect` also prints the properties attached to an error, where a driver may put the
  // parameters or the detail, and not just its message.
  expect(inspect(error)).not.toContain('my secret');
});

test('a request that holds the database too long is undone, and the next one has its turn', async () => {
  const hanging = database.asUser(ada, async (sql) => {
    await sql.query("insert into talvo_mindra.notes (id, body) values (1, 'half')");
    // No statement is running while this waits, so there is nothing to cancel in the engine. Only
    // the deadline on the transaction can end it.
    await new Promise(() => {});
  });
  const next = database.asUser(ada, (sql) => sql.query('select id from talvo_mindra.notes'));
  await expect(hanging).rejects.toThrow(DatabaseBusyError);
  // The same user would see row 1 if it had been committed. The empty list shows that the insert
  // was undone before this read ran.
  expect(await next).toEqual([]);
});

test.each<[string, Database['asService']]>([
  ['of one account', (work) => database.asUser(ada, work)],
  ["of visitors' requests", (work) => database.asService(work)],
])("a long queue %s does not keep another account's transaction waiting", async (_, transact) => {
  let started = 0;
  // One after another, these 200 transactions would sleep for at least a second in total.
  const queue = Array.from({ length: 200 }, () =>
    transact((sql) => {
      started += 1;
      return sql.query('select pg_sleep(0.005)');
    }),
  );
  // The work returns the counter as it stands when bob's turn comes, which is how many of the
  // queue went before him.
  const startedBefore = await database.asUser(bob, async () => started);
  await Promise.all(queue);
  expect(startedBefore).toBeLessThan(150);
});

test('nothing is read for a client that has left, so that its next request has its turn soon', async () => {
  let started = 0;
  const read = () =>
    database.asUser(
      ada,
      async (sql) => {
        started += 1;
        await sql.query('select pg_sleep(0.005)');
      },
      { givesWay: true, isWanted: () => started === 0 },
    );
  const reads = await Promise.allSettled(Array.from({ length: 100 }, read));
  const refusals = reads.flatMap((one) => (one.status === 'rejected' ? [one.reason] : []));
  // An external database has begun some of them at once.
  expect(started).toBeLessThan(50);
  // Started and refused reads must add up to 100, so none may vanish or fail with some other
  // error.
  expect(refusals).toEqual(Array(100 - started).fill(expect.any(DatabaseBusyError)));
});

/**
 * Pairs each of 100,000 rows with each of 100,000 others. Counting these ten billion pairs takes
 * far longer than the limits in these tests.
 */
const ENDLESS = 'select count(*) from generate_series(1, 100000) one, generate_series(1, 100000) other';

test('reading that never ends gives way to everybody else, and is refused in the end', async () => {
  let isRefused = false;
  const endless = database.asUser(ada, (sql) => sql.query(ENDLESS), { givesWay: true });
  // The expectation is attached before the loop starts, so that the rejection has a handler
  // whenever it comes. `finally` passes the rejection on after setting the flag that ends the
  // loop.
  const refusal = expect(endless.finally(() => (isRefused = true))).rejects.toThrow('took too long');
  let answers = 0;
  while (!isRefused) {
    await database.asUser(bob, (sql) => sql.query('select 1'));
    // An answer that arrives after the refusal does not count, since it may have been waiting for
    // the endless read to end.
    if (!isRefused) answers += 1;
  }
  await refusal;
  expect(answers).toBeGreaterThan(1);
}, 20_000);

test('accounts that read slowly, as often as they like, leave everybody else their turn', async () => {
  // Works as a switch: while it gives true, reads may start and start again, and once it gives
  // false the waiting ones are dropped.
  const isEndless = vi.fn(() => true);
  // Replaces the last letter of ada's id, which makes three other accounts. With 12 reads each, 36
  // endless reads compete for turns.
  const readers = ['c', 'd', 'e'].map((letter) => ({ userId: ada.userId.replace(/a$/, letter), email: null }));
  const reads = readers.flatMap((reader) =>
    Array.from({ length: 12 }, () =>
      database.asUser(reader, (sql) => sql.query(ENDLESS), { givesWay: true, isWanted: isEndless }).catch(() => {}),
    ),
  );
  // Resolves to a text as soon as one read ends. If that happens before the other request is
  // answered, the race below gives this text instead of true and the test fails.
  const first = Promise.race(reads).then(() => 'a read has ended');
  // Bob asks only once the reads have begun to get turns. Otherwise he might be served before
  // there is anything to compete with.
  await vi.waitFor(() => expect(isEndless).toHaveBeenCalled());
  const isAnswered = (work: Promise<unknown>) => Promise.race([work.then(() => true), first]);
  expect(await isAnswered(database.asUser(bob, (sql) => sql.query('select 1'), { isSave: true }))).toBe(true);
  expect(await isAnswered(database.asService((sql) => sql.query('select 1')))).toBe(true);
  // Without this, the reads still waiting would each take their turns until they are refused, and
  // the test would last much longer.
  isEndless.mockReturnValue(false);
  await Promise.all(reads);
}, 60_000);

test('a statement that never ends is stopped, and what was committed before it is still there', async () => {
  await write(1);
  const endless = database.asUser(ada, async (sql) => {
    // The deletion comes before the endless statement, so the row can only be there afterwards if
    // the whole transaction was undone.
    await sql.query('delete from talvo_mindra.notes');
    await sql.query(ENDLESS);
  });
  await expect(endless).rejects.toThrow('took too long');
  const read = () => database.asUser(ada, (sql) => sql.query('select id from talvo_mindra.notes'));
  // The database may not answer right after such a stop, so the read is repeated until it succeeds
  // or 40 seconds have passed.
  expect(await vi.waitFor(read, 40_000)).toEqual([{ id: 1 }]);
}, 60_000);

test.skipIf(TEST_POSTGRES)(
  'reading many long rows is stopped without opening the database again',
  async () => {
    // Listeners hear of a gap when changes may have gone unannounced. Silence here stands for an
    // engine that kept running.
    const onGap = vi.fn();
    const stopListening = database.onGap(onGap);
    // Slow enough to reach the deadline before the limit of a reply, also on a fast machine.
    const rows = `select text || strpos(text || n, 'b' || repeat('a', 30)) || strpos(text || -n, 'b' || repeat('a', 30))
      || strpos(text || n || n, 'b' || repeat('a', 30)) || strpos(text || n || -n, 'b' || repeat('a', 30))
    from generate_series(1, 1000) n, (select repeat('a', 2200000) as text) texts`;
    await expect(database.asUser(ada, (sql) => sql.query(rows))).rejects.toThrow('took too long');
    expect(onGap).not.toHaveBeenCalled();
    // The database is shared with the tests that follow, so the listener must not stay behind.
    stopListening();
  },
  20_000,
);

test('JSON too deep for the stack fails its own statement and no other; a list is sent as what its place expects', async () => {
  const run = (text: string, ...values: unknown[]) => database.asUser(ada, (sql) => sql.query(text, values));
  // The brackets match, so the text is well-formed JSON, and only its depth of 200,000 makes the
  // engine refuse it.
  await expect(run('select $1::jsonb', '['.repeat(200_000) + ']'.repeat(200_000))).rejects.toThrow('stack depth');
  // The same kind of JavaScript value takes two forms: the empty list becomes a JSON array, and
  // `[1, 2]` a PostgreSQL array that `any` can search. That this runs at all shows that the
  // refusal above did no lasting harm.
  expect(await run('select $1::jsonb as json, 2 = any($2) as found', [], [1, 2])).toEqual([{ json: [], found: true }]);
});

test('a transaction inside another one fails at once instead of waiting for ever', async () => {
  // The inner transaction would wait for a turn that the outer one holds, while the outer one
  // waits for the inner.
  const nested = database.asUser(ada, () => database.asUser(ada, (sql) => sql.query('select 1')));
  await expect(nested).rejects.toThrow('inside');
});

test.skipIf(TEST_POSTGRES)(
  'maintenance shortens the log, reuses the space of old rows and gives back that of a long text',
  async () => {
    await ensureDatabaseFolder(join(folder, 'worn'), await preparedDatabase());
    const engine = await PGlite.create({ dataDir: join(folder, 'worn') });
    await engine.exec(
      'create table notes as select n, repeat(md5(n::text), 60) as body from generate_series(1, 5000) n',
    );
    // An update writes a new version of each row and leaves the old one dead. Four rounds over
    // 5,000 rows leave 20,000 dead versions for maintenance to find.
    for (let round = 0; round < 4; round += 1) await engine.exec('update notes set n = n + 1');
    // External storage keeps the text out of line and uncompressed. A repeated letter would
    // otherwise shrink to almost nothing, and deleting it would free no space worth measuring.
    await engine.exec(`create table books (body text);
    alter table books alter body set storage external;
    insert into books select repeat('x', 12000000);
    delete from books`);
    const size = async (measure = "pg_relation_size('notes')") =>
      (await engine.query<{ size: number }>(`select ${measure} as size`)).rows[0]?.size;
    // PostgreSQL passes its counts of changed rows on with a delay. This makes them visible before
    // maintenance runs.
    await engine.exec('select pg_stat_force_next_flush()');
    expect(await runMaintenance(engine)).toBe(true);
    expect(await size("pg_table_size('books')")).toBeLessThan(1_000_000);
    const before = await size();
    await engine.exec('update notes set n = n + 1');
    // The update needs room for 5,000 new versions. An unchanged file size means that they went
    // into the space of dead ones.
    expect(await size()).toBe(before);
    expect(await runMaintenance(engine)).toBe(false);

    // A restart forgets how much was deleted.
    await engine.exec("insert into books select repeat('y', 12000000)");
    await engine.exec('delete from books');
    await engine.exec('select pg_stat_force_next_flush()');
    // Clears the counts of deleted rows that were just passed on, so the run below must give the
    // space back without their help.
    await engine.exec('select pg_stat_reset()');
    await runMaintenance(engine, true);
    expect(await size("pg_table_size('books')")).toBeLessThan(1_000_000);
    await engine.close();
  },
);

test.skipIf(TEST_POSTGRES)(
  'an engine that had to be stopped opens again in the memory that it had',
  async () => {
    await ensureDatabaseFolder(join(folder, 'stopped'), await preparedDatabase());
    // What the main thread shares with the engine is freed much later than the engine ends.
    const { Memory } = WebAssembly;
    // Counts how often a memory is created while still creating real ones. The original is taken
    // out beforehand, because calling it through `WebAssembly` would reach this mock again. It
    // must be a plain function, as an arrow function cannot be called with `new`.
    const memories = vi.spyOn(WebAssembly, 'Memory').mockImplementation(function create(size) {
      return new Memory(size);
    });
    const options = { requestTimeoutMs: 1000, onBackgroundError: vi.fn() };
    const stopped = await openEmbeddedDatabase(join(folder, 'stopped'), options);
    // The engine does not look for an interruption while it compares, but it does while it makes the texts.
    const search = "select strpos(repeat(repeat('a', 20000), 2000), 'b' || repeat('a', 200000))";
    // A search that happens to be interrupted while its texts are made is refused without stopping
    // the engine. The attempt is therefore repeated until a background error has been reported
    // too.
    const stop = async () => {
      await expect(stopped.asUser(ada, (sql) => sql.query(search))).rejects.toThrow(DatabaseBusyError);
      expect(options.onBackgroundError).toHaveBeenCalled();
    };
    await vi.waitFor(stop, 30_000);
    const answer = () => stopped.asUser(ada, (sql) => sql.query('select 1 as one'));
    expect(await vi.waitFor(answer, 30_000)).toEqual([{ one: 1 }]);
    // The one call belongs to the first opening. A second would mean that the reopened engine got
    // a new memory while the old one might still be held.
    expect(memories).toHaveBeenCalledOnce();
    await stopped.close();
  },
  90_000,
);
