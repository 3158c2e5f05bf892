/*
 * Keeps the whole state of the desktop update for one component. At the start it looks for a
 * release and for a finished update side by side, and it listens for the menu's request until the
 * component goes. Each step merges only its own fields into the state, so results may arrive in
 * whatever order.
 */
import { useCallback, useEffect, useState } from 'react';
import { errorMessage } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import {
  checkForDesktopUpdate,
  consumeUpdateCompletion,
  type DesktopUpdateOffer,
  onDesktopUpdateMenuRequest,
} from './nativeUpdateService';

export interface UpdateState {
  offer: DesktopUpdateOffer | null;
  install: 'available' | 'downloading' | 'installing' | 'error';
  /** In percent; null while the size is not known. */
  progress: number | null;
  check: 'idle' | 'checking' | 'current' | 'error';
  error: string;
  completed: { version: string } | null;
}

const INITIAL: UpdateState = {
  offer: null,
  install: 'available',
  progress: null,
  check: 'idle',
  error: '',
  completed: null,
};

const warnThat = (text: string) => (error: unknown) => logger.warn(`[NativeUpdateNotice] ${text}`, error);

/** Looks for an update at the start and when the desktop menu asks. */
export function useNativeUpdate() {
  const [state, setState] = useState(INITIAL);
  // Merges into the state of that moment, not of the render, so a late answer does not undo
  // another. The function stays the same, which keeps the effect below from running again.
  const update = useCallback((changes: Partial<UpdateState>) => setState((now) => ({ ...now, ...changes })), []);

  const check = useCallback(async () => {
    update({ check: 'checking', error: '' });
    try {
      const offer = await checkForDesktopUpdate();
      // With an offer the check returns to idle, since the offer has a notice of its own;
      // "current" is for an answer without one.
      update({ offer, check: offer ? 'idle' : 'current' });
    } catch (error) {
      warnThat('Update check failed:')(error);
      update({ check: 'error', error: errorMessage(error) });
    }
  }, [update]);

  useEffect(() => {
    // Leaves the check's state alone: finding nothing or failing shows no notice at the start.
    checkForDesktopUpdate().then((offer) => offer && update({ offer }), warnThat('Update check failed:'));
    consumeUpdateCompletion().then(
      (completed) => completed && update({ completed }),
      warnThat('Could not read update completion state:'),
    );
    // If registering fails, the promise gives undefined, hence the optional call below. The
    // cleanup waits for the promise, so a component that goes early still stops the listener.
    const listening = onDesktopUpdateMenuRequest(check).catch(warnThat('Could not register the native update menu:'));
    return () => void listening.then((stop) => stop?.());
  }, [check, update]);

  const install = async (offer: DesktopUpdateOffer) => {
    update({ install: 'downloading', progress: null, error: '' });
    try {
      await offer.install(({ downloadedBytes, totalBytes }) => {
        // 3 of 10 bytes give 30. Without a known size the progress stays null, and more bytes than
        // announced still give 100.
        if (totalBytes > 0) update({ progress: Math.min(100, Math.round((100 * downloadedBytes) / totalBytes)) });
      });
      update({ install: 'installing' });
    } catch (error) {
      logger.error('[NativeUpdateNotice] Could not install the native update:', error);
      update({ install: 'error', error: errorMessage(error) });
    }
  };

  // Closes the confirmation if there is one, otherwise the check's result. An offer is left
  // untouched, so it shows once the confirmation is gone.
  return { state, check, install, dismiss: () => update(state.completed ? { completed: null } : { check: 'idle' }) };
}
