/*
 * Somebody who asks for a new page types on at once, while the page is still on its way. An unseen field takes that text
 * until the page asks for it. It also keeps a phone's keyboard open, which only a press can open.
 */

const LONGEST_WAIT_MS = 15_000;

let field: HTMLTextAreaElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Call it from the press that asks for the page. */
export function catchTyping(): void {
  takeTypedAhead();
  field = document.createElement('textarea');
  field.setAttribute('aria-label', 'Title of the new page');
  field.style.cssText = 'position: fixed; top: 0; left: 0; width: 1px; height: 1px; opacity: 0; font-size: 16px';
  document.body.append(field);
  field.focus({ preventScroll: true });
  timer = setTimeout(takeTypedAhead, LONGEST_WAIT_MS);
}

/** What was typed since. Take it when its place can have the focus, or when there will be none. */
export function takeTypedAhead(): string {
  clearTimeout(timer);
  const text = field?.value ?? '';
  field?.remove();
  field = null;
  return text;
}
