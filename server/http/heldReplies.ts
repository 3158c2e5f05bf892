export type Place = 'memory' | 'disk';

interface HeldReply {
  account: string;
  place: Place;
  length: number;
  cutOff(): void;
}

/** Bytes in each place. */
type Limits = Record<Place, number>;

/** The replies that wait until they are read. */
export class HeldReplies {
  readonly #replies = new Set<HeldReply>();

  constructor(
    private readonly ofAccount: Limits,
    private readonly ofAll: Limits,
    /** Whether the disk can take so many more bytes. */
    private readonly hasDiskRoom: (length: number) => boolean,
  ) {}

  /** Takes a reply in while there is room for it: first in memory, then on the disk. `release` when it is sent. */
  hold(
    account: string,
    length: number,
    cutOff: () => void,
    isOnDisk = false,
  ): { place: Place; release(): void } | null {
    const place = this.#placeFor(account, length, isOnDisk);
    if (!place) return null;
    const reply = { account, place, length, cutOff };
    this.#replies.add(reply);
    return { place, release: () => this.#replies.delete(reply) };
  }

  #placeFor(account: string, length: number, isOnDisk: boolean): Place | null {
    const fits = (place: Place) => (this.#sizes(place).get(account) ?? 0) + length <= this.ofAccount[place];
    const fitsBeside = (place: Place) =>
      [...this.#sizes(place).values()].reduce((sum, size) => sum + size, length) <= this.ofAll[place];
    if (!isOnDisk && fits('memory') && fitsBeside('memory')) return 'memory';
    // Nobody's reply is cut off for one that cannot be stored anyway.
    if (!fits('disk') || !this.hasDiskRoom(isOnDisk ? 0 : length)) return null;
    while (!fitsBeside('disk')) {
      // Nobody else must wait for those who leave the most unread.
      const [slowest] = [...this.#sizes('disk')].sort(([, one], [, other]) => other - one)[0] ?? [account];
      if (slowest === account) return null;
      this.#cutOff(slowest);
    }
    return 'disk';
  }

  #sizes(place: Place): Map<string, number> {
    const sizes = new Map<string, number>();
    for (const reply of this.#replies) {
      if (reply.place === place) sizes.set(reply.account, (sizes.get(reply.account) ?? 0) + reply.length);
    }
    return sizes;
  }

  #cutOff(account: string): void {
    for (const reply of this.#replies) {
      if (reply.account !== account || reply.place !== 'disk') continue;
      this.#replies.delete(reply);
      reply.cutOff();
    }
  }
}
