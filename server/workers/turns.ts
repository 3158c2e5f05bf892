import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { createContext, Script } from 'node:vm';
import { runSerially } from '../../src/shared/runSerially';
import { Refusal } from '../http/refusal';
import { accountMemory, type Held, memoryOf } from '../shares/held';
import { ConcurrencyLimit } from '../shares/waiting';

/** A save waits about ten times for the event loop, each time for one turn of such work. */
const TURN_MS = 5;
/** A turn that is stuck in a single item is stopped after this long. */
const STOP_AFTER_MS = 100;
/** A busy machine or a garbage collection can stop a harmless item, but hardly this often in a row. */
const MAX_STOPS = 4;
/** All turns of one request together. */
export const MAX_WORK_MS = 15_000;

export class WorkLimitError extends Refusal {
  constructor(message = 'This takes too long to calculate. Simplify the formulas, filters or sorts.') {
    super(422, 'too_much_work', message);
  }
}

const sandbox = createContext({ work: null });
const callWork = new Script('work()');

/** The account has no room in memory for what the work would hold, which can be due to its exports or large tables. */
export class MemoryLimitError extends WorkLimitError {
  constructor() {
    super(
      'There is not enough memory free to calculate this. Try again later, or simplify the formulas, filters or sorts.',
    );
  }
}

/** The work would have room in memory without the account's other work. */
class CrowdedError extends Error {
  constructor(readonly otherWork: Promise<void>) {
    super("The account's other work has taken the room in memory.");
  }
}

/** What came of work, or what it has to wait for before it begins anew. */
type Attempt<Result> = { result: Result } | { otherWork: Promise<void> };

/** Runs synchronous work and says whether it finished. Only a script's timeout can stop code that never yields. */
function finishesInTime(work: () => void, timeout = STOP_AFTER_MS): boolean {
  sandbox.work = work;
  try {
    callWork.runInContext(sandbox, { timeout });
    return true;
  } catch (error) {
    if (Object(error).code === 'ERR_SCRIPT_EXECUTION_TIMEOUT') return false;
    throw error;
  } finally {
    sandbox.work = null;
  }
}

/** For brief work inside a transaction, where it cannot take turns: it is done at once or fails. */
export function runAtOnce<Result extends object>(work: () => Result): Result {
  // The first run is the slowest, as its code has not been optimized.
  for (let tries = 0; tries < 2; tries += 1) {
    const results: Result[] = [];
    const finished = finishesInTime(() => results.push(work()), 3 * STOP_AFTER_MS);
    const [result] = results;
    if (finished && result) return result;
  }
  throw new WorkLimitError();
}

let restUntil = 0;
const turns = new ConcurrencyLimit({ all: 1 });

/** Runs synchronous work in a turn of the event loop of its own, however many requests have some; senders take turns. */
export function takeTurn<Result>(sender: string, work: () => Result): Promise<Result> {
  const run = async () => {
    const restMs = restUntil - performance.now();
    await (restMs > 0 ? sleep(restMs) : nextTurn());
    const start = performance.now();
    try {
      return work();
    } finally {
      const elapsedMs = performance.now() - start;
      // After a long turn, the requests that it held up get as much time to finish.
      if (elapsedMs > 2 * TURN_MS) restUntil = performance.now() + elapsedMs;
    }
  };
  return turns.run(run, sender);
}

/**
 * One request's work on the main thread whose cost a user decides, such as formulas and filters over rows. The work
 * must be free of side effects, because it can be stopped anywhere. Not inside a transaction: others would wait for that.
 */
export class Turns {
  static readonly #running = new Set<Turns>();
  #ended = Promise.resolve();
  #spentMs = 0;
  #memory: Held | null = null;
  #resumedAt: number | undefined;

  private constructor(readonly userId: string) {}

