/*
 * Carries out what the user picks in the share dialog: saving, changing or adding an account, and
 * finishing. A save marks the inbox busy, stores the share with its operation, writes it to the
 * chosen place and then reports the result to the inbox, which moves on to the next share. Actions
 * that may leave the current account first store the shown share, because the dialog's state does
 * not outlive that step. Progress and errors go through the inbox's store, and notices repeat the
 * outcome.
 */
import { REAUTH_REQUIRED_PATTERN, switchToDashboard } from '../../core/auth/useAccountSwitch';
import type { AuthValue } from '../../core/auth/useAuth';
import { ApiError } from '../../core/backend/apiRequest';
import { navigateInApp } from '../../core/links/openLink';
import type { TextNotice } from '../../core/notices/NotificationProvider';
import { persistPendingShare } from '../../core/shares/pendingShare';
import type { ShareDestination, ShareMode } from '../../core/shares/shareTypes';
import { mobileShell } from '../../platform/mobile';
import { mobilePlatform } from '../../platform/shells';
import { errorMessage, errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import type { ShareInbox } from './ShareInbox';
import { appendShareToPage, saveShareAsDatabaseRow, saveShareAsPage } from './saveShare';
import { type PreparedShare, prepareShareSaveOperation, SHARE_NOT_KEPT } from './shareOperation';

/**
 * Also serves as a signal: handleNativeShareSave compares the failure message with this constant
 * to decide whether to open sign-in.
 */
const SESSION_EXPIRED = 'Session expired. Sign in again and we will reopen this share.';
const NO_SIGN_IN = 'Could not start sign-in. We kept this share ready to retry.';

/**
 * The tests run from specific to general, and the first match wins. A 401 counts as signed out
 * whatever its text, and so does the "Authentication expired" error of ensureShareSession. A
 * message that matches nothing, such as the one about a missing title field, is shown unchanged.
 */
function describeSaveFailure(error: unknown): string {
  const message = errorMessage(error) || 'Could not save shared content';
  const isSignedOut = error instanceof ApiError && error.status === 401;
  if (isSignedOut || /authentication (?:failed|expired)|not authenticated|unauthorized/i.test(message))
    return SESSION_EXPIRED;
  if (/timed out while saving/i.test(message)) return 'Saving took too long. We kept this share ready to retry.';
  const isOffline = /failed to fetch|networkerror|load failed|fetch failed|connection/i.test(message);
  return isOffline ? 'Connection lost while saving. We kept this share ready to retry.' : message;
}

/**
 * The route comes from the stored operation, so it matches the context that was checked for a
 * retry. A null target means the top level for a page; for rows and appends it becomes an empty
 * id, which those savers reject.
 */
function write(share: PreparedShare): Promise<PageRecord> {
  const { kind, targetId } = share.saveOperation.context;
  if (kind === 'page') return saveShareAsPage(share, targetId);
  return (kind === 'row' ? saveShareAsDatabaseRow : appendShareToPage)(share, targetId ?? '');
}

/**
 * Resolves to false without loading the shell when the platform is not Android.
 */
export async function minimizeAppAfterShare(): Promise<boolean> {
  if (mobilePlatform() !== 'android') return false;
  await new Promise((resolve) => setTimeout(resolve, 100));
  await (await mobileShell()).minimizeApp();
  return true;
}

interface ShareActionsHost {
  inbox: ShareInbox;
  userId: string;
  auth: Pick<AuthValue, 'addAccount' | 'switchToAccount' | 'reauthenticateAccount'>;
  notify: (notice: TextNotice) => void;
  onNewPage: (page: PageRecord) => void;
}

/** What the dialog's buttons do. Every failure leaves the share stored and ready for another try. */
export function createShareActions({ inbox, userId, auth, notify, onNewPage }: ShareActionsHost) {
  // State is read anew through get, since the shown share can be replaced while an action awaits.
  const { getState: get, setState: set } = inbox.store;
  const fail = (message: string) => {
    set({ error: message });
    notify({ type: 'error', message, duration: 5000 });
  };
  const signInFailed = (error: unknown) => {
    logger.error('[ProtectedRoutes] Failed to start native share reauth:', error);
    fail(errorText(error, NO_SIGN_IN));
  };
  /** Without a stored copy, the share is lost when another account or the sign-in screen opens. */
  const keepShare = async (): Promise<boolean> => {
    // After preparation this is the copy with its saveOperation, so what gets stored can resume
    // the same save.
    const { sharePayload } = get();
    return !sharePayload || persistPendingShare(sharePayload);
  };
  // The second argument of then handles a failed addAccount only; the login page opens just when
  // that call succeeded.
  const openSignIn = () => auth.addAccount().then(() => navigateInApp('/login?add_account=1'), signInFailed);

  return {
    async handleNativeShareSave(
      destination: ShareDestination,
      { title, mode }: { title: string; mode: ShareMode },
    ): Promise<void> {
      // The busy flag is read from the store rather than from a render, so a second press during a
      // save does nothing.
      const { sharePayload, isSaving } = get();
      if (!sharePayload || isSaving) return;
      set({ isSaving: true, error: null });
      try {
        // The choice is stored with the share, so that after a failure or a sign-in the same
        // account can be offered the same destination and mode.
        const chosen = { ...sharePayload, title, recoveryChoice: { accountId: userId, destination, mode } };
        // This must precede the storing below. The title is part of the fingerprint, so a share
        // that arrived as "A" and is saved as "B" would otherwise look new when the inbox finds
        // the stored copy.
        inbox.addAlias(chosen);
        const share = await prepareShareSaveOperation(chosen, userId, destination, mode);
        // The store now holds the object whose operation is updated during the write, so another
        // try continues with the same id and body.
        set({ sharePayload: share });
        const saved = await write(share);
        // An appended page is in the list already, and may be open with newer text.
        if (mode !== 'append_to_page') onNewPage(saved);
        inbox.markSaved({ ...saved, title: saved.title || title });
        notify({ type: 'success', message: 'Shared to TalvoMindra', duration: 3500 });
      } catch (error) {
        logger.error('[ProtectedRoutes] Failed to save Android share:', error);
        // The share is stored while isSaving is still true; until then the dialog cannot be closed
        // and an arriving share waits instead of replacing this one.
        const isKept = await keepShare();
        set({ isSaving: false });
        const message = describeSaveFailure(error);
        fail(message);
        // Sign-in opens only if the share was stored, as leaving would otherwise lose it.
        if (message === SESSION_EXPIRED && isKept) await openSignIn();
      }
    },

    /** The new account's frame finds the stored share and opens the dialog again. */
    async switchShareAccount(accountId: string, email: string | undefined): Promise<void> {
      if (!(await keepShare())) return fail(SHARE_NOT_KEPT);
      set({ error: null });
      try {
        await switchToDashboard(() => auth.switchToAccount(accountId, email));
        notify({ type: 'success', message: 'Switched account for this share', duration: 3000 });
      } catch (error) {
        logger.error('[ProtectedRoutes] Failed to switch native share account:', error);
        const message = errorText(error, 'Could not switch accounts. Sign in again to finish saving this share.');
        // Only an error that asks for a new sign-in goes on to reauthentication; others end here
        // with their message.
        if (!REAUTH_REQUIRED_PATTERN.test(errorMessage(error))) return fail(message);
        set({ error: 'Sign in again to finish switching accounts. We kept this share ready to retry.' });
        notify({ type: 'info', message: 'Sign in again to finish switching accounts.', duration: 3500 });
        await auth.reauthenticateAccount(accountId, email).catch(signInFailed);
      }
    },

    async addShareAccount(): Promise<void> {
      if (!(await keepShare())) return fail(SHARE_NOT_KEPT);
      set({ error: null });
      await openSignIn();
    },

    /** Returns the user to the app that shared. */
    finishShare(): void {
      // Closing may bring up the next waiting share. In that case the user stays to deal with it,
      // and the app is minimized only when none is left.
      inbox.closeShareDialog();
      if (get().sharePayload) return;
      minimizeAppAfterShare().catch((error: unknown) =>
        logger.error('[ProtectedRoutes] Failed to return from completed Android share:', error),
      );
    },
  };
}

export type ShareActions = ReturnType<typeof createShareActions>;
