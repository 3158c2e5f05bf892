import { TEXT_FIELD } from './keyOwner';

const CONTROL = 'button, a[href], summary, label, [role="button"], [role="option"], [role="tab"], [role^="menuitem"]';
/** On what adds or removes something and stays in its place: a double click does it once. */
const ONCE = '[data-once]';

/** Browsers tell of a double click too late for whoever listens to the pointer, not for every finger, and of steady presses, too. */
const DOUBLE_MS = 250;
const DOUBLE_PIXELS = 8;

/**
 * For the whole window: the second press of a double click is meant for the control that got the first. What has moved under
 * the pointer meanwhile, as the next tag does when one is removed, does not notice it. In a text that has taken the control's
 * place, it selects a word. The press after one that was ignored begins anew.
 */
export function ignoreStraySecondPresses(): () => void {
  let last: PointerEvent | null = null;
  let control: Element | null = null;
  let isStray = false;

  const isMeantFor = (target: EventTarget | null) =>
    !control ||
    !(target instanceof Element) ||
    (control.contains(target) ? !control.matches(ONCE) : !!target.closest(TEXT_FIELD));
  const isNearLast = ({ clientX, clientY }: PointerEvent) =>
    last !== null && Math.hypot(clientX - last.clientX, clientY - last.clientY) < DOUBLE_PIXELS;
  const onPointerDown = (event: PointerEvent) => {
    const { target, timeStamp } = event;
    const isSecond = last !== null && timeStamp - last.timeStamp < DOUBLE_MS && isNearLast(event);
    isStray = isSecond && !isMeantFor(target);
    if (isStray) {
      event.stopPropagation();
      return;
    }
    last = event;
    control = target instanceof Element ? target.closest(CONTROL) : null;
  };
  const onPointerUp = (event: PointerEvent) => {
    // Whoever has dragged something begins anew.
    if (!isNearLast(event)) last = null;
  };
  const ignore = (event: MouseEvent) => {
    // A key also clicks.
    if (!isStray || event.detail === 0) return;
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
  // So does whoever has typed in between.
  window.addEventListener('keydown', () => (last = null), options);
  return () => ended.abort();
}
