import { type ComponentType, lazy } from 'react';

const RETRY_MS = 3000;

/** Whether the place that the application's files come from answers. Without a network, a server on this machine does. */
export const areFilesReachable = (): Promise<boolean> =>
  fetch('/', { method: 'HEAD', cache: 'no-store' }).then(
    ({ status }) => status < 500,
    () => false,
  );

function nextChance(): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      clearTimeout(timer);
      window.removeEventListener('online', done);
      resolve();
    };
    const timer = setTimeout(done, RETRY_MS);
    window.addEventListener('online', done);
  });
}

/** Loads a part of the application. While its files are out of reach it waits instead of failing. */
export async function loadWhenOnline<Part>(load: () => Promise<Part>, onDelay = () => {}): Promise<Part> {
  try {
    return await load();
  } catch {
    // The connection may have come back in between, so a failure counts only when it repeats within reach.
    if (await areFilesReachable()) return load();
    onDelay();
    do await nextChance();
    while (!(await areFilesReachable()));
    return loadWhenOnline(load);
  }
}

const delayListeners = new Set<() => void>();

/** Tells when something that a person asked for has to wait for the connection. */
export function onLoadDelayed(listener: () => void): () => void {
  delayListeners.add(listener);
  return () => delayListeners.delete(listener);
}

/** Like React's `lazy`, which would take the whole window down when it is first used without a connection. */
export const lazyComponent = <Props>(load: () => Promise<{ default: ComponentType<Props> }>) =>
  lazy(() =>
    loadWhenOnline(load, () => {
      for (const listener of delayListeners) listener();
    }),
  );
