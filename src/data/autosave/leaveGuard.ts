const reasons = new Set<unknown>();

function askBeforeUnload(event: BeforeUnloadEvent): void {
  event.preventDefault();
  event.returnValue = '';
}

/** The browser asks before the window closes for as long as any owner has something unsaved. */
export function setLeaveGuard(owner: unknown, hasUnsaved: boolean): void {
  if (hasUnsaved) reasons.add(owner);
  else reasons.delete(owner);
  if (typeof window === 'undefined') return;
  if (reasons.size > 0) window.addEventListener('beforeunload', askBeforeUnload);
  else window.removeEventListener('beforeunload', askBeforeUnload);
}
