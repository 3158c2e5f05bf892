interface Waiting {
  start(): void;
  rank?: () => number;
}

interface Queue {
  running: number;
  waiting: Waiting[];
}

/**
 * Runs only so much work at once for each key; the rest waits in the order in which it came. Where ranks are given, the
 * lowest of those that wait comes next.
 */
export class ConcurrencyLimit {
  readonly #queues = new Map<string, Queue>();

  constructor(private readonly atOnce: number) {}

  async run<Result>(work: () => Promise<Result>, key = '', rank?: () => number): Promise<Result> {
    const queue = this.#queues.get(key) ?? { running: 0, waiting: [] };
    this.#queues.set(key, queue);
    if (queue.running < this.atOnce) queue.running += 1;
    else await new Promise<void>((start) => queue.waiting.push({ start, rank }));
    try {
      return await work();
    } finally {
      const next = takeNext(queue.waiting);
      if (next) next.start();
      else if (--queue.running === 0) this.#queues.delete(key);
    }
  }
}

function takeNext(waiting: Waiting[]): Waiting | undefined {
  if (!waiting[0]?.rank) return waiting.shift();
  let next = 0;
  let lowest = Number.POSITIVE_INFINITY;
  for (const [index, { rank }] of waiting.entries()) {
    const own = rank?.() ?? 0;
    if (own < lowest) [next, lowest] = [index, own];
  }
  return waiting.splice(next, 1)[0];
}
