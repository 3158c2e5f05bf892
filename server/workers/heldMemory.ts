const MEGABYTE = 2 ** 20;

/** Bytes for everybody, for each account, and what an account always gets, however much the others hold. */
interface Limits {
  all: number;
  ofAccount: number;
  always: number;
}

/** A part of the memory. Whoever has it asks before it grows, and gives it back at the end. */
export interface HeldMemory {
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
 * What a process holds in memory for its accounts, counted in bytes. All that an account can make large asks here first:
 * what has no room is read in slices, goes to the disk, waits or is refused.
 */
export class MemoryBudget {
  /** Those that were held or used last stand at the end. */
  readonly #parts = new Set<Part>();
  readonly #ofAccount = new Map<string, number>();
  readonly #waiting: (() => void)[] = [];
  #all = 0;

  constructor(readonly limits: Limits) {}

  /** Null when there is no room. Other accounts can take the place of something that can be dropped. */
  hold(account: string, bytes: number, drop?: () => boolean): HeldMemory | null {
    const part: Part = { account, bytes: 0, drop };
    this.#parts.add(part);
    const grow = (change: number) => this.#parts.has(part) && this.#grow(part, change);
    if (grow(bytes)) return { grow, offer: () => this.#callWaiting(), release: () => this.#remove(part) };
    this.#remove(part);
    return null;
  }

  /** Waits until there is room. More than an account may have is held alone. */
  async holdSoon(account: string, bytes: number): Promise<HeldMemory> {
    const wanted = Math.min(bytes, this.limits.ofAccount);
    for (;;) {
      const held = this.hold(account, wanted);
      if (held) return held;
      await new Promise<void>((resolve) => this.#waiting.push(resolve));
    }
  }

  #grow(part: Part, bytes: number): boolean {
    const own = () => (this.#ofAccount.get(part.account) ?? 0) + bytes;
    const isOver = () => this.#all + bytes > this.limits.all && own() > this.limits.always;
    if (part.bytes + bytes > this.limits.ofAccount) return false;
    // Whoever needs room takes what was used longest ago.
    this.#parts.delete(part);
    this.#parts.add(part);
    if (bytes > 0) {
      while (own() > this.limits.ofAccount) if (!this.#dropOldest(part, part.account)) return false;
      while (isOver()) if (!this.#dropOldest(part)) return false;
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
export const accountMemory = new MemoryBudget({
  all: 384 * MEGABYTE,
  ofAccount: 224 * MEGABYTE,
  always: 8 * MEGABYTE,
});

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
