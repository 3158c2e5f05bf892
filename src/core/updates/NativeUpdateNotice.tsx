/*
 * Shows the state of the desktop update as a single notice with one button, or as nothing. The
 * state and its actions come from useNativeUpdate; noticeOf turns them into plain data, and the
 * component only draws that. Pressing the button runs an action of the hook, whose new state then
 * leads to the next notice.
 */
import { Button } from '../../kit/Button';
import styles from './NativeUpdateNotice.module.css';
import { type UpdateState, useNativeUpdate } from './useNativeUpdate';

interface UpdateNotice {
  title: string;
  /**
   * A condition may leave false here, which is skipped when drawn, as is an empty text. Each line
   * is also its own React key, so the lines of one notice must differ.
   */
  lines?: (string | false)[];
  button: string;
  /** Without one the button is disabled. */
  action?: () => unknown;
}

/**
 * The downloading state is dealt with first, so the table needs only the other three. A progress
 * of 30 gives "Downloading 30%"; null means that no percentage is known yet.
 */
function installLabel({ install, progress }: UpdateState): string {
  if (install === 'downloading') return progress === null ? 'Starting update...' : `Downloading ${progress}%`;
  return { available: 'Download and install', installing: 'Installing...', error: 'Try again' }[install];
}

/**
 * The order decides what is seen when several things are true: a finished update hides an offer,
 * and an offer hides the result of a check. Dismissing the first brings up the next.
 */
function noticeOf({ state, check, install, dismiss }: ReturnType<typeof useNativeUpdate>): UpdateNotice | null {
  const { completed, offer, error } = state;
  if (completed) {
    const lines = [`Version ${completed.version} is now installed.`];
    return { title: 'TalvoMindra was installed successfully.', lines, button: 'Dismiss', action: dismiss };
  }
  if (offer) {
    const hasFailed = state.install === 'error';
    return {
      title: 'Update available',
      lines: [
        `TalvoMindra ${offer.latestVersion} is ready. You are using ${offer.currentVersion}.`,
        state.install === 'installing' && 'Installing update...',
        hasFailed && 'The update could not be installed. Please try again.',
        hasFailed && error,
      ],
      button: installLabel(state),
      action: hasFailed || state.install === 'available' ? () => install(offer) : undefined,
    };
  }
  // Picks the entry for the check's state. Idle gives null and so no notice; checking has no
  // action, which keeps the button disabled until the check ends.
  return {
    idle: null,
    checking: { title: 'Checking for updates...', button: 'Checking...' },
    current: { title: 'TalvoMindra is up to date.', button: 'Dismiss', action: dismiss },
    error: {
      title: 'Could not check for updates',
      lines: ['Please check your connection and try again.', error],
      button: 'Try again',
      action: check,
    },
  }[state.check];
}

/** The desktop shell's updates, at the top of the window. */
export function NativeUpdateNotice() {
  const notice = noticeOf(useNativeUpdate());
  if (!notice) return null;
  return (
    <div className={styles.notice} role="status" aria-live="polite">
      <div className={styles.text}>
        <strong>{notice.title}</strong>
        {notice.lines?.map((line) => line && <p key={line}>{line}</p>)}
      </div>
      <Button size="sm" disabled={!notice.action} onClick={notice.action}>
        {notice.button}
      </Button>
    </div>
  );
}
