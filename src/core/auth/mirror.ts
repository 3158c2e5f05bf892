/*
 * Copies sign-in data between local storage and the store of the desktop or mobile shell.
 * Bootstrap reconciles the two sides; later changes through the storage object reach local storage
 * at once and the shell in the background. The desktop shell is given account ids alone, the
 * mobile shell the values of the mirrored keys. Background writes share one set of pending
 * promises, which bootstrap and sign-out wait for, and snapshots of local storage reveal what
 * changed during an await. A sign-out must have removed the session from local storage before it
 * calls the shell's part.
 */
import { desktopShell } from '../../platform/desktop';
import { type MobileShell, mobileShell } from '../../platform/mobile';
import { isDesktopShell, isInShell, isMobileNativeShell } from '../../platform/shells';
import { errorText } from '../../shared/errorText';
import { runSerially } from '../../shared/runSerially';
import { singleFlight } from '../../shared/singleFlight';
import { TimeoutError, withTimeout } from '../../shared/withTimeout';
import { config } from '../config';
import { localStore } from '../safeStorage';
import { authTrace } from './authTrace';
import { AUTH_TOKEN_KEY, AUTH_USER_KEY, CODE_VERIFIER_KEY, REMEMBERED_ACCOUNTS_KEY } from './keys';
import {
  accountIdsOf,
  isAccountMembership,
  keepMembers,
  mergeAccounts,
  mergeNativeSessionAndUser,
  sessionUserId,
} from './mirrorRules';
import { hasSessionTokens } from './sessionRules';

/**
 * The mobile bootstrap takes its four results apart by position, so a change of this order must be
 * made there as well.
 */
const MIRRORED_AUTH_KEYS = [AUTH_TOKEN_KEY, CODE_VERIFIER_KEY, AUTH_USER_KEY, REMEMBERED_ACCOUNTS_KEY];

/** Reading the desktop's account list and finishing a sign-out may take this many times the limit of one write. */
const LONG_STEPS = 5;
/**
 * Needed besides the limit of a single write, because a write that has timed out still counts as
 * pending.
 */
const PENDING_WRITES_LIMIT_MS = 10_000;

/**
 * Missing and malformed text both become null, so a damaged native record is treated as absent and
 * does not stop the bootstrap.
 */
const parse = (text: string | null): unknown => {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
};

