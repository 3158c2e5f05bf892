/*
 * Tests the job runner against the queue in a test server's database, mostly with one small job
 * per runner. Time is the computer's clock plus `clockAhead`, so tests reach retries and intervals
 * by moving that number and then calling `drain`, without waiting. The server, the queue and the
 * clock's lead are shared by all tests, which is why each uses a job name of its own.
 */
import { once } from 'node:events';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startTestServer, type TestServer } from '../testing';
import { enqueueJob, type Job, type JobRequest, TurnOver, wakeJob } from './job';
import { type JobRunner, startJobs } from './runner';

let server: TestServer;
/**
 * In milliseconds, and not reset between tests: a later test starts with whatever lead the earlier
 * ones left.
 */
let clockAhead = 0;
const runners: JobRunner[] = [];

beforeAll(async () => {
  server = await startTestServer({ now: () => new Date(Date.now() + clockAhead) });
});
// `splice(0)` empties the list as it hands it over, so no later test closes these runners again.
// Closing also ends runs that wait for their abort signal.
afterEach(() => Promise.all(runners.splice(0).map((runner) => runner.close())));
afterAll(() => server.close());

async function start(job: Job): Promise<JobRunner> {
  const runner = await startJobs(server.context, [job]);
  runners.push(runner);
  return runner;
}
const enqueue = (name: string, request?: JobRequest) =>
  server.context.database.asService((sql) => enqueueJob(sql, name, request));

test('of two runners one does each run, woken by the commit; a rollback queues nothing', async () => {
  const seen: unknown[] = [];
  const job: Job = { name: 'count', run: async (_, { payload }) => void seen.push(payload.number) };
  // Two runners with the same job stand in for two processes. A run done by both would show up
  // twice in `seen`.
  await start(job);
  await start(job);
  const user = { userId: crypto.randomUUID(), email: null };
  const undone = server.context.database.asUser(user, async (sql) => {
    await enqueueJob(sql, 'count', { payload: { number: 0 } });
    throw new Error('undone');
  });
  await expect(undone).rejects.toThrow('undone');
  await Promise.all([1, 2, 3, 4].map((number) => enqueue('count', { payload: { number } })));
  await vi.waitFor(() => expect(seen.toSorted()).toEqual([1, 2, 3, 4]), 3000);
});

test("one account's long queue does not keep the others waiting", async () => {
  const seen: unknown[] = [];
  const job: Job = {
    name: 'queue',
    concurrency: 2,
    // The first run of `eve` holds one of the two places until the runner closes. Her others may
    // not run beside it, so the second place serves everybody else in order, also the run without
    // an account.
    async run(_, { payload, signal }) {
      seen.push(payload.userId);
      if (payload.userId === 'eve') await once(signal, 'abort');
    },
  };
  await start(job);
  for (const userId of ['eve', 'eve', 'eve', 'ada', 'ben', undefined]) await enqueue('queue', { payload: { userId } });
  await vi.waitFor(() => expect(seen).toEqual(['eve', 'ada', 'ben', undefined]), 3000);
});

test('a failing run is tried again later, and reported after its last try', async () => {
  const run = vi.fn(() => Promise.reject(new Error('no luck')));
  const onFailure = vi.fn(async () => {});
  const runner = await start({ name: 'fail', maxAttempts: 2, run, onFailure });
  await enqueue('fail');
  await runner.drain();
  expect([run.mock.calls.length, onFailure.mock.calls.length]).toEqual([1, 0]);
  // A minute is enough to get past the delay before the second try. The first `drain` ended
  // without making that try.
  clockAhead += 60_000;
  await runner.drain();
  expect([run.mock.calls.length, onFailure.mock.calls.length]).toEqual([2, 1]);
});

