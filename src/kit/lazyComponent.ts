import { type ComponentType, lazy } from 'react';
import { areFilesReachable, DOWNLOAD_FAILURE, fetchRequestedFiles, waitForRetry } from './appFiles';
import { ReloadOffer } from './ReloadOffer';

/** An import that fails this often although its files are there is one whose failure the browser remembers. */
const MOST_FAILURES_WITHIN_REACH = 3;
/** A single lost request is made up for without a word. */
const SILENT_ATTEMPTS = 2;

/** Reports a failure to the window; tells whether its guard against stale files answers it with a reload. */
const askForReload = (message: string) => !window.dispatchEvent(new ErrorEvent('error', { message, cancelable: true }));

/** The reload may wait long for somebody who types. After this time, its offer takes the part's place. */
const RELOAD_MS = 5000;

/** Tells of a part that `loadWhenOnline` gave up, where `ReloadOffer` has no place. */
export const PART_NOT_LOADED = 'This part of the app could not be loaded. Reload the page to use it.';

/** Loads a part of the application. While its files are out of reach it waits instead of failing. */
export async function loadWhenOnline<Part>(load: () => Promise<Part>, onDelay = () => {}): Promise<Part> {
  let failuresWithinReach = 0;
  let attempt = 0;
  while (true) {
    try {
      return await load();
    } catch (error) {
      const failure = String(error);
      if (!DOWNLOAD_FAILURE.test(failure)) throw error;
      const files = await fetchRequestedFiles(failure);
      failuresWithinReach = files === 'there' && (await areFilesReachable()) ? failuresWithinReach + 1 : 0;
      const needsReload = files === 'gone' || failuresWithinReach >= MOST_FAILURES_WITHIN_REACH;
      if (needsReload) {
        if (askForReload(failure)) await new Promise((resolve) => setTimeout(resolve, RELOAD_MS));
        throw error;
      }
      do {
        if (attempt === SILENT_ATTEMPTS) onDelay();
        await waitForRetry(attempt);
        attempt += 1;
        // A small question goes first, but some hosts answer nothing else than the file itself.
      } while (files === 'away' && attempt % 4 > 0 && !(await areFilesReachable()));
    }
  }
}

const delayListeners = new Set<() => void>();

/** Tells when something that a person asked for has to wait for the connection. */
export function onLoadDelayed(listener: () => void): () => void {
  delayListeners.add(listener);
  return () => delayListeners.delete(listener);
}

export function reportLoadDelay(): void {
  for (const listener of delayListeners) listener();
}

/** Loads a component. In place of one that only a reload can bring, it offers that: an error would replace the window. */
export async function loadComponent<Props>(
  load: () => Promise<ComponentType<Props>>,
  onDelay?: () => void,
): Promise<ComponentType<Props>> {
  try {
    return await loadWhenOnline(load, onDelay);
  } catch (error) {
    if (!DOWNLOAD_FAILURE.test(String(error))) throw error;
    return ReloadOffer;
  }
}

/**
 * Like React's `lazy`, which would take the whole window down when it is first used without a connection. With `load` it
 * is there before somebody asks for it.
 */
export function lazyComponent<Props>(fetchPart: () => Promise<{ default: ComponentType<Props> }>) {
  const load = async (onDelay?: () => void) => ({
    default: await loadComponent(async () => (await fetchPart()).default, onDelay),
  });
  return Object.assign(
    lazy(() => load(reportLoadDelay)),
    { load: () => load() },
  );
}