/** Keeps the shells' own records of who is signed in the same as local storage. In a browser it does nothing. */
export function createAuthMirror(timeoutMs = config.authMirrorTimeoutMs) {
  // Holds the work itself and not the limited wait for it: a write leaves this set when it
  // settles, even if its caller stopped waiting long before.
  const writes = new Set<Promise<unknown>>();

  const snapshot = () => MIRRORED_AUTH_KEYS.map((key) => localStore.getText(key)).join('\n');

  /** Waits for pending writes, with a timeout: one that hangs in the shell must not block every session call. */
  const writesSettled = async () => {
    const landed = (async () => {
      // Loops because further writes can be added during the wait; allSettled lets failed ones
      // count as finished.
      while (writes.size > 0) await Promise.allSettled(writes);
    })();
    await withTimeout(landed, PENDING_WRITES_LIMIT_MS, 'Stored sign-in data is still being written.').catch(() => {
      authTrace('Native auth storage writes still pending', { count: writes.size });
    });
  };

  // Runs one write to the shell and waits for it up to the limit. Failures and timeouts end in the
  // trace, so callers can drop the promise; whoever must know the outcome has to call the shell
  // directly.
  async function mirrorAuthStorageWrite(
    operation: 'write' | 'remove',
    key: string,
    start: () => Promise<unknown>,
  ): Promise<void> {
    authTrace('Native auth storage mirror started', { operation, key, timeoutMs });
    const startedAt = Date.now();
    // The callback can name work because it runs after the assignment.
    const work = start().finally(() => writes.delete(work));
    writes.add(work);
    try {
      await withTimeout(work, timeoutMs, 'timed out');
      authTrace('Native auth storage mirror finished', { operation, key, elapsedMs: Date.now() - startedAt });
    } catch (error) {
      const elapsedMs = Date.now() - startedAt;
      if (error instanceof TimeoutError) {
        authTrace('Native auth storage mirror timed out', { operation, key, timeoutMs, elapsedMs });
      } else {
        const message = errorText(error, 'unknown error');
        authTrace('Native auth storage mirror failed', { operation, key, message, elapsedMs });
      }
    }
  }

  const readDesktopAccountMembership = async () =>
    withTimeout(
      (await desktopShell()).readAccountMembership(),
      LONG_STEPS * timeoutMs,
      'Desktop account storage timed out. Restart the app and try again.',
    );

  /** Membership writes land strictly one after the other. */
  async function writeDesktopAccountMembership(accounts: unknown): Promise<void> {
    if (!Array.isArray(accounts)) throw new Error('Desktop account membership must be an array.');
    // The ids are taken before the write waits its turn, so each queued write carries the list it
    // was called with.
    const accountIds = accountIdsOf(accounts);
    await runSerially('account membership', async () => (await desktopShell()).writeAccountMembership(accountIds));
  }

  async function mirrorAuthItemSet(key: string, value: unknown): Promise<void> {
    if (isDesktopShell() && key === REMEMBERED_ACCOUNTS_KEY) {
      // Parsing happens inside the callback, so malformed text becomes a traced failure and not an
      // unhandled rejection in setItem.
      await mirrorAuthStorageWrite('write', key, async () =>
        writeDesktopAccountMembership(typeof value === 'string' ? JSON.parse(value) : value),
      );
    } else if (isMobileNativeShell() && MIRRORED_AUTH_KEYS.includes(key)) {
      const text = typeof value === 'string' ? value : JSON.stringify(value);
      await mirrorAuthStorageWrite('write', key, async () => (await mobileShell()).setPreference(key, text));
    }
  }

  async function mirrorAuthItemRemove(key: string): Promise<void> {
    if (isDesktopShell() && key === REMEMBERED_ACCOUNTS_KEY) {
      // Writes an empty list, because bootstrap reads null as "nothing stored yet" and would then
      // leave the local accounts alone.
      await mirrorAuthStorageWrite('remove', key, () => writeDesktopAccountMembership([]));
    } else if (isMobileNativeShell() && MIRRORED_AUTH_KEYS.includes(key)) {
      await mirrorAuthStorageWrite('remove', key, async () => (await mobileShell()).removePreference(key));
    }
  }

  async function bootstrapDesktopAuthStorage(): Promise<void> {
    // A change of local storage during the read makes the answer stale, so it is read a second
    // time; after another change the bootstrap fails.
    for (let attempt = 0; attempt < 2; attempt += 1) {
      await writesSettled();
      const before = snapshot();
      const members = await readDesktopAccountMembership();
      if (members !== null && !isAccountMembership(members)) {
        throw new Error('Desktop account membership could not be read.');
      }
      if (snapshot() !== before) continue;
      if (members === null) return;

      // From the snapshot check to here nothing is awaited, so no other code can change the
      // records in between. Going to localStore directly also avoids sending the list back to the
      // shell.
      localStore.setJson(REMEMBERED_ACCOUNTS_KEY, keepMembers(localStore.getJson(REMEMBERED_ACCOUNTS_KEY), members));
      const session = localStore.getJson(AUTH_TOKEN_KEY);
      const userId = session && sessionUserId(session, localStore.getJson(AUTH_USER_KEY));
      // A session whose user cannot be determined has the id null, matches no member and is
      // removed like that of a forgotten account.
      if (session && !members.some((id) => id === userId)) {
        localStore.remove(AUTH_TOKEN_KEY);
        localStore.remove(AUTH_USER_KEY);
        if (typeof session === 'object' && hasSessionTokens(session)) localStore.remove(CODE_VERIFIER_KEY);
      }
      return;
    }
    throw new Error('Desktop auth storage changed during startup. Try again.');
  }

  async function readNativeAuthPreference(shell: MobileShell, key: string): Promise<unknown> {
    for (let attempt = 1; attempt <= 2; attempt += 1) {
      try {
        return parse(await withTimeout(shell.getPreference(key), timeoutMs, 'timed out'));
      } catch (error) {
        // Another try is for timeouts alone; other errors end the read at once. With a limit of 20
        // ms, it gives up after about 40 ms.
        if (!(error instanceof TimeoutError)) throw error;
        authTrace('Native auth storage read timed out', { key, attempt, timeoutMs });
      }
    }
    throw new Error(`Native auth storage read timed out after two ${timeoutMs} ms attempts`);
  }

  async function bootstrapMobileAuthStorage(): Promise<void> {
    const shell = await mobileShell();
    await writesSettled();
    const before = snapshot();
    const [nativeSession, nativeVerifier, nativeUser, nativeAccounts] = await Promise.all(
      MIRRORED_AUTH_KEYS.map((key) => readNativeAuthPreference(shell, key)),
    );
    // Unlike on the desktop, there is no second attempt and no error: the newer local state stays,
    // and this bootstrap counts as done.
    if (snapshot() !== before) {
      authTrace('Native auth bootstrap discarded after local auth storage changed');
      return;
    }
    const { session, user } = mergeNativeSessionAndUser(
      { session: localStore.getJson(AUTH_TOKEN_KEY), user: localStore.getJson(AUTH_USER_KEY) },
      { session: nativeSession, user: nativeUser },
    );
    const merged: [string, unknown][] = [
      [AUTH_TOKEN_KEY, session],
      [AUTH_USER_KEY, user],
      [CODE_VERIFIER_KEY, localStore.getJson(CODE_VERIFIER_KEY) ?? nativeVerifier],
      [REMEMBERED_ACCOUNTS_KEY, mergeAccounts(localStore.getJson(REMEMBERED_ACCOUNTS_KEY), nativeAccounts)],
    ];
    // What neither side has is skipped, but an empty account list passes and so clears the
    // accounts on both sides.
    const kept = merged.filter(([, value]) => value !== null && value !== undefined);
    for (const [key, value] of kept) localStore.setJson(key, value);
    // Turned into text here because a string is passed on as it is: a bare verifier would lack its
    // quotes, and parse would later read it as null.
    await Promise.all(kept.map(([key, value]) => mirrorAuthItemSet(key, JSON.stringify(value))));
  }

  let done: Promise<void> | null = null;
  const reconcile = singleFlight(async () => {
    if (isDesktopShell()) await bootstrapDesktopAuthStorage();
    else if (isMobileNativeShell()) await bootstrapMobileAuthStorage();
  });

  /** Brings local storage and the shell's record together; once per page unless forced. */
  function bootstrap({ force = false } = {}): Promise<void> {
    if (done && !force) return done;
    // A forced call waits for reconcile to settle and then starts its own run, so that it does not
    // rely on values read before the call.
    const attempt = (force ? reconcile.settled().then(() => reconcile()) : reconcile()).catch((error: unknown) => {
      // Forgets a failed attempt so that the next call tries again, unless a forced call has put a
      // newer one in its place.
      if (done === attempt) done = null;
      throw error;
    });
    done = attempt;
    return attempt;
  }

  /** The shell's part of a sign-out: only the remaining accounts stay. */
  async function finishNativeSignOutStorage(remaining: unknown): Promise<void> {
    if (!Array.isArray(remaining)) throw new Error('Remaining account state is required for sign-out.');
    // A session found here belongs to a newer sign-in, and the steps below would delete its native
    // copy.
    if (localStore.getText(AUTH_TOKEN_KEY)) {
      throw new Error(
        'Could not finish signing out because another sign-in completed. Check the active account before trying again.',
      );
    }
    if (!isInShell()) return;

    const before = snapshot();
    // The time limit ends the waiting but not the steps. This flag stops them at their next check,
    // so they do not go on deleting after the failure was reported.
    let expired = false;
    const assertUnchanged = () => {
      if (expired || snapshot() !== before) throw new Error('Auth state changed during sign-out.');
    };
    const steps = async () => {
      // A write still on its way could bring back a key that is removed below. The limit around
      // all steps covers this wait.
      while (writes.size > 0) await Promise.allSettled(writes);
      assertUnchanged();
      if (isDesktopShell()) {
        await writeDesktopAccountMembership(remaining);
        assertUnchanged();
        return;
      }
      const shell = await mobileShell();
      assertUnchanged();
      // Calls the shell directly, since mirrorAuthItemSet would hide a failure that the sign-out
      // has to report.
      await shell.setPreference(REMEMBERED_ACCOUNTS_KEY, JSON.stringify(remaining));
      assertUnchanged();
      const others = MIRRORED_AUTH_KEYS.filter((key) => key !== REMEMBERED_ACCOUNTS_KEY);
      await Promise.all(others.map((key) => shell.removePreference(key)));
    };
    try {
      await withTimeout(steps(), LONG_STEPS * timeoutMs, 'Native sign-out storage timed out.');
    } catch (error) {
      expired = true;
      authTrace('Native sign-out storage failed', { message: errorText(error, 'unknown error') });
      throw new Error('Could not finish signing out on this device. Try signing out again before closing the app.');
    }
  }

  /** Where the backend client keeps the session. */
  const createMirroredAuthStorage = () => ({
    async getItem(key: string): Promise<string | null> {
      // On the desktop the client must not receive the session of an account that the shell has
      // dropped, so reading waits for bootstrap and fails with it. In the mobile shell local
      // storage is read at once.
      if (isDesktopShell() && MIRRORED_AUTH_KEYS.includes(key)) await bootstrap();
      return localStore.getText(key);
    },
    setItem(key: string, value: string): void {
      // Local storage comes first, so a bootstrap that is under way notices the change in its
      // snapshot.
      localStore.setText(key, value);
      void mirrorAuthItemSet(key, value);
    },
    removeItem(key: string): void {
      localStore.remove(key);
      void mirrorAuthItemRemove(key);
    },
  });

  return {
    storage: createMirroredAuthStorage(),
    bootstrap,
    writesSettled,
    finishNativeSignOutStorage,
    mirrorAuthItemSet,
    mirrorAuthItemRemove,
  };
}

export type AuthMirror = ReturnType<typeof createAuthMirror>;
