const lastOf = new Map<string, Promise<void>>();

/** Runs the work after all earlier work under the same key has settled. */
export function runSerially<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
  const result = (lastOf.get(key) ?? Promise.resolve()).then(work);
  const ended = result.then(
    () => {},
    () => {},
  );
  lastOf.set(key, ended);
  void ended.then(() => {
    if (lastOf.get(key) === ended) lastOf.delete(key);
  });
  return result;
}
