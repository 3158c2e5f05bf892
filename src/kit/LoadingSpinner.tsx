import { useEffect, useState } from 'react';
import { onLoadDelayed } from './lazyComponent';
import { StatePanel, type StatePanelProps } from './States';

/** Stands in place of a part of the application that is on its way, or that waits for a connection. */
export function LoadingSpinner({ text, ...shown }: Pick<StatePanelProps, 'title' | 'text' | 'heading'>) {
  const [isDelayed, setDelayed] = useState(!navigator.onLine);
  useEffect(() => onLoadDelayed(() => setDelayed(true)), []);
  return (
    <StatePanel state="loading" text={isDelayed ? 'Waiting for a connection to the server...' : text} {...shown} />
  );
}
