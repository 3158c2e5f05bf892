import { createStore } from 'zustand/vanilla';
import { activeSession } from './auth/activeSession';
import { isLogoutInProgress } from './auth/logoutFlag';

type AccountListener = (userId?: string, earlierId?: string) => void;

export const signedInUser = (): string | undefined => activeSession.getState()?.user.id;
export const isSignedIn = (userId: string): boolean => userId === signedInUser();

/** Calls back when a session has ended, and when somebody signs in, who may be the same person again. */
export function onSignedInChange(listener: AccountListener): () => void {
  return activeSession.subscribe((session, earlier) => {
    const [userId, earlierId] = [session?.user.id, earlier?.user.id];
    if (userId !== earlierId) listener(userId, earlierId);
  });
}

/** Whose things this window shows. They stay while a session that has ended by itself is renewed. */
const shownAccount = createStore<string | undefined>(signedInUser);
onSignedInChange((userId) => {
  if (userId || isLogoutInProgress()) shownAccount.setState(userId, true);
});

export const accountHere = (): string | undefined => shownAccount.getState();

/** For whoever shows that nobody is signed in any more. */
export const forgetAccount = (): void => shownAccount.setState(undefined, true);

/** Registers what must be forgotten when another account, or none, is shown. Returns its remover. */
export const registerAccountCache = (reset: AccountListener): (() => void) => shownAccount.subscribe(reset);

let changes = 0;
registerAccountCache(() => {
  changes += 1;
});

/** The result tells whether the account that is shown now has been left since, also when it is back. */
export function watchAccount(): () => boolean {
  const atStart = changes;
  return () => changes !== atStart;
}

/**
 * What somebody has asked for is theirs, and so is all that follows from it. If they have left their account meanwhile,
 * the answer waits here until they are back.
 */
export async function answerTo<Answer>(userId: string | undefined, answer: Promise<Answer>): Promise<Answer> {
  await Promise.allSettled([answer]);
  if (userId && !isSignedIn(userId)) await untilSignedIn(userId);
  return answer;
}

export function untilSignedIn(userId: string): Promise<void> {
  return new Promise((resolve) => {
    const stop = onSignedInChange((signedInId) => {
      if (signedInId !== userId) return;
      stop();
      resolve();
    });
  });
}

let lastUser: string | undefined;
const emails = new Map<string, string>();
activeSession.subscribe((session, earlier) => {
  const user = (session ?? earlier)?.user;
  lastUser = user?.id;
  if (user?.email) emails.set(user.id, user.email);
});

/** Whose it is what somebody writes in this window. When a session has ended, the rest is still of its account. */
export const writerHere = (): string | undefined => signedInUser() ?? lastUser;

/** The address of somebody who is, or was, signed in here. */
export const emailOf = (userId: string): string => emails.get(userId) ?? 'another account';
