import type { Random } from './random';

const REFUSALS = [
  { status: 500, body: { error: 'Something went wrong on the server.', message: 'Something went wrong.' } },
  { status: 409, body: { error: 'This already exists.', message: 'This already exists.', code: 'conflict' } },
  { status: 401, body: { error: 'Please sign in again.', message: 'Please sign in again.' } },
];

/** Sends requests late, loses them or their replies, and answers some with a refusal of its own. */
export class BadNetwork {
  /** The share of requests that go wrong. */
  trouble = 0;
  /** The connection as it is, for checks. */
  readonly connection = globalThis.fetch;
  readonly #random: Random;

  constructor(random: Random) {
    this.#random = random;
  }

  fetch: typeof fetch = async (input, init) => {
    const address = input instanceof Request ? input.url : String(input);
    // Signing in is a matter of its own.
    if (address.includes('/auth/v1/') || !this.#random.chance(this.trouble)) return this.connection(input, init);
    const kind = this.#random.below(4);
    if (kind === 0) throw new TypeError('fetch failed');
    if (kind === 1) {
      await (await this.connection(input, init)).arrayBuffer();
      throw new TypeError('fetch failed');
    }
    if (kind === 2) {
      await new Promise((resolve) => setTimeout(resolve, this.#random.below(40)));
      return this.connection(input, init);
    }
    const refusal = this.#random.pick(REFUSALS);
    return Response.json(refusal?.body, { status: refusal?.status });
  };
}
