import { withTimeout } from '../shared/withTimeout';

/** A save that the server refuses is tried again for much longer than somebody who signs out would wait. */
const PATIENCE_MS = 3000;

const flushes = new Set<() => Promise<unknown>>();
const underWay = new Set<Promise<unknown>>();

/** Registers what stores the newest edits of the signed-in user. */
export function registerAccountFlush(flush: () => Promise<unknown>): void {
  flushes.add(flush);
}

/** Names a save that needs the session until it is done. */
export function trackAccountSave<Result>(save: Promise<Result>): Promise<Result> {
  const tracked = save.finally(() => underWay.delete(tracked));
  underWay.add(tracked);
  return tracked;
}

const finishOwnSaves = () => Promise.allSettled([...underWay, ...[...flushes].map((flush) => flush())]);

const CHANNEL = 'talvomindra.account-saves';
/** By then, each other window has said that it is there. */
const ANSWER_MS = 150;
/** A cell that loses the focus begins to store what was typed in it. */
const BLUR_MS = 50;

/** All windows of a browser change the account together: asks the others to store what was typed in them. */
function finishOtherWindows(): Promise<void> {
  if (typeof BroadcastChannel === 'undefined') return Promise.resolve();
  const channel = new BroadcastChannel(CHANNEL);
  return new Promise<void>((resolve) => {
    let saving = 0;
    let haveAnswered = false;
    const endWhenDone = () => haveAnswered && saving === 0 && resolve();
    channel.onmessage = ({ data }) => {
      if (data === 'saving') saving += 1;
      if (data === 'saved') saving -= 1;
      endWhenDone();
    };
    channel.postMessage('finish');
    setTimeout(() => {
      haveAnswered = true;
      endWhenDone();
    }, ANSWER_MS);
    setTimeout(resolve, PATIENCE_MS);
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
    await finishOwnSaves();
    channel.postMessage('saved');
  };
  return () => channel.close();
}

/** Run by the session layer before it leaves an account, whose edits could not be stored any more after that. */
export async function finishAccountSaves(): Promise<void> {
  const finished = Promise.all([finishOwnSaves(), finishOtherWindows()]);
  await withTimeout(finished, PATIENCE_MS, 'Some edits are not saved yet.').catch(() => {});
}