test('tries that got further than the ones before are not counted', async () => {
  const counted: unknown[] = [];
  const onFailure = vi.fn(async () => {});
  const run: Job['run'] = async (_, { noteProgress }) => {
    // The first four tries note progress, one more than `maxAttempts` allows, so the job would be
    // given up early if they were counted.
    if (counted.length < 4) await noteProgress?.();
    // What the next process finds after a crash.
    const stored = await server.context.database.asService((sql) =>
      sql.query("select attempts from jobs.queue where name = 'progress'"),
    );
    counted.push(stored[0]?.attempts);
    throw new Error('no luck');
  };
  const runner = await start({ name: 'progress', maxAttempts: 3, run, onFailure });
  await enqueue('progress');
  // The bound of ten ends the loop if the failure is never reported.
  while (onFailure.mock.calls.length === 0 && counted.length < 10) {
    await runner.drain();
    clockAhead += 60_000;
  }
  // The four tries with progress each stand at 1. The next two count up to 2 and 3, and 3 is the
  // last one allowed.
  expect(counted).toEqual([1, 1, 1, 1, 2, 3]);
});

test('a recurring job goes on when a clock that was hours ahead is corrected, and only then', async () => {
  // Like one that fires reminders, each run plans one for the next of them.
  const nextDay = new Date(Date.now() + 86_400_000);
  const run = vi.fn(() => server.context.database.asService((sql) => wakeJob(sql, 'recurring', nextDay)));
  clockAhead += 7_200_000;
  const runner = await start({ name: 'recurring', everyMs: 60_000, run });
  await runner.drain();
  // The next run was planned by the clock that was two hours ahead. After the correction the job
  // must run at once instead of waiting those hours, and the third `drain` must not run it again.
  clockAhead -= 7_200_000;
  await runner.drain();
  await runner.drain();
  expect(run).toHaveBeenCalledTimes(2);
});

test('a failure that cannot be reported for hours is reported within an hour after that', async () => {
  let hours = 0;
  const run = vi.fn(() => Promise.reject(new Error('no luck')));
  const onFailure = vi.fn(async () => {
    if (hours < 14) throw new Error('The disk is full.');
  });
  const runner = await start({ name: 'report', maxAttempts: 1, run, onFailure });
  await enqueue('report');
  for (; hours < 16; hours += 1) {
    await runner.drain();
    clockAhead += 3_600_000;
  }
  // Reporting fails at hours 0 to 13 and succeeds at hour 14, which makes 15 calls. The `drain` at
  // hour 15 adds none, and the job itself is not run again just because its report failed.
  expect([run.mock.calls.length, onFailure.mock.calls.length]).toEqual([1, 15]);
});

test('accounts take turns, also when one has queued many short runs', async () => {
  const seen: unknown[] = [];
  // Queued before the runner starts, so that it has all four to choose from at its first pick.
  for (const userId of ['eve', 'eve', 'eve', 'ada']) await enqueue('turns', { payload: { userId } });
  const run: Job['run'] = async (_, { payload }) => void seen.push(payload.userId);
  await (await start({ name: 'turns', takesTurns: true, run })).drain();
  expect(seen).toEqual(['eve', 'ada', 'eve', 'eve']);
});

test('a long run makes room when another account waits, and goes on after it without counting a try', async () => {
  const seen: unknown[] = [];
  const runner = await start({
    name: 'room',
    takesTurns: true,
    async run(_, { payload, attempt, isPlaceWanted }) {
      seen.push([payload.userId, attempt]);
      // Only the very first run goes on from here. The later ones just leave their entry in
      // `seen`.
      if (payload.userId === 'ada' || seen.length > 1) return;
      // Another run of the same account must not interrupt this one.
      await enqueue('room', { payload: { userId: 'eve' } });
      // Gives the runner time to notice the new run, so that the false below is not merely an
      // early answer.
      await new Promise((resolve) => setTimeout(resolve, 200));
      expect(isPlaceWanted?.()).toBe(false);
      await enqueue('room', { payload: { userId: 'ada' } });
      await vi.waitFor(() => expect(isPlaceWanted?.()).toBe(true), 10_000);
      throw new TurnOver();
    },
  });
  await enqueue('room', { payload: { userId: 'eve' } });
  await runner.drain();
  // The interrupted run and the second one of `eve` both come after `ada`, and both still as first
  // tries.
  expect(seen).toEqual([
    ['eve', 1],
    ['ada', 1],
    ['eve', 1],
    ['eve', 1],
  ]);
});

