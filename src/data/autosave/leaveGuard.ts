/** Who holds something unsaved, and what stores it while its field stays open. */
const reasons = new Map<unknown, ((isGone: boolean) => void) | undefined>();
let isClosing = false;

/** Whether the window may be gone before any answer comes. Then a change must be sent at once, and whole. */
export const mayBeClosing = () => isClosing;

export function noteClosing(): void {
  isClosing = true;
  setTimeout(() => {
    isClosing = false;
  });
}

/** Whether the window is gone for good. Some browsers keep one for "Back", and it then goes on. */
export const isLastEvent = (event: Event): boolean =>
  event.type === 'pagehide' && 'persisted' in event && !event.persisted;

function saveOpenFields(event: Event): void {
  if (event.type === 'visibilitychange' && document.visibilityState === 'visible') return;
  noteClosing();
  for (const save of reasons.values()) save?.(isLastEvent(event));
}

function askBeforeUnload(event: BeforeUnloadEvent): void {
  event.preventDefault();
  event.returnValue = '';
  // The event is also sent to find out whether anything is unsaved.
  if (event.isTrusted) saveOpenFields(event);
}

/**
 * The browser asks before the window closes for as long as any owner has something unsaved. `save` is called then, and
 * when the window closes or is hidden, as on a phone nothing else may come. The person may stay and go on typing, unless
 * the window `isGone`.
 */
export function setLeaveGuard(owner: unknown, hasUnsaved: boolean, save?: (isGone: boolean) => void): void {
  if (hasUnsaved) reasons.set(owner, save);
  else reasons.delete(owner);
  if (typeof window === 'undefined') return;
  const change = reasons.size > 0 ? 'addEventListener' : 'removeEventListener';
  // Before the save queues of pages, which send what they hold by then.
  window[change]('beforeunload', askBeforeUnload, true);
  window[change]('pagehide', saveOpenFields, true);
  window[change]('visibilitychange', saveOpenFields, true);
}
