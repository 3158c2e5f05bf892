import type { StopListening } from './types';

/** A shell confirms a subscription later; the returned function ends it whether or not that has happened. */
export function stopWhenReady(subscription: Promise<StopListening>, onError: (error: unknown) => void): StopListening {
  const settled = subscription.catch((error: unknown) => void onError(error));
  return () => void settled.then((stop) => stop?.());
}
