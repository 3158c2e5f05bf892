import { registerAccountCache } from './accountCaches';

export interface SharedRequestOptions<Args extends unknown[], Result> {
  load: (...args: Args) => Promise<Result>;
  /** How long a result stays fresh, in milliseconds. */
  lifetime: number;
  /** Requests with the same key share one result; by default the arguments as JSON. */
  keyOf?: (...args: Args) => string;
}

export interface SharedRequest<Args extends unknown[], Result> {
  /** The fresh result, the one on its way, or a new one. */
  get(...args: Args): Promise<Result>;
  /** A new result, whatever is stored; an older request still on its way no longer counts. */
  refresh(...args: Args): Promise<Result>;
  /** The fresh result when there is one. */
  peek(...args: Args): Result | undefined;
  /** Stores a result that is known from elsewhere. */
  set(result: Result, ...args: Args): void;
  /** Forgets one result; a reply still on its way is not stored. */
  forget(...args: Args): void;
  /** Forgets everything. Happens by itself when the signed-in user changes. */
  clear(): void;
}

/** Server data that several callers read: kept for a while, asked for once at a time. */
export function createSharedRequest<Args extends unknown[], Result>({
  load,
  lifetime,
  keyOf = (...args) => JSON.stringify(args),
}: SharedRequestOptions<Args, Result>): SharedRequest<Args, Result> {
  const results = new Map<string, { result: Result; until: number }>();
  const flights = new Map<string, Promise<Result>>();

  const store = (key: string, result: Result) => results.set(key, { result, until: Date.now() + lifetime });

  const refresh = (...args: Args) => {
    const key = keyOf(...args);
    const flight = load(...args).then(
      (result) => {
        if (flights.get(key) === flight) {
          flights.delete(key);
          store(key, result);
        }
        return result;
      },
      (error: unknown) => {
        if (flights.get(key) === flight) flights.delete(key);
        throw error;
      },
    );
    flights.set(key, flight);
    return flight;
  };

  const peek = (...args: Args) => {
    const entry = results.get(keyOf(...args));
    return entry && entry.until > Date.now() ? entry.result : undefined;
  };

  const forgetKey = (key: string) => {
    results.delete(key);
    flights.delete(key);
  };

  const clear = () => {
    results.clear();
    flights.clear();
  };
  registerAccountCache(clear);

  return {
    get: (...args) => {
      const key = keyOf(...args);
      const entry = results.get(key);
      if (entry && entry.until > Date.now()) return Promise.resolve(entry.result);
      return flights.get(key) ?? refresh(...args);
    },
    refresh,
    peek,
    set: (result, ...args) => {
      const key = keyOf(...args);
      forgetKey(key);
      store(key, result);
    },
    forget: (...args) => forgetKey(keyOf(...args)),
    clear,
  };
}
