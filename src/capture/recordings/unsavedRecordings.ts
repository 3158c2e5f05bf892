import { createStore } from 'zustand/vanilla';
import type { RecordingSave } from './RecordingSave';

/** Recordings whose recorder has been closed before they had a page; the frame shows them until they have one. */
export const unsavedRecordings = createStore<readonly RecordingSave[]>(() => []);

/** Makes the browser ask before the window closes, until the returned function is called. */
export function guardAgainstUnload(): () => void {
  const ask = (event: BeforeUnloadEvent) => event.preventDefault();
  window.addEventListener('beforeunload', ask);
  return () => window.removeEventListener('beforeunload', ask);
}
