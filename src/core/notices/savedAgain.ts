import { registerAccountCache } from '../accountCaches';

/** The changes of which somebody was told that they are not saved. Whoever is told of a failure is told of its end. */
const failed = new Set<unknown>();
let isAnyStored = false;
let tell = () => {};

/** Calls back once all that had failed is stored. */
export function onSavedAgain(listener: () => void): () => void {
  tell = listener;
  return () => {
    tell = () => {};
  };
}

export const noteFailure = (change: unknown): unknown => failed.add(change);

/** `isStored` is false for a change that was given up. */
export function endFailure(change: unknown, isStored: boolean): void {
  if (!failed.delete(change)) return;
  isAnyStored ||= isStored;
  if (failed.size > 0) return;
  if (isAnyStored) tell();
  isAnyStored = false;
}

registerAccountCache(() => {
  failed.clear();
  isAnyStored = false;
});
