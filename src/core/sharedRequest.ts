import { ExpiringCache } from './expiringCache';

/** The lifetime of a result that is shared only with those who ask while it is on its way. */
export const WHILE_IN_FLIGHT = -1;

export interface SharedRequestOptions<Args extends unknown[], Result> {
  load: (...args: Args) => Promise<Result>;
  /** How long a result stays fresh, in milliseconds. */
  lifetime: number;
  /** Requests with the same key share one result; by default the arguments as JSON. */
  keyOf?: (...args: Args) => string;
}

export interface SharedRequest<Args extends unknown[], Result> {
  /** The cached result, the request in flight, or a new request. */
  get(...args: Args): Promise<Result>;
  /** Always requests; the result of an older request in flight is discarded. */
  refresh(...args: Args): Promise<Result>;
  /** The fresh result when there is one. */
  peek(...args: Args): Result | undefined;
  /** Stores a result that is known from elsewhere. */
  set(result: Result, ...args: Args): void;
  /** Removes one result and discards the reply of its request in flight. */
  forget(...args: Args): void;
  /** Forgets everything. Happens by itself when the signed-in user changes. */
  clear(): void;
}

/** Server data that several callers read: cached for a while, with one request in flight at a time. */
export function createSharedRequest<Args extends unknown[], Result>({
  load,
  lifetime,
  keyOf = (...args) => JSON.stringify(args),
}: SharedRequestOptions<Args, Result>): SharedRequest<Args, Result> {
  const cache = new ExpiringCache<Result>(lifetime);
  return {
    get: (...args) => cache.getOrLoad(keyOf(...args), () => load(...args)),
    refresh: (...args) => cache.reload(keyOf(...args), () => load(...args)),
    peek: (...args) => cache.get(keyOf(...args)),
    set: (result, ...args) => {
      cache.delete(keyOf(...args));
      cache.set(keyOf(...args), result);
    },
    forget: (...args) => cache.delete(keyOf(...args)),
    clear: () => cache.clear(),
  };
}
