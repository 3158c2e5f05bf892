import { TEXT_FIELD } from './keyOwner';
import { tabStopsOf } from './keys';

/** Screens and lists whose controls hand the focus over, each with a selector for those that do. */
const regions = new Map<HTMLElement, string>();

/**
 * A ref for a screen or a list. When a control in it removes itself after a key press, the nearest other control gets the
 * focus. `only` limits this to the controls that match a selector.
 */
export function handOverFocus(region: HTMLElement | null, only = '*'): (() => void) | undefined {
  if (!region) return;
  regions.set(region, only);
  return () => void regions.delete(region);
}

/** Where the keyboard was, recorded while the control is still in the document. */
interface Place {
  control: HTMLElement;
  region: HTMLElement;
  /** The document moves it along: it stays where the control was when that is gone, or what stood around it. */
  spot: Range;
  item: HTMLElement | null;
  /** The same control in the list's next item and in the one before. */
  counterparts: HTMLElement[];
}

function counterpartsOf(control: HTMLElement, item: HTMLElement): HTMLElement[] {
  const own = tabStopsOf(item);
  return [item.nextElementSibling, item.previousElementSibling].flatMap((other) => {
    const stops = other ? tabStopsOf(other) : [];
    return stops.length === own.length ? stops.filter((_, index) => own[index] === control) : [];
  });
}

function findPlace(control: HTMLElement): Place | null {
  const around = [...regions].flatMap(([region, only]) =>
    region.contains(control) && control.matches(only) ? region : [],
  );
  const region = around.find((outer) => around.every((other) => outer.contains(other)));
  if (!region) return null;
  const spot = document.createRange();
  spot.setStartBefore(control);
  const item = control.closest('li');
  return { control, region, spot, item, counterparts: item ? counterpartsOf(control, item) : [] };
}

/**
 * The controls nearest to a place, best first: those that follow it, then those before it. Where its whole item has left a
 * list, the same control of a neighboring item comes first.
 */
function neighborsOf({ region, spot, item, counterparts }: Place): HTMLElement[] {
  const nearest = item?.isConnected ? [] : [...counterparts];
  for (let around: Node | null = spot.startContainer; region.contains(around); around = around?.parentNode ?? null) {
    const stops = around instanceof Element ? tabStopsOf(around) : [];
    const earlier = stops.filter((stop) => spot.comparePoint(stop, 0) < 0);
    nearest.push(...stops.filter((stop) => !earlier.includes(stop)), ...earlier.reverse());
  }
  return nearest;
}

/** Lets an element that is no control hold the focus until it is left. It does nothing when Enter is pressed. */
export function makeFocusable(element: HTMLElement): HTMLElement {
  if (!element.hasAttribute('tabindex')) {
    element.tabIndex = -1;
    element.addEventListener('blur', () => element.removeAttribute('tabindex'), { once: true });
  }
  return element;
}

/** Whatever is hidden, disabled or gone refuses the focus. */
export function focusFirstOf(candidates: readonly HTMLElement[]): HTMLElement | undefined {
  return candidates.find((candidate) => {
    candidate.focus({ preventScroll: true });
    return document.activeElement === candidate && !isFocusLost();
  });
}

const PRESSES = ['Enter', ' ', 'Escape'];

/** Of a control that was just hidden, the browser says for a moment longer that it has the focus. */
const isFocusLost = () =>
  document.activeElement === document.body || !!document.activeElement?.closest(':disabled, [hidden]');

const CHANGES = { subtree: true, childList: true, attributeFilter: ['disabled', 'hidden'] };

/**
 * Whatever is about to close or remove itself says with this where the focus belongs from then on, until the next key or
 * press: once it is lost, the element gets it, and passes it on where another one takes its place.
 */
export function leaveFocusTo(find: () => Element | null | undefined): void {
  let heir: Element | null | undefined;
  const giveFocus = () => {
    if (!isFocusLost() && document.activeElement !== heir) return;
    heir = find();
    if (heir instanceof HTMLElement) heir.focus({ preventScroll: true });
  };
  giveFocus();
  const changes = new MutationObserver(giveFocus);
  changes.observe(document.body, CHANGES);
  for (const type of ['keydown', 'pointerdown']) {
    document.addEventListener(type, () => changes.disconnect(), { capture: true, once: true });
  }
}

