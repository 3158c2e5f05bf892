interface Waiting<Key, Result> {
  key: Key;
  resolve: (result: Result) => void;
  reject: (error: unknown) => void;
}

/**
 * Asks for single things, in groups: what is asked for at about the same time goes into one call. A table that opens
 * asks once for each cell, and needs not a hundred requests for that. The results come in the order of the keys.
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
