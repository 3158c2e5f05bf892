const MEGABYTE = 2 ** 20;

/** Where accounts hold something: the memory, or the disk. */
interface Place {
  /** The bytes that are free beside those that are held. */
  free(held: number): number;
  /** An account may hold so many times what stays free. */
  share: number;
  /** When this much stays free, nobody needs more. */
  enough?: number;
}

/** Whoever can wait leaves so many times more free for those who cannot. */
const PATIENCE = 3;

/** What an account holds for one purpose. Whoever has it asks before it grows, and gives it back at the end. */
export interface Held {
  readonly bytes: number;
  /** Takes so many bytes more, or fewer. False when there is no room; what it holds then stays as it is. */
  grow(bytes: number): boolean;
  /** Tells those who wait for room that it can be dropped now. */
  offer(): void;
  release(): void;
}

interface Part {
  account: string;
  bytes: number;
  /** Forgets what is held, if nobody needs it now and it can be made again. Says whether it did. */
  drop?: () => boolean;
}

/**
 * What accounts hold in one place, counted in bytes. All that outlives a request, or that they can make large, asks here
 * first: what has no room is read in slices, goes elsewhere, waits or is refused.
 *
 * Each may hold as much as a share of what it leaves free. So there is always room for those who hold little, however many
 * others hold all that they can.
 */
export class Share {
  /** Those that were held or used last stand at the end. */
  readonly #parts = new Set<Part>();
  #noted: Part[] = [];
  readonly #ofAccount = new Map<string, number>();
  readonly #waiting: (() => void)[] = [];
  #all = 0;

  constructor(private readonly place: Place) {}

  /** The most that an account can hold, while all others hold nothing. */
  get most(): number {
    return this.#most(1);
  }

  /** Null when there is no room. Other accounts can take the place of something that can be dropped. */
  hold(account: string, bytes: number, drop?: () => boolean): Held | null {
    return this.#hold({ account, bytes: 0, drop }, bytes, 1);
  }

  /** For what can wait until there is plenty of room. What is larger than that starts when others hold only a little. */
  async holdSoon(account: string, bytes: number): Promise<Held> {
    for (;;) {
      const held = this.#hold({ account, bytes: 0 }, Math.min(bytes, 0.8 * this.#most(PATIENCE)), PATIENCE);
      if (held) return held;
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
  }

  #hold(part: Part, bytes: number, patience: number): Held | null {
    this.#parts.add(part);
    if (!this.#grow(part, bytes, patience)) {
      this.#remove(part);
      return null;
    }
    return {
      get bytes() {
        return part.bytes;
      },
      grow: (change) => this.#parts.has(part) && this.#grow(part, change, 1),
      offer: () => this.#callWaiting(),
      release: () => this.#remove(part),
    };
  }

  #most(patience: number): number {
    return Math.floor((this.place.free(this.#all) + this.#all) / (1 + patience / this.place.share));
  }

  /** Whether an account could hold so much more as things are. */
  hasRoom(account: string, bytes: number): boolean {
    return bytes <= this.roomFor(account);
  }

  /** How much more an account could hold as things are: what leaves enough, or a share of what is then left. */
  roomFor(account: string): number {
    const { share, enough = Number.POSITIVE_INFINITY } = this.place;
    const free = this.place.free(this.#all);
    return Math.max(free - enough, (share * free - (this.#ofAccount.get(account) ?? 0)) / (share + 1));
  }

  /** Notes what each account holds besides, such as what it stored long ago. */
  note(sizes: ReadonlyMap<string, number>): void {
    for (const part of this.#noted) this.#change(part, -part.bytes);
    this.#noted = [...sizes].map(([account]) => ({ account, bytes: 0 }));
    for (const part of this.#noted) this.#change(part, sizes.get(part.account) ?? 0);
  }

  #leavesEnough(held: number, free: number): boolean {
    const { share, enough = Number.POSITIVE_INFINITY } = this.place;
    return free >= Math.min(enough, held / share);
  }

  #grow(part: Part, bytes: number, patience: number): boolean {
    const capacity = () => this.place.free(this.#all) + this.#all;
    const size = part.bytes + bytes;
    if (bytes > 0 && !this.#leavesEnough(patience * size, capacity() - size)) return false;
    // Whoever needs room takes what was used longest ago.
    this.#parts.delete(part);
    this.#parts.add(part);
    while (bytes > 0) {
      const own = (this.#ofAccount.get(part.account) ?? 0) + bytes;
      const held = Math.max(own, patience * size);
      if (this.#leavesEnough(held, this.place.free(this.#all) - bytes)) break;
      // Others give way only where that helps.
      const othersHelp = this.#leavesEnough(held, capacity() - own);
      if (!this.#dropOldest(part, othersHelp ? undefined : part.account)) return false;
    }
    this.#change(part, bytes);
    return true;
  }

  #change(part: Part, bytes: number): void {
    part.bytes += bytes;
    this.#all += bytes;
    const own = (this.#ofAccount.get(part.account) ?? 0) + bytes;
    if (own > 0) this.#ofAccount.set(part.account, own);
    else this.#ofAccount.delete(part.account);
    if (bytes < 0) this.#callWaiting();
  }

  #callWaiting(): void {
    for (const next of this.#waiting.splice(0)) next();
  }

  #remove(part: Part): void {
    if (this.#parts.delete(part)) this.#change(part, -part.bytes);
  }

  /** Of one account, or of the one that holds the most. */
  #dropOldest(except: Part, account?: string): boolean {
    const sizeOf = (part: Part) => (account === undefined ? (this.#ofAccount.get(part.account) ?? 0) : 0);
    const droppable = [...this.#parts].filter(
      (part) => part !== except && part.bytes > 0 && part.drop && (account ?? part.account) === part.account,
    );
    for (const part of droppable.sort((one, other) => sizeOf(other) - sizeOf(one))) {
      if (!part.drop?.()) continue;
      this.#remove(part);
      return true;
    }
    return false;
  }
}

/** With what the engine and the code take, the process stays below 1.5 GB. */
export const accountMemory = new Share({ free: (held) => 512 * MEGABYTE - held, share: 1 });

/** An object with more keys than this is stored as a table. */
const MANY_KEYS = 100;

/** Roughly what a parsed JSON value takes in memory, which can be ten times its text. */
export function memoryOf(value: unknown): number {
  if (typeof value === 'string') return 20 + value.length;
  if (typeof value !== 'object' || value === null) return 0;
  const parts: unknown[] = Array.isArray(value) ? value : Object.values(value);
  let size = 32 + parts.length * (parts.length > MANY_KEYS && parts !== value ? 40 : 10);
  for (const part of parts) size += memoryOf(part);
  return size;
}
