/** The loads that failed and wait for another attempt. They mostly have one cause, such as a lost connection. */
const failedLoads = new Set<{ repeat: () => unknown; failedAt: number }>();

/** Remembers how to repeat a load until the returned function is called. */
export function holdFailedLoad(repeat: () => unknown): () => void {
  const failed = { repeat, failedAt: Date.now() };
  failedLoads.add(failed);
  return () => void failedLoads.delete(failed);
}

export const hasFailedLoads = (): boolean => failedLoads.size > 0;

/** When the last of them failed; undefined when none waits. */
export const lastFailureAt = (): number | undefined => [...failedLoads].at(-1)?.failedAt;

export function repeatFailedLoads(): void {
  for (const repeat of new Set([...failedLoads].map((failed) => failed.repeat))) void repeat();
}
