/** How many requests of one action run at a time. */
const MAX_CONCURRENCY = 8;

/** Does the work for every item, a few at a time; rejects with the first failure after all were tried. */
export async function runConcurrently<Item>(
  items: readonly Item[],
  work: (item: Item) => Promise<unknown>,
): Promise<void> {
  const queue = items.values();
  const failures: unknown[] = [];
  const worker = async () => {
    for (const item of queue) {
      try {
        await work(item);
      } catch (error) {
        failures.push(error);
      }
    }
  };
  await Promise.all(Array.from({ length: MAX_CONCURRENCY }, worker));
  if (failures.length > 0) throw failures[0];
}
