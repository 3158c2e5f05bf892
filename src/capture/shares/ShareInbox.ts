import { createStore } from 'zustand/vanilla';
import {
  clearPendingAndroidShare,
  consumePendingAndroidShare,
  listenForAndroidShares,
  persistPendingShare,
} from '../../core/shares/pendingShare';
import type { SharePayload } from '../../core/shares/shareTypes';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { buildShareFingerprint, rememberShareFingerprint, shouldAcceptSharePayload } from './shareFingerprint';
import { waitingShares } from './waitingShares';

/** The shell may leave its share a moment after the page has started. */
const LOOK_AGAIN_MS = [0, 250, 750, 1500, 3000];

export interface ShareInboxState {
  /** Grows with each new share, which gets a fresh dialog. */
  opening: number;
  sharePayload: SharePayload | null;
  savedItem: PageRecord | null;
  isSaving: boolean;
  error: string | null;
}

/** The share that the dialog shows, and those that wait behind it. */
export class ShareInbox {
  readonly store = createStore<ShareInboxState>(() => ({
    opening: 0,
    sharePayload: null,
    savedItem: null,
    isSaving: false,
    error: null,
  }));
  /** The fingerprints of the shown share: as it arrived, and with each title that it was given. */
  private inHand = new Set<string>();

  listen = (): (() => void) => {
    const stop = listenForAndroidShares(this.handleShareReceived);
    const timers = LOOK_AGAIN_MS.map((delay) =>
      setTimeout(() => consumePendingAndroidShare(this.handleShareReceived), delay),
    );
    if (!this.store.getState().sharePayload) this.showWaiting();
    return () => {
      stop();
      for (const timer of timers) clearTimeout(timer);
    };
  };

  handleShareReceived = (share: SharePayload): boolean => {
    const { isSaving, sharePayload, opening } = this.store.getState();
    if (!shouldAcceptSharePayload(share, this.inHand)) {
      if (!sharePayload) clearPendingAndroidShare();
      logger.debug('[ProtectedRoutes] Ignoring duplicate native share replay.');
      return false;
    }
    const fingerprint = buildShareFingerprint(share);
    if (isSaving || (sharePayload && waitingShares.has(fingerprint))) {
      waitingShares.add(share);
      return false;
    }
    waitingShares.remove(share);
    this.inHand = new Set([fingerprint]);
    this.store.setState({ opening: opening + 1, sharePayload: share, savedItem: null, error: null });
    return true;
  };

  /** The shown share is about to be stored under another title; finding that in storage is no new share. */
  addAlias(share: SharePayload): void {
    this.inHand.add(buildShareFingerprint(share));
  }

  markSaved(savedItem: PageRecord): void {
    for (const fingerprint of this.inHand) rememberShareFingerprint(fingerprint);
    this.store.setState({ savedItem, isSaving: false });
    this.showNext();
  }

  closeShareDialog = (): void => {
    if (this.store.getState().isSaving) return;
    this.store.setState({ savedItem: null });
    this.showNext();
  };

  /** Lets go of the shown share, and shows the next one if one waits. */
  private showNext(): void {
    // The shell may have left a share in the window meanwhile, which clearing would drop.
    const fresh = window.__talvoMindraPendingAndroidShare;
    if (fresh && shouldAcceptSharePayload(fresh, this.inHand)) waitingShares.add(fresh);
    clearPendingAndroidShare();
    this.inHand = new Set();
    this.store.setState({ sharePayload: null, error: null });
    this.showWaiting();
  }

  private showWaiting(): void {
    const next = waitingShares.first();
    if (next && this.handleShareReceived(next)) void persistPendingShare(next);
  }
}
