import { writerHere } from '../../core/accountCaches';
import { hasSavesUnderWay, registerUnsaved, saveAs, trackAccountSave } from '../../core/accountSaves';
import { handOverTyping, holdsTypedAhead } from '../../kit/hand/typedAhead';

/** Who holds something unsaved, and what hands over the draft of a field that is still open. */
const reasons = new Map<unknown, (() => void) | undefined>();
const senders = new Set<() => void>();

function leave(event: Event): void {
  if (event.type === 'visibilitychange' && document.visibilityState === 'visible') return;
  for (const save of reasons.values()) save?.();
  for (const send of senders) send();
}

function askBeforeUnload(event: BeforeUnloadEvent): void {
  if (reasons.size > 0 || hasSavesUnderWay() || holdsTypedAhead()) {
    event.preventDefault();
    event.returnValue = '';
  }
  // The event is also sent to find out whether anything is unsaved.
  if (event.isTrusted) leave(event);
}

if (typeof window !== 'undefined') {
  window.addEventListener('beforeunload', askBeforeUnload);
  window.addEventListener('pagehide', leave);
  window.addEventListener('visibilitychange', leave);
}

/**
 * The browser asks before the window closes for as long as any owner has something unsaved. `save` is called then, and
 * when the window closes or is hidden. The person may stay and go on typing.
 */
export function setLeaveGuard(owner: unknown, hasUnsaved: boolean, save?: () => void): void {
  if (hasUnsaved) reasons.set(owner, save);
  else reasons.delete(owner);
}

registerUnsaved({ flush: async () => handOverTyping(), list: () => [] });

/** While something is being saved, the browser asks before it closes the window, and who logs out waits for it. */
export function withUnloadGuard<Result>(work: () => Promise<Result>): Promise<Result> {
  return trackAccountSave(work());
}

/** The same for what no screen keeps: if the session ends first, it waits in this window for whoever made it. */
export function saveAsWriter<Result>(save: () => Promise<Result>): Promise<Result> {
  const writer = writerHere();
  return withUnloadGuard(() => saveAs(writer, save));
}

/**
 * Calls `send` whenever the window may close, after all open fields have handed over their drafts: it sends what is
 * unsaved, in requests that outlive the window. A window that closes calls it more than once, and one that was only hidden
 * goes on. The result ends this.
 */
export function onLeave(send: () => void): () => void {
  senders.add(send);
  return () => senders.delete(send);
}
