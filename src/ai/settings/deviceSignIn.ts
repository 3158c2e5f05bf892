/*
 * Runs a sign-in in which the user types a code elsewhere while this side polls the server until
 * it is approved, refused, cancelled or expired. The store holds what the card displays, and show
 * is the one place that changes the login: it also stops the old timer, raises the run number and
 * starts polling if a login is given. Each request remembers the run it began in, so a late reply
 * to a poll or a start can be told from a current one. Logins given up on this side are cancelled
 * on the server as well.
 */
import { createStore } from 'zustand/vanilla';
import { ApiError } from '../../core/backend/apiRequest';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { type CodexDeviceLogin, codexDeviceSignInRequest } from './credentialApi';

/** How long a code is valid, counted from the answer: the device's clock and the server's can be hours apart. */
const LIFETIME_MS = 15 * 60_000;
const FAILED = 'ChatGPT sign-in failed. Please try again.';

type ActiveLogin = CodexDeviceLogin & { expiry: number };

interface SignInState {
  /** The code that is shown, and polled for. */
  login: ActiveLogin | null;
  /** A start or a cancel is in flight. */
  connecting: boolean;
  status: string | null;
}

/**
 * An error that is no ApiError counts as 0, which isTransient treats as worth another try, like
 * 429 and the 5xx statuses.
 */
const statusOf = (error: unknown) => (error instanceof ApiError ? error.status : 0);
const isTransient = (error: unknown) => [0, 429].includes(statusOf(error)) || statusOf(error) >= 500;

/** Tells the server that nobody waits for this login any more. */
function abandon({ loginId }: CodexDeviceLogin): void {
  codexDeviceSignInRequest('cancel', loginId).catch((error: unknown) =>
    logger.warn('[ProviderCredentials] A sign-in could not be canceled:', error),
  );
}

/** ChatGPT sign-in by a code that the user enters on another page. */
export function createDeviceSignIn(onConnected: () => void) {
  const store = createStore<SignInState>(() => ({ login: null, connecting: false, status: null }));
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Changes whenever polling starts or stops, which voids the replies that are on their way. */
  let run = 0;

  function show(login: ActiveLogin | null, status: string | null): void {
    // Raised on each call, even when the same login is shown again, so that a poll sent earlier
    // cannot schedule a second timer beside the new one.
    run += 1;
    clearTimeout(timer);
    store.setState({ login, status, connecting: false });
    if (login) schedule(login);
  }

  function schedule(login: ActiveLogin, proposedSeconds = 0): void {
    // The longest wait wins and is at least one second: an interval of 5 and a proposal of 30 give
    // 30. Missing or unreadable numbers become 0. The proposal holds for this one wait, since the
    // login keeps its own interval.
    const seconds = Math.max(1, Number(login.pollIntervalSeconds) || 0, Number(proposedSeconds) || 0);
    // The wait is cut at the expiry. With 3 seconds left and an interval of 5, the timer fires
    // after 3, and poll then ends the login instead of asking again.
    timer = setTimeout(() => poll(login), Math.min(seconds * 1000, Math.max(0, login.expiry - Date.now())));
  }

  function end(login: ActiveLogin, status: string): void {
    show(null, status);
    abandon(login);
  }

  async function poll(login: ActiveLogin): Promise<void> {
    if (Date.now() >= login.expiry) return end(login, 'Your sign-in code expired. Sign in again to get a new code.');
    const thisRun = run;
    try {
      const { status, pollIntervalSeconds } = await codexDeviceSignInRequest('poll', login.loginId);
      if (thisRun !== run) return;
      if (status === 'pending') return schedule(login, pollIntervalSeconds);
      if (status !== 'completed') return end(login, 'ChatGPT sign-in ended. Sign in again to get a new code.');
      // Comes before the callback, so run has moved on and an exception from onConnected is not
      // taken for a failed poll below.
      show(null, 'ChatGPT connected.');
      onConnected();
    } catch (error) {
      if (thisRun !== run) return;
      if (!isTransient(error)) return end(login, errorText(error, FAILED));
      // Changes the text alone. The login and the run stay, so the code remains visible and
      // polling continues.
      store.setState({ status: 'Could not check sign-in yet. Retrying automatically while your code is valid.' });
      schedule(login);
    }
  }

  return {
    store,

    async start(): Promise<void> {
      const thisRun = run;
      store.setState({ connecting: true, status: null });
      try {
        const login = await codexDeviceSignInRequest('start');
        // The card was closed while the code was being made. Nobody will see it, so it is
        // cancelled at once.
        if (thisRun !== run) return abandon(login);
        const status = 'Enter this code on the verification page. This screen connects automatically after approval.';
        show({ ...login, expiry: Date.now() + LIFETIME_MS }, status);
      } catch (error) {
        show(null, errorText(error, FAILED));
      }
    },

    async cancel(): Promise<void> {
      const { login } = store.getState();
      if (!login) return;
      // Stops the polling before the request leaves. Since show also clears connecting, the flag
      // is set after it, and thisRun is read after the run was raised.
      show(null, 'Cancelling sign-in...');
      store.setState({ connecting: true });
      const thisRun = run;
      try {
        await codexDeviceSignInRequest('cancel', login.loginId);
        show(null, 'Sign-in cancelled. You can sign in again when ready.');
      } catch (error) {
        // A 409 means that it was too late to cancel, so an approval may be waiting and polling
        // resumes. It also resumes after a passing failure, but never past the expiry or when
        // another run has begun.
        const resumes = thisRun === run && (isTransient(error) || statusOf(error) === 409) && login.expiry > Date.now();
        const unconfirmed = 'Cancellation could not be confirmed. Checking sign-in again; you can retry cancelling.';
        show(resumes ? login : null, isTransient(error) ? unconfirmed : errorText(error, FAILED));
      }
    },

    /** For when the card leaves the screen. */
    close(): void {
      // Read first, because show clears the login that still has to be cancelled.
      const { login } = store.getState();
      show(null, null);
      if (login) abandon(login);
    },
  };
}
