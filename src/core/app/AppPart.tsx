import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import { singleFlight } from '../../shared/singleFlight';

/** A part of the application that loads on first use. */
export interface LoadablePart {
  loaded: () => ComponentType | null;
  load: () => Promise<ComponentType>;
}

export function createPart(fetchPart: () => Promise<ComponentType>): LoadablePart {
  let part: ComponentType | null = null;
  return {
    loaded: () => part,
    load: singleFlight(async () => {
      part ??= await fetchPart();
      return part;
    }),
  };
}

interface AppPartProps {
  part: LoadablePart;
  /** Shown until the part is there. */
  waiting: ReactNode;
}

/**
 * Renders a lazily loaded part as soon as it has loaded. Avoids Suspense, because React shows a fallback for at least
 * 300 ms even when the wait is already over.
 */
export function AppPart({ part, waiting }: AppPartProps) {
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
  return Part ? <Part /> : waiting;
}
