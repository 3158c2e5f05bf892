import { createStore } from 'zustand/vanilla';
import { errorText } from '../../shared/errorText';
import type { WaysIn } from '../auth/hostedAuth';
import type { AuthSession, BackendAuth, ListedAccount, ReauthenticateOptions } from '../backend/types';
import { SECURE_SIGN_IN_FAILED_MESSAGE } from './signInMessages';
import { readSignInQuery } from './signInQuery';
import { initialState, type SignInState } from './signInState';
import { scheduleSignInFallback } from './signInWaits';

/** What the sign-in screen asks of the application around it. */
export interface SignInServices {
  auth: Pick<
    BackendAuth,
    | 'getSession'
    | 'exchangeCodeForSession'
    | 'signUp'
    | 'resetPasswordForEmail'
    | 'updatePassword'
    | 'signInWithOAuth'
    | 'getPendingReauthentication'
    | 'getPendingAddAccount'
    | 'getLastAccountAuthAttempt'
  >;
  /** These throw what goes wrong. */
  accounts: {
    signIn: (email: string, password: string) => Promise<unknown>;
    getRememberedAccounts: () => Promise<readonly ListedAccount[]>;
    switchToAccount: (accountId: string, expectedEmail?: string | null) => Promise<unknown>;
    reauthenticateAccount: (
      accountId: string,
      expectedEmail?: string | null,
      options?: ReauthenticateOptions,
    ) => Promise<unknown>;
    addAccount: () => Promise<unknown>;
  };
  /** Never rejects. */
  readWaysIn: () => Promise<WaysIn>;
  ensureMembershipForSession: () => Promise<void>;
  hasSessionTokens: (session: AuthSession | null) => boolean;
  /** Whether a password-reset link gave this user's session in this tab. */
  isRecoverySession: (userId: string) => boolean;
  wasResetLinkUsedHere: (code: string | null) => boolean;
  isLogoutInProgress: () => boolean;
  clearLogoutInProgress: () => void;
  isAuthBrowserOpen: () => boolean;
  wasAuthBrowserRecentlyFinished: () => boolean;
  isCodeExchangeInProgress: () => boolean;
  clearPendingAccountAuth: () => void;
  clearLastAccountAuthAttempt: () => void;
  consumeLastAuthBridgeError: () => string | null;
  fetchLaunchUrlOnce: () => Promise<unknown>;
  waitForNativeAuthCallback: () => Promise<unknown>;
  hasRecentNativeAuthCallback: () => boolean;
  stashPendingAndroidShare: () => void;
  /** The query of the current address. */
  search: () => string;
  /** Goes to a path in place of the current one. */
  navigate: (path: string) => void;
  /** Rewrites the address without telling the router, which would put another screen here. */
  rewriteAddress: (path: string) => void;
}

/** Thrown inside a run that a later one replaced. */
class Superseded extends Error {}

/** Awaits one step of a run; never returns once the run has been replaced. */
export type Step = <T>(work: Promise<T>) => Promise<T>;

export type SignInFlow = ReturnType<typeof createSignInFlow>;

/** State of one sign-in screen, with the moves that all its operations share. */
export function createSignInFlow(services: SignInServices) {
  const store = createStore<SignInState>(() =>
    initialState(readSignInQuery(services.search()), services.isLogoutInProgress()),
  );
  let watchdog: ReturnType<typeof setTimeout> | undefined;
  let newestRun = 0;

  const show = (change: Partial<SignInState>) => store.setState(change);

  /** Ends a hand-over: whatever comes next is up to the person or the workspace. */
  const settle = (change: Partial<SignInState>) => {
    clearTimeout(watchdog);
    show(change);
  };

  const fail = (error: unknown, fallback: string) => settle({ phase: 'form', error: errorText(error, fallback) });

  return {
    services,
    store,
    show,
    settle,
    fail,
    /** Set while this screen waits for a provider that it sent the person to. */
    oauthStarted: false,
    /** Set while what the screen says is about its own form, not about a provider. */
    isAboutForm: false,
    /** A code is good for one exchange. */
    lastExchangedCode: null as string | null,

    /** The page is about to leave, or waits for an answer; when neither happens the screen says so. */
    awaitRedirect(change: Partial<SignInState> = {}) {
      clearTimeout(watchdog);
      show({ phase: 'redirecting', ...change });
      watchdog = scheduleSignInFallback(() => show({ phase: 'stalled' }));
    },

    completeSignIn() {
      settle({ phase: 'signedIn', error: null });
    },

    /** Runs steps until they end or a later run starts; a replaced run changes nothing any more. */
    async run(steps: (step: Step) => Promise<void>) {
      newestRun += 1;
      const run = newestRun;
      clearTimeout(watchdog);
      const step: Step = async (work) => {
        const settled = await Promise.allSettled([work]);
        if (run !== newestRun) throw new Superseded();
        const [result] = settled;
        if (result.status === 'rejected') throw result.reason;
        return result.value;
      };
      try {
        await steps(step);
      } catch (error) {
        if (!(error instanceof Superseded)) fail(error, SECURE_SIGN_IN_FAILED_MESSAGE);
      }
    },

    /** Ends the current run, for good when the screen goes. */
    stop() {
      newestRun += 1;
      clearTimeout(watchdog);
    },
  };
}