  /**
   * Work that has no room in memory beside the account's other work gives back what it holds, and begins anew when some of
   * that has ended. So it must change nothing before it holds all that it needs.
   */
  static async run<Result>(userId: string, work: (turns: Turns) => Promise<Result>): Promise<Result> {
    const first = await Turns.#attempt(userId, work);
    if ('result' in first) return first.result;
    // One at a time, or they would crowd each other out again.
    return runSerially(`crowded work of ${userId}`, async () => {
      for (let last: Attempt<Result> = first; ; last = await Turns.#attempt(userId, work)) {
        if ('result' in last) return last.result;
        await last.otherWork;
      }
    });
  }

  static #attempt<Result>(userId: string, work: (turns: Turns) => Promise<Result>): Promise<Attempt<Result>> {
    const turns = new Turns(userId);
    Turns.#running.add(turns);
    const attempt = work(turns)
      .then(
        (result) => ({ result }),
        (error) => {
          if (!(error instanceof CrowdedError)) throw error;
          // The error itself would keep all that the work had in memory: its trace leads there.
          return { otherWork: error.otherWork };
        },
      )
      .finally(() => {
        turns.#memory?.release();
        Turns.#running.delete(turns);
      });
    turns.#ended = attempt.then(
      () => {},
      () => {},
    );
    return attempt;
  }

  /** Like `items.map(prepare())`. After a stop the function is prepared anew, as its own state may be half written. */
  async map<Item, Result>(items: readonly Item[], prepare: () => (item: Item) => Result): Promise<Result[]> {
    const results: Result[] = [];
    let convert: ((item: Item) => Result) | undefined;
    for (let stops = 0; results.length < items.length; ) {
      const before = results.length;
      const finished = await this.#takeTurn(() => {
        const end = performance.now() + TURN_MS;
        convert ??= prepare();
        for (const item of items.slice(before)) {
          results.push(convert(item));
          if (performance.now() > end) return;
        }
      });
      if (!finished) convert = undefined;
      stops = results.length > before ? 0 : stops + 1;
      if (stops === MAX_STOPS) throw new WorkLimitError();
    }
    return results;
  }

  async filter<Item>(items: readonly Item[], prepare: () => (item: Item) => boolean): Promise<Item[]> {
    const passed = await this.map(items, prepare);
    return items.filter((_, index) => passed[index]);
  }

  /** The result of work that cannot be divided; undefined when it does not fit into one turn. */
  async attempt<Result>(work: () => Result, stopAfterMs?: number): Promise<Result | undefined> {
    let result: Result | undefined;
    await this.#takeTurn(() => {
      result = work();
    }, stopAfterMs);
    return result;
  }

  /** For a loop of small asynchronous steps that never reaches the event loop by itself: call it after each step. */
  async pause(): Promise<void> {
    this.#resumedAt ??= performance.now();
    const elapsedMs = performance.now() - this.#resumedAt;
    if (elapsedMs < TURN_MS) return;
    this.#spentMs += elapsedMs;
    await this.#takeTurn(() => {});
    this.#resumedAt = performance.now();
  }

  /** Counts a result against the account's memory until the request ends, and gives it back. */
  hold<Value>(value: Value, bytes = memoryOf(value)): Value {
    this.#memory ??= accountMemory.hold(this.userId, 0);
    if (this.#memory?.grow(bytes)) return value;
    const bytesOf = (turns: Turns) => turns.#memory?.bytes ?? 0;
    const others = [...Turns.#running].filter((turns) => turns !== this && turns.userId === this.userId);
    const [largest] = others.sort((one, other) => bytesOf(other) - bytesOf(one));
    const bytesOfOthers = others.reduce((sum, other) => sum + bytesOf(other), 0);
    const wouldFitAlone = accountMemory.hasRoom(this.userId, bytes - bytesOfOthers);
    throw largest && wouldFitAlone ? new CrowdedError(largest.#ended) : new MemoryLimitError();
  }

  async #takeTurn(work: () => void, stopAfterMs?: number): Promise<boolean> {
    if (this.#spentMs > MAX_WORK_MS) throw new WorkLimitError();
    return takeTurn(this.userId, () => {
      const start = performance.now();
      const finished = finishesInTime(work, stopAfterMs);
      this.#spentMs += performance.now() - start;
      return finished;
    });
  }
}