/** Tells from then on whether somebody has pressed or written anything since: who has gone on keeps the focus. */
export function watchPresses(): () => boolean {
  let hasPressed = false;
  const note = () => {
    hasPressed = true;
  };
  for (const type of ['keydown', 'pointerdown', 'input'])
    document.addEventListener(type, note, { capture: true, once: true });
  return () => hasPressed;
}

/**
 * Notes what has the focus, and the caret in a text. What it returns gives both back; false when nothing had the focus or
 * it is gone.
 */
export function rememberFocus(): () => boolean {
  const element = document.activeElement;
  const selection = document.getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null;
  return () => {
    if (!(element instanceof HTMLElement) || element === document.body || !element.isConnected) return false;
    element.focus({ preventScroll: true });
    // A focused text has its caret at the start.
    if (range && element.isContentEditable && element.contains(range.startContainer)) {
      selection?.removeAllRanges();
      selection?.addRange(range);
    }
    // It may be hidden by now, like a sidebar that covered the page.
    return document.activeElement === element;
  };
}

const MOST_VISITED = 20;

/**
 * The net below all rules, for the whole window: when a key press on a control leaves the focus nowhere, its neighbor gets it
 * where controls hand it over, and else the control that had it last. After a change of screens, or when all of them are
 * gone, the screen's content gets it.
 */
export function returnLostFocus(): () => void {
  let visited: HTMLElement[] = [];
  let path = '';
  let pressed: HTMLElement | undefined;
  let place: Place | null = null;
  let standIn: HTMLElement | undefined;
  let frame = 0;

  const onFocusIn = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement) || target === standIn) return;
    visited = [...visited.filter((other) => other.isConnected && other !== target), target].slice(-MOST_VISITED);
  };
  const forget = () => {
    cancelAnimationFrame(frame);
    place = null;
    standIn = undefined;
    changes.disconnect();
  };
  const onKeyDown = ({ target, key }: KeyboardEvent) => {
    if (!(target instanceof HTMLElement)) return;
    const surface = target.closest('[role$="dialog"], [role="menu"]');
    // A dialog that asks for confirmation acts for the control that opened it.
    const opener = surface && place && !surface.contains(place.region) ? place : null;
    forget();
    // Leaving a text may well mean to leave it for nothing, such as for the selection of whole blocks.
    const isPress = PRESSES.includes(key) && target !== document.body && !target.isContentEditable;
    if (!isPress && !opener) return;
    place = opener ?? findPlace(target);
    path = window.location.pathname;
    pressed = target;
    changes.observe(document.body, CHANGES);
    checkSoon();
  };
  // Whoever places the focus by rules of its own has done so by then.
  const checkSoon = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(restore);
  };
  const restore = () => {
    if (!isFocusLost() && document.activeElement !== standIn) return;
    const latest = place?.control ?? visited.at(-1);
    if (latest?.isConnected && latest.matches(':disabled')) {
      // It gets the focus back when its work is done.
      if (latest.parentElement) standIn = makeFocusable(latest.parentElement);
      standIn?.focus({ preventScroll: true });
      return;
    }
    standIn = undefined;
    if (place && focusFirstOf([place.control, ...neighborsOf(place)])) return;
    const content = [...document.querySelectorAll('main')].map(makeFocusable);
    // Whoever ends a text types the next words for nothing, and never into another text.
    const isKept = (control: HTMLElement) =>
      control === pressed || !pressed?.matches(TEXT_FIELD) || !control.matches(TEXT_FIELD);
    // The cells of a table take typing without being texts: only those of the same row are kept.
    const row = visited.findLast((control) => control.closest('tr'))?.closest('tr');
    const isInOtherRow = (control: HTMLElement) => ![null, row].includes(control.closest('tr'));
    // What Tab does not visit, such as a picture as a whole, had the focus for a press, and the next key could delete it.
    const earlier = visited
      .filter((control) => control.isConnected && control.tabIndex >= 0 && isKept(control) && !isInOtherRow(control))
      .reverse();
    const taker = focusFirstOf(path === window.location.pathname ? [...earlier, ...content] : content);
    // It may have scrolled out of sight since it was left.
    if (taker && earlier.includes(taker)) taker.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  };
  const changes = new MutationObserver(checkSoon);

  const ended = new AbortController();
  const { signal } = ended;
  document.addEventListener('focusin', onFocusIn, { signal });
  document.addEventListener('keydown', onKeyDown, { capture: true, signal });
  document.addEventListener('pointerdown', forget, { capture: true, signal });
  return () => {
    forget();
    ended.abort();
  };
}
