import { TEXT_FIELD } from './keyOwner';

const CONTROL = 'button, a[href], summary, label, [role="option"], [tabindex]';
/** On what adds, removes or opens something and stays in its place: a double click does it once. */
const ONCE = '[data-once]';

/** How long what a press has opened, uncovered or moved is safe from a second one at the same place. */
const DOUBLE_MS = 500;
/** Nobody presses that quickly on purpose. */
const QUICK_MS = 250;
const DOUBLE_PIXELS = 8;

let isIgnored = false;
let hasClosed = false;

/** For a press that has done its work, such as dropping a card: nothing under it is clicked as well. */
export function endPress(): void {
  isIgnored = true;
}

/** For a press that has closed what was open beside it. A finger's does nothing else; a mouse goes on to what it hits. */
export function endClosingPress(event: PointerEvent): void {
  hasClosed = true;
  if (event.pointerType !== 'touch') return;
  endPress();
  event.stopPropagation();
}

/** Whether the present press has closed something. Then it begins nothing on free room. */
export const hasPressClosed = (): boolean => hasClosed;

/** A link to a place in the same page opens nothing. */
const shownAddress = () => window.location.pathname + window.location.search;

/** Whether something that has gone was of the same kind: the cross of a tag, and that of the next one. */
const isLike = (gone: Element, other: Element | null): boolean =>
  gone.localName === other?.localName && (!gone.parentElement || isLike(gone.parentElement, other.parentElement));

/**
 * For the whole window: the second press of a double click is meant for the control that got the first. Steady presses all
 * count, also where the next of its kind has taken the place of one that has gone. In a text that has taken its place, the
 * second press selects a word. The press after one that was ignored begins anew.
 */
export function ignoreStraySecondPresses(): () => void {
  let last: PointerEvent | null = null;
  let shownAt = 0;
  let control: Element | null = null;
  let address = '';

  const isMeantFor = (target: Element, isQuick: boolean) => {
    if (address !== shownAddress()) return false;
    if (!control) return true;
    if (control.contains(target)) return !isQuick || !control.matches(ONCE);
    if (target.closest(TEXT_FIELD)?.contains(document.activeElement)) return true;
    const next = target.closest(CONTROL);
    return !isQuick && !control.isConnected && control.className === next?.className && isLike(control, next);
  };
  const isNearLast = ({ clientX, clientY }: PointerEvent) =>
    last !== null && Math.hypot(clientX - last.clientX, clientY - last.clientY) < DOUBLE_PIXELS;
  const onPointerDown = (event: PointerEvent) => {
    const target = event.target instanceof Element ? event.target : document.body;
    const isQuick = event.timeStamp - (last?.timeStamp ?? 0) < QUICK_MS;
    hasClosed = false;
    isIgnored = isNearLast(event) && event.timeStamp - shownAt < DOUBLE_MS && !isMeantFor(target, isQuick);
    if (isIgnored) {
      event.stopPropagation();
      return;
    }
    last = event;
    shownAt = event.timeStamp;
    control = target.closest(CONTROL);
    address = shownAddress();
  };
  const onPointerUp = (event: PointerEvent) => {
    // Whoever has dragged something begins anew.
    if (!isNearLast(event)) last = null;
    // A large page can take a while to draw, and nobody meant what was not there yet.
    else requestAnimationFrame((time) => (shownAt = time));
  };
  const endClosingTap = (event: PointerEvent) => {
    if (hasClosed && event.pointerType === 'touch') event.stopPropagation();
  };
  const ignore = (event: MouseEvent) => {
    // A key also clicks.
    if (!isIgnored || event.detail === 0) return;
    event.preventDefault();
    event.stopPropagation();
  };

  const ended = new AbortController();
  const options = { capture: true, signal: ended.signal };
  window.addEventListener('pointerdown', onPointerDown, options);
  window.addEventListener('pointerup', onPointerUp, options);
  window.addEventListener('mousedown', ignore, options);
  // Whoever only waits for the end of a press still hears of it.
  for (const type of ['mouseup', 'click', 'dblclick'] as const) document.addEventListener(type, ignore, options);
  document.addEventListener('pointerup', endClosingTap, options);
  // So does whoever has typed in between.
  window.addEventListener('keydown', () => (last = null), options);
  return () => ended.abort();
}
