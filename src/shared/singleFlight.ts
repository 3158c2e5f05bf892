export interface SharedWork<Args extends unknown[], Result> {
  (...args: Args): Promise<Result>;
  /** Resolves when nothing is in flight any more; never rejects. */
  settled(): Promise<void>;
}

/** Work that runs once at a time for each key: callers that arrive meanwhile get the same result. */
export function singleFlight<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result>,
  keyOf: (...args: Args) => unknown = () => null,
): SharedWork<Args, Result> {
  const flights = new Map<unknown, Promise<Result>>();

  const run = (...args: Args): Promise<Result> => {
    const key = keyOf(...args);
    const running = flights.get(key);
    if (running) return running;
    const flight = work(...args).finally(() => {
      if (flights.get(key) === flight) flights.delete(key);
    });
    flights.set(key, flight);
    return flight;
  };

  const settled = async () => {
    while (flights.size > 0) await Promise.allSettled(flights.values());
  };

  return Object.assign(run, { settled });
}
