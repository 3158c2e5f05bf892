/** What failed or got no answer, and waits for another attempt. Mostly all has one cause, such as a lost connection. */
const failedRequests = new Set<{ repeat: () => unknown; failedAt: number }>();

/** Remembers how to repeat a load or a save until the returned function is called. */
export function holdFailedRequest(repeat: () => unknown): () => void {
  const failed = { repeat, failedAt: Date.now() };
  failedRequests.add(failed);
  return () => void failedRequests.delete(failed);
}

export const hasFailedRequests = (): boolean => failedRequests.size > 0;

/** When the last of them failed; undefined when none waits. */
export const lastFailureAt = (): number | undefined => [...failedRequests].at(-1)?.failedAt;

export function repeatFailedRequests(): void {
  for (const repeat of new Set([...failedRequests].map((failed) => failed.repeat))) void repeat();
}
