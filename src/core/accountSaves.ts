import { createStore } from 'zustand/vanilla';
import { withTimeout } from '../shared/withTimeout';
import { isSignedIn, onSignedInChange, signedInUser, untilSignedIn, writerHere } from './accountCaches';

/*
 * What somebody has written belongs to their account. It is stored before they leave it, or else kept in this window and
 * stored once they are back.
 */

/** The saves that need the session, and whose changes they store. */
const underWay = new Map<Promise<unknown>, string | undefined>();
const savesOf = (userId = signedInUser()) => [...underWay].flatMap(([save, writer]) => (writer === userId ? save : []));

/** Whose changes wait until their account is signed in again. */
export const waitingWriters = createStore<readonly string[]>(() => []);
function findWaiting(): void {
  const writers = new Set([...underWay.values()].flatMap((writer) => (writer && !isSignedIn(writer) ? writer : [])));
  if (String([...writers]) !== String(waitingWriters.getState())) waitingWriters.setState([...writers], true);
}

/** How many changes wait for the server to be reached again. */
export const waitingChanges = createStore<number>(() => 0);

/** Counts one of them until the returned function is called. */
export function noteWait(): () => void {
  const add = (count: number) => waitingChanges.setState(waitingChanges.getState() + count, true);
  add(1);
  return () => add(-1);
}

let visit = 0;
onSignedInChange(() => {
  visit += 1;
  findWaiting();
});

export const hasSavesUnderWay = (): boolean => underWay.size > 0;

/** Names a save that needs the session until it is done. The browser asks before the window closes meanwhile. */
export function trackAccountSave<Result>(save: Promise<Result>, writer = writerHere()): Promise<Result> {
  const tracked = save.finally(() => {
    underWay.delete(tracked);
    findWaiting();
  });
  underWay.set(tracked, writer);
  findWaiting();
  return tracked;
}

/**
 * Runs a save as the account that it belongs to. While another one is signed in, or nobody, it waits; so does one whose
 * session has ended on the way.
 */
export function saveAs<Result>(userId: string | null | undefined, save: () => Promise<Result>): Promise<Result> {
  const run = async (): Promise<Result> => {
    if (userId && !isSignedIn(userId)) await untilSignedIn(userId);
    const begun = visit;
    try {
      return await save();
    } catch (error) {
      if (!userId || begun === visit) throw error;
      return run();
    }
  };
  return trackAccountSave(run(), userId ?? undefined);
}

/** What holds edits of the signed-in user. */
interface UnsavedSource {
  /** Stores the newest ones. */
  flush?: () => Promise<unknown>;
  /** Names those that the server does not have yet, for whoever is about to leave them. */
  list: () => string[];
}

const sources = new Set<UnsavedSource>();

export function registerUnsaved(source: UnsavedSource): void {
  sources.add(source);
}

/** A save that the server refuses is tried again for much longer than somebody who signs out would wait. */
const PATIENCE_MS = 3000;

/** What is stored may lead to more, as the name that was typed for a page follows when there is one. */
async function finishSaves(): Promise<void> {
  const flushed = [...sources].map(({ flush }) => flush?.());
  await Promise.allSettled([...savesOf(), ...flushed]);
  while (savesOf().length > 0) await Promise.allSettled(savesOf());
}

/** Gives the names of what could not be stored. */
async function finishOwnSaves(): Promise<string[]> {
  await withTimeout(finishSaves(), PATIENCE_MS, 'Some edits are not saved yet.').catch(() => {});
  const unsaved = [...sources].flatMap(({ list }) => list());
  return unsaved.length === 0 && savesOf().length > 0 ? ['your last change'] : unsaved;
}

const CHANNEL = 'talvomindra.account-saves';
/** By then, each other window has said that it is there. */
const ANSWER_MS = 150;
/** A cell that loses the focus begins to store what was typed in it. */
const BLUR_MS = 50;

/** All windows of a browser change the account together: asks the others to store what was typed in them. */
function finishOtherWindows(): Promise<string[]> {
  if (typeof BroadcastChannel === 'undefined') return Promise.resolve([]);
  const channel = new BroadcastChannel(CHANNEL);
  const unsaved: string[] = [];
  return new Promise<string[]>((resolve) => {
    let saving = 0;
    let haveAnswered = false;
    const endWhenDone = () => haveAnswered && saving === 0 && resolve(unsaved);
    channel.onmessage = ({ data }) => {
      if (data === 'saving') saving += 1;
      if (Array.isArray(data)) {
        saving -= 1;
        unsaved.push(...data);
      }
      endWhenDone();
    };
    channel.postMessage('finish');
    setTimeout(() => {
      haveAnswered = true;
      endWhenDone();
    }, ANSWER_MS);
    setTimeout(() => resolve(unsaved), PATIENCE_MS + ANSWER_MS);
  }).finally(() => channel.close());
}

/** Does that for another window until the returned function is called. */
export function answerOtherWindows(): () => void {
  if (typeof BroadcastChannel === 'undefined') return () => {};
  const channel = new BroadcastChannel(CHANNEL);
  channel.onmessage = async ({ data }) => {
    if (data !== 'finish') return;
    channel.postMessage('saving');
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    await new Promise((resolve) => setTimeout(resolve, BLUR_MS));
    channel.postMessage(await finishOwnSaves());
  };
  return () => channel.close();
}

/** Run before an account is left. Gives the names of what is not stored by then, and waits here until it is back. */
export async function finishAccountSaves(): Promise<string[]> {
  const unsaved = await Promise.all([finishOwnSaves(), finishOtherWindows()]);
  // This window answers its own question as well.
  return [...new Set(unsaved.flat())];
}
