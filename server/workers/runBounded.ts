import { runInWorker, WorkerLimitError } from './runInWorker';
import { Turns, WorkLimitError } from './turns';

/** Nearly all texts are read within a few milliseconds. */
const BRIEF_MS = 40;
const WORK_MS = 20_000;

/**
 * Runs a function without side effects that reads what people send, and whose time they decide: here when that is brief,
 * and otherwise in a thread with a deadline. `<name>.worker.ts` has the same function as its default export.
 */
export async function runBounded<Args extends unknown[], Result>(
  userId: string,
  name: string,
  work: (...args: Args) => Result,
  ...args: Args
): Promise<Result> {
  const done = await Turns.run(userId, (turns) => turns.attempt(() => ({ result: work(...args) }), BRIEF_MS));
  if (done) return done.result;
  return runInWorker<typeof work>(name, args, { userId, timeoutMs: WORK_MS }).catch((error) => {
    throw error instanceof WorkerLimitError ? new WorkLimitError('This text takes too long to read.') : error;
  });
}
