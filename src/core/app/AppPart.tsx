import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import { loadComponent, reportLoadDelay } from '../../kit/lazyComponent';
import { singleFlight } from '../../shared/singleFlight';

/** A part of the application that loads on first use. */
export interface LoadablePart<Props = object> {
  loaded: () => ComponentType<Props> | null;
  load: () => Promise<ComponentType<Props>>;
}

export function createPart<Props = object>(fetchPart: () => Promise<ComponentType<Props>>): LoadablePart<Props> {
  let part: ComponentType<Props> | null = null;
  return {
    loaded: () => part,
    load: singleFlight(async () => {
      part ??= await loadComponent(fetchPart, reportLoadDelay);
      return part;
    }),
  };
}

/** A page that opens needs its connection for itself. */
const PRELOAD_AFTER_MS = 10_000;

/** Loads parts in the background, so that they work without a connection once the page has been open for a while. */
export function usePreload(parts: ReadonlyArray<{ load: () => Promise<unknown> }>): void {
  useEffect(() => {
    // A part that fails says so where it is used.
    const timer = setTimeout(() => void Promise.allSettled(parts.map((part) => part.load())), PRELOAD_AFTER_MS);
    return () => clearTimeout(timer);
  }, [parts]);
}

interface AppPartProps<Props> {
  part: LoadablePart<Props>;
  props: Props;
  /** Shown until the part is there. */
  waiting?: ReactNode;
}

/**
 * Renders a lazily loaded part as soon as it has loaded. Avoids Suspense, because React shows a fallback for at least
 * 300 ms even when the wait is already over.
 */
export function AppPart<Props extends object>({ part, props, waiting }: AppPartProps<Props>) {
  const [Part, setPart] = useState(part.loaded);
  const [failure, setFailure] = useState<{ error: unknown } | null>(null);
  useEffect(() => {
    if (Part) return;
    part.load().then(
      (loaded) => setPart(() => loaded),
      (error: unknown) => setFailure({ error }),
    );
  }, [part, Part]);
  if (failure) throw failure.error;
  return Part ? <Part {...props} /> : waiting;
}