test('closing stops a run, and the next start takes it up without counting a try', async () => {
  const attempts: number[] = [];
  const first = await start({
    name: 'long',
    async run(_, { signal, attempt }) {
      attempts.push(attempt);
      await once(signal, 'abort');
      // Throwing tells the runner that the work is unfinished. A plain return would end the run as
      // done, and the second runner would find nothing.
      signal.throwIfAborted();
    },
  });
  await enqueue('long');
  await vi.waitFor(() => expect(attempts).toEqual([1]), 3000);
  await first.close();
  await (await start({ name: 'long', run: async (_, { attempt }) => void attempts.push(attempt) })).drain();
  expect(attempts).toEqual([1, 1]);
});

test('a run that another process has taken over stops here, and its end is left to that one', async () => {
  const query = (text: string) => server.context.database.asService((sql) => sql.query(text));
  const onFailure = vi.fn(async () => {});
  let isStopped = false;
  const runner = await start({
    name: 'lost',
    maxAttempts: 1,
    onFailure,
    async run(_, { signal }) {
      // Puts another owner on the row, as if a second process had taken the run over.
      await query("update jobs.queue set claimed_by = gen_random_uuid() where name = 'lost'");
      await once(signal, 'abort');
      isStopped = true;
      signal.throwIfAborted();
    },
  });
  await enqueue('lost');
  await vi.waitFor(() => expect(isStopped).toBe(true), 15_000);
  await runner.close();
  // With `maxAttempts` at 1, a failure counted here would have been reported at once.
  expect(onFailure).not.toHaveBeenCalled();
  // The row is still there with its one attempt, so this runner neither removed nor changed it.
  // Deleting it also clears the queue for the tests after this one.
  expect(await query("delete from jobs.queue where name = 'lost' returning attempts")).toEqual([{ attempts: 1 }]);
});

test('a run that is free again before it has ended here begins only after that', async () => {
  const steps: string[] = [];
  const runner = await start({
    name: 'free',
    concurrency: 2,
    async run(_, { signal }) {
      steps.push('begin');
      // Only the first run frees its own row. With two places the runner could start it again at
      // once, and the 300 ms after the abort leave time for a wrong overlap, which would show as
      // two `begin` in a row.
      if (steps.length === 1) {
        await server.context.database.asService((sql) =>
          sql.query("update jobs.queue set claimed_by = null, claimed_until = null where name = 'free'"),
        );
        await once(signal, 'abort');
        await new Promise((resolve) => setTimeout(resolve, 300));
      }
      steps.push('end');
    },
  });
  await enqueue('free');
  await vi.waitFor(() => expect(steps.length).toBe(4), 15_000);
  await runner.drain();
  expect(steps).toEqual(['begin', 'end', 'begin', 'end']);
});

test('a recurring job runs at the start, after its interval, and once when woken twice', async () => {
  const run = vi.fn(async () => {});
  const runner = await start({ name: 'sweep', everyMs: 60_000, run });
  await runner.drain();
  expect(run).toHaveBeenCalledTimes(1);
  clockAhead += 61_000;
  await runner.drain();
  expect(run).toHaveBeenCalledTimes(2);
  // Both wakes share one key and are merged, so the count rises from 2 to 3 and not to 4.
  await server.context.database.asService(async (sql) => {
    await wakeJob(sql, 'sweep');
    await wakeJob(sql, 'sweep');
  });
  await runner.drain();
  expect(run).toHaveBeenCalledTimes(3);
});
