import { useEffect, useEffectEvent } from 'react';
import { setLeaveGuard } from './leaveGuard';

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
