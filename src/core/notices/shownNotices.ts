import { rememberFocus } from '../../kit/hand/focusHandover';
import { endEvent, holdEntry, TEXT_FIELD } from '../../kit/hand/keyOwner';
import { tabStopsOf } from '../../kit/hand/keys';
import { visiblePart } from '../../kit/viewport';

/** The notices on the screen, the latest last. They stand together, at the bottom of what can be seen or at its top. */
const shown = new Set<HTMLElement>();

/** The line that is written, in its whole width, with the lines beside it: that is where the next words go. */
function lineOfCaret(): DOMRect | null {
  const { activeElement: field } = document;
  if (!field?.matches(TEXT_FIELD)) return null;
  const box = field.getBoundingClientRect();
  const selection = document.getSelection();
  const isIn = selection?.rangeCount && field.contains(selection.focusNode);
  // An empty text has no box for its caret, and a field does not tell it.
  const caret = isIn ? selection.getRangeAt(0).getClientRects()[0] : undefined;
  return caret ? new DOMRect(box.left, caret.top - caret.height, box.width, 3 * caret.height) : box;
}

const isCovered = (line: DOMRect, { left, right, top, bottom }: DOMRect) =>
  line.left < right && line.right > left && line.top < bottom && line.bottom > top;

function place(): void {
  const { style, dataset } = document.documentElement;
  const { top, height } = visiblePart();
  style.setProperty('--room-above', `${top}px`);
  style.setProperty('--room-below', `${Math.max(0, window.innerHeight - top - height)}px`);
  const line = lineOfCaret();
  // Nothing moves while nobody writes: somebody may be about to press it.
  if (!line) return;
  if (line.top + line.bottom < 2 * top + height) delete dataset.notices;
  else if ([...shown].some((notice) => isCovered(line, notice.getBoundingClientRect()))) dataset.notices = 'top';
}

let frame = 0;
function placeSoon(): void {
  cancelAnimationFrame(frame);
  frame = requestAnimationFrame(place);
}

const hasFocus = (notice: HTMLElement) => notice.contains(document.activeElement);
let goBack = () => {};

function goOnAtEnd(): void {
  const { activeElement: field } = document;
  // The field for an email address takes no place for the caret.
  if (!(field instanceof HTMLInputElement) || field.type === 'email')
    document.getSelection()?.modify('move', 'forward', 'documentboundary');
  else field.setSelectionRange(field.value.length, field.value.length);
}

/** What is written in a value may be saved when it is left, and its field closes: it opens again on the way back. */
function rememberPlace(): () => void {
  const { pathname } = window.location;
  const around: Element[] = [];
  for (let part = document.activeElement; part && part !== document.body; part = part.parentElement) around.push(part);
  const giveFocusBack = rememberFocus();
  return () => {
    if (giveFocusBack() || pathname !== window.location.pathname) return;
    const place = around.find(({ isConnected }) => isConnected);
    const [value, ...others] = place?.querySelectorAll<HTMLElement>('[data-opens-value]') ?? [];
    const [rest] = place ? tabStopsOf(place) : [];
    // No key may replace what was written just now.
    if (value && others.length === 0) {
      value.click();
      queueMicrotask(goOnAtEnd);
    } else if (rest) holdEntry(rest).focus({ preventScroll: true });
    else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  };
}

/** F8 leads to the latest notice, and Escape back to where one was. Tab may lead there, too. */
function onKeyDown(event: KeyboardEvent): void {
  const { key, isComposing } = event;
  const isThere = [...shown].some(hasFocus);
  if (isThere && key === 'Escape') {
    endEvent(event);
    goBack();
  }
  if (isThere || isComposing || !['F8', 'Tab'].includes(key)) return;
  const stop = [...shown].reverse().flatMap(tabStopsOf)[0];
  goBack = rememberPlace();
  if (key === 'Tab' || !stop) return;
  endEvent(event);
  stop.focus();
}

let following: AbortController | undefined;
function follow(): void {
  following = new AbortController();
  const options = { capture: true, signal: following.signal };
  for (const type of ['selectionchange', 'input', 'focusin', 'scroll']) {
    document.addEventListener(type, placeSoon, options);
  }
  for (const type of ['resize', 'scroll']) window.visualViewport?.addEventListener(type, placeSoon, options);
  window.addEventListener('keydown', onKeyDown, options);
}

/**
 * A ref for a notice. It stands in what can be seen, away from the line that is written, and keys lead to it. When it goes
 * while it has the focus, that is again where it was before.
 */
export function standAsNotice(notice: HTMLElement | null): (() => void) | undefined {
  if (!notice) return;
  if (shown.size === 0) follow();
  shown.add(notice);
  place();
  return () => {
    shown.delete(notice);
    if (hasFocus(notice)) goBack();
    if (shown.size > 0) return;
    following?.abort();
    cancelAnimationFrame(frame);
    const { style, dataset } = document.documentElement;
    for (const room of ['--room-above', '--room-below']) style.removeProperty(room);
    delete dataset.notices;
  };
}
