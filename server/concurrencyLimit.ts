interface Queue {
  running: number;
  waiting: (() => void)[];
}

/** Runs only so much work at once for each key; the rest waits in the order in which it came. */
export class ConcurrencyLimit {
  readonly #queues = new Map<string, Queue>();

  constructor(private readonly atOnce: number) {}

  async run<Result>(work: () => Promise<Result>, key = ''): Promise<Result> {
    const queue = this.#queues.get(key) ?? { running: 0, waiting: [] };
    this.#queues.set(key, queue);
    if (queue.running < this.atOnce) queue.running += 1;
    else await new Promise<void>((resolve) => queue.waiting.push(resolve));
    try {
      return await work();
    } finally {
      const next = queue.waiting.shift();
      if (next) next();
      else if (--queue.running === 0) this.#queues.delete(key);
    }
  }
}
