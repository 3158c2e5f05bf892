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
 * Draws a part as soon as it is there. It does without suspending, because React keeps the screen that stands in for
 * something suspended for 300 ms, also when the wait is over at once.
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
