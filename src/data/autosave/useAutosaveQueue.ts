import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import type { AutosaveQueue, AutosaveState } from './autosaveQueue';
import { setLeaveGuard } from './leaveGuard';

export const useAutosaveState = (queue: Pick<AutosaveQueue, 'subscribe' | 'getState'>): AutosaveState =>
  useSyncExternalStore(queue.subscribe, queue.getState, queue.getState);

/** While the flag is set, the browser asks before the window closes, and `save` is called then. */
export function useBeforeUnloadGuard(hasUnsavedEdits: boolean, save?: () => void): void {
  const saveNow = useEffectEvent(() => save?.());
  useEffect(() => {
    if (!hasUnsavedEdits) return;
    const owner = Symbol('unsaved edits');
    setLeaveGuard(owner, true, () => saveNow());
    return () => setLeaveGuard(owner, false);
  }, [hasUnsavedEdits]);
}
