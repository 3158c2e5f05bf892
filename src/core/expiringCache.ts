import { registerAccountCache } from './accountCaches';

interface Entry<Value> {
  value: Value;
  storedAt: number;
}

/**
 * A cache with a time to live and a size limit (oldest entries are evicted first). Concurrent callers share one fetch,
 * whose result is discarded if the entry was deleted meanwhile. Cleared when the signed-in user changes.
 */
export class ExpiringCache<Value> {
  readonly #entries = new Map<string, Entry<Value>>();
  readonly #loading = new Map<string, Promise<Value>>();

  constructor(
    readonly lifetime: number,
    readonly limit = Number.POSITIVE_INFINITY,
  ) {
    registerAccountCache(() => this.clear());
  }

  get size(): number {
    return this.#entries.size;
  }

  get(key: string): Value | undefined {
    const entry = this.#entries.get(key);
    if (!entry) return undefined;
    if (Date.now() - entry.storedAt <= this.lifetime) return entry.value;
    this.#entries.delete(key);
    return undefined;
  }

  set(key: string, value: Value): void {
    this.#entries.delete(key);
    this.#entries.set(key, { value, storedAt: Date.now() });
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= this.limit) break;
      this.#entries.delete(oldest);
    }
  }

  /** The cached value, the fetch in flight, or a new fetch. */
  getOrLoad(key: string, load: () => Promise<Value>): Promise<Value> {
    const kept = this.get(key);
    if (kept !== undefined) return Promise.resolve(kept);
    return this.#loading.get(key) ?? this.reload(key, load);
  }

  /** Always fetches; the result of an older fetch in flight is discarded. */
  reload(key: string, load: () => Promise<Value>): Promise<Value> {
    const isCurrent = () => this.#loading.get(key) === loading;
    const loading = load().then(
      (value) => {
        if (isCurrent()) {
          this.#loading.delete(key);
          this.set(key, value);
        }
        return value;
      },
      (error: unknown) => {
        if (isCurrent()) this.#loading.delete(key);
        throw error;
      },
    );
    this.#loading.set(key, loading);
    return loading;
  }

  /** Removes one entry and discards the result of its fetch in flight. */
  delete(key: string): void {
    this.#entries.delete(key);
    this.#loading.delete(key);
  }

  deleteWhere(matches: (key: string) => boolean): void {
    for (const key of [...this.#entries.keys(), ...this.#loading.keys()]) if (matches(key)) this.delete(key);
  }

  clear(): void {
    this.#entries.clear();
    this.#loading.clear();
  }
}
