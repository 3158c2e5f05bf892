import { expect, onTestFinished, test } from 'vitest';
import { startTestServer } from '../testing';
import { startJobs } from './runner';
import { slicedTask } from './slicedTask';

test('a task that is cut off is finished by its job, and no slice is done twice', async () => {
  const server = await startTestServer();
  onTestFinished(() => server.close());
  const { database } = server.context;
  const caller = { userId: (await server.signUp('anna@example.com')).id, email: null };
  let isCutOff = true;
  const task = slicedTask<{ type: string }>('test-task', [
    async (sql, ids, { type }, offset) => {
      await sql.query('insert into talvo_mindra.blocks (id, type) select unnest($1::text[]), $2', [ids, type]);
      if (offset > 0 && isCutOff) throw new Error('cut off');
    },
  ]);
  const ids = Array.from({ length: 250 }, (_, index) => `row ${index}`);
  const stored = () => database.asUser(caller, (sql) => sql.query("select from talvo_mindra.blocks where type = 'x'"));

  await expect(database.asUser(caller, (sql) => task.start(sql, ids, { type: 'x' }))).rejects.toThrow('cut off');
  expect(await stored()).toHaveLength(100);

  isCutOff = false;
  const later = await startJobs({ ...server.context, now: () => new Date(Date.now() + 120_000) }, [task]);
  await later.drain().finally(later.close);
  expect(await stored()).toHaveLength(250);
  expect(await database.asService((sql) => sql.query('select from jobs.sliced_tasks'))).toEqual([]);
});
