interface Waiting {
  start(): void;
  askedAt: number;
  rank?: () => number;
}

interface Queue {
  running: number;
  waiting: Waiting[];
  /** How many have got the place of another. */
  started: number;
  /** How long the account's work has taken, as counted when the last of it ended. */
  usedMs: number;
  endedAt: number;
}

/** Every so many times, the one that has waited longest comes next: nobody waits forever, whatever the ranks are. */
const OLDEST_EVERY = 4;

/** What an account has used is forgotten within this time. */
const LATELY_MS = 10 * 60_000;

/**
 * Runs only so much at once for all accounts together, and for each; the rest waits. Next comes the account whose work has
 * taken the least time lately. Its own work starts in the order in which it came. Where ranks are given, the lowest of those that
 * wait comes next, and now and then the first.
 */
export class ConcurrencyLimit {
  /** Those whose work ended last stand at the end. */
  readonly #queues = new Map<string, Queue>();
  readonly #all: number;
  readonly #ofAccount: number;
  #running = 0;
  #waiting = 0;
  #started = 0;

  constructor({ all = Number.POSITIVE_INFINITY, ofAccount = all }: { all?: number; ofAccount?: number }) {
    this.#all = all;
    this.#ofAccount = ofAccount;
  }

  get hasWaiting(): boolean {
    return this.#waiting > 0;
  }

  async run<Result>(work: () => Promise<Result>, account = '', rank?: () => number): Promise<Result> {
    const queue = this.#queues.get(account) ?? { running: 0, waiting: [], started: 0, usedMs: 0, endedAt: 0 };
    this.#queues.set(account, queue);
    if (this.#hasPlace(queue)) this.#occupy(queue);
    else {
      this.#waiting += 1;
      await new Promise<void>((start) => queue.waiting.push({ start, rank, askedAt: performance.now() }));
    }
    const startedAt = performance.now();
    try {
      return await work();
    } finally {
      queue.usedMs = usedLately(queue) + performance.now() - startedAt;
      queue.endedAt = performance.now();
      queue.running -= 1;
      this.#running -= 1;
      this.#startNext(queue);
      this.#forgetIdle(account, queue);
    }
  }

  #hasPlace(queue: Queue): boolean {
    return queue.running < this.#ofAccount && this.#running < this.#all;
  }

  #occupy(queue: Queue): void {
    queue.running += 1;
    this.#running += 1;
  }

  #startNext(last: Queue): void {
    const next = this.#all === Number.POSITIVE_INFINITY ? last : this.#nextQueue();
    const first = next && takeNext(next);
    if (!first) return;
    this.#waiting -= 1;
    this.#occupy(next);
    first.start();
  }

  #nextQueue(): Queue | undefined {
    this.#started += 1;
    const isOldestNext = this.#started % OLDEST_EVERY === 0;
    const order = (queue: Queue) => (isOldestNext ? (queue.waiting[0]?.askedAt ?? 0) : usedLately(queue));
    return [...this.#queues.values()]
      .filter((queue) => queue.waiting.length > 0 && this.#hasPlace(queue))
      .sort((one, other) => order(one) - order(other))[0];
  }

  #forgetIdle(account: string, queue: Queue): void {
    this.#queues.delete(account);
    // Where no account waits for another, it does not matter what they have used.
    if (queue.running > 0 || this.#all !== Number.POSITIVE_INFINITY) this.#queues.set(account, queue);
    for (const [name, oldest] of this.#queues) {
      if (oldest.running > 0 || oldest.waiting.length > 0 || usedLately(oldest) > 0) return;
      this.#queues.delete(name);
    }
  }
}

const usedLately = ({ usedMs, endedAt }: Queue) => usedMs * Math.max(0, 1 - (performance.now() - endedAt) / LATELY_MS);

function takeNext(queue: Queue): Waiting | undefined {
  const { waiting } = queue;
  queue.started += 1;
  if (!waiting[0]?.rank || queue.started % OLDEST_EVERY === 0) return waiting.shift();
  let next = 0;
  let lowest = Number.POSITIVE_INFINITY;
  for (const [index, { rank }] of waiting.entries()) {
    const own = rank?.() ?? 0;
    if (own < lowest) [next, lowest] = [index, own];
  }
  return waiting.splice(next, 1)[0];
}
