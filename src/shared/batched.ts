interface Waiting<Key, Result> {
  key: Key;
  resolve: (result: Result) => void;
  reject: (error: unknown) => void;
}

/**
 * Batches calls made in the same tick into one call of `runAll`, so that a table whose cells each load something sends
 * one request. `runAll` returns its results in the order of the keys.
 */
export function batched<Key, Result>(
  runAll: (keys: Key[]) => Promise<readonly Result[]>,
): (key: Key) => Promise<Result> {
  let waiting: Waiting<Key, Result>[] = [];

  const run = async () => {
    const group = waiting;
    waiting = [];
    try {
      const results = await runAll(group.map(({ key }) => key));
      for (const [index, result] of results.entries()) group[index]?.resolve(result);
      const unanswered = new Error('A request in a group was not answered.');
      for (const { reject } of group.slice(results.length)) reject(unanswered);
    } catch (error) {
      for (const { reject } of group) reject(error);
    }
  };

  return (key) =>
    new Promise((resolve, reject) => {
      if (waiting.length === 0) setTimeout(run);
      waiting.push({ key, resolve, reject });
    });
}
