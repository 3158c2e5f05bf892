interface Waiting {
  start(): void;
  rank?: () => number;
}

interface Queue {
  running: number;
  waiting: Waiting[];
  /** How many have got the place of another. */
  started: number;
}

/** Every so many times, the one that has waited longest comes next: nobody waits forever, whatever the ranks are. */
const OLDEST_EVERY = 4;

/**
 * Runs only so much work at once for each key; the rest waits in the order in which it came. Where ranks are given, the
 * lowest of those that wait comes next, and now and then the first.
 */
export class ConcurrencyLimit {
  readonly #queues = new Map<string, Queue>();

  constructor(private readonly atOnce: number) {}

  hasWaiting(key = ''): boolean {
    return (this.#queues.get(key)?.waiting.length ?? 0) > 0;
  }

  async run<Result>(work: () => Promise<Result>, key = '', rank?: () => number): Promise<Result> {
    const queue = this.#queues.get(key) ?? { running: 0, waiting: [], started: 0 };
    this.#queues.set(key, queue);
    if (queue.running < this.atOnce) queue.running += 1;
    else await new Promise<void>((start) => queue.waiting.push({ start, rank }));
    try {
      return await work();
    } finally {
      const next = takeNext(queue);
      if (next) next.start();
      else if (--queue.running === 0) this.#queues.delete(key);
    }
  }
}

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
