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
  /** Innermost first. */
  ancestors: HTMLElement[];
  earlierStops: Set<HTMLElement>;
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
  const ancestors: HTMLElement[] = [];
  for (let at = control.parentElement; at && region.contains(at); at = at.parentElement) ancestors.push(at);
  const stops = tabStopsOf(region);
  const item = control.closest('li');
  return {
    control,
    region,
    ancestors,
    earlierStops: new Set(stops.slice(0, Math.max(0, stops.indexOf(control)))),
    item,
    counterparts: item ? counterpartsOf(control, item) : [],
  };
}

/**
 * The controls nearest to a place, best first: those that follow it, then those before it. Where its whole item has left a
 * list, the same control of a neighboring item comes first.
 */
function neighborsOf({ ancestors, earlierStops, item, counterparts }: Place): HTMLElement[] {
  const nearest = ancestors
    .filter((ancestor) => ancestor.isConnected)
    .flatMap((ancestor) => {
      const stops = tabStopsOf(ancestor);
      const earlier = stops.filter((stop) => earlierStops.has(stop));
      return [...stops.filter((stop) => !earlierStops.has(stop)), ...earlier.reverse()];
    });
  return item?.isConnected ? nearest : [...counterparts, ...nearest];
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

const isFocusLost = () => document.activeElement === document.body || !!document.activeElement?.matches(':disabled');

export const TEXT_FIELD =
  'textarea, [contenteditable]:not([contenteditable="false"]), input:not([type="checkbox"], [type="radio"], [type="range"], [type="file"])';

const MOST_VISITED = 20;
/** Whoever places the focus by rules of its own has done so by then. */
const PATIENCE_MS = 120;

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
  let wasLost = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let frame = 0;

  const onFocusIn = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement) || target === standIn) return;
    visited = [...visited.filter((other) => other.isConnected && other !== target), target].slice(-MOST_VISITED);
  };
  const forget = () => {
    clearTimeout(timer);
    timer = undefined;
    cancelAnimationFrame(frame);
    place = null;
    standIn = undefined;
    wasLost = false;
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
    changes.observe(document.body, { subtree: true, childList: true, attributeFilter: ['disabled', 'hidden'] });
    checkSoon();
  };
  const isLost = () => isFocusLost() || document.activeElement === standIn;
  const handOver = () => {
    if (!place || !isLost()) return;
    const { control } = place;
    const isWaiting = control.isConnected && control.matches(':disabled');
    if (!isWaiting) focusFirstOf([control, ...neighborsOf(place)]);
  };
  const checkSoon = () => {
    timer ??= setTimeout(check, PATIENCE_MS);
  };
  const check = () => {
    timer = undefined;
    if (!isLost()) wasLost = false;
    else if (wasLost) restore();
    else {
      wasLost = true;
      checkSoon();
    }
  };
  const restore = () => {
    const latest = visited.at(-1);
    if (latest?.isConnected && latest.matches(':disabled')) {
      // It gets the focus back when its work is done.
      if (latest.parentElement) standIn = makeFocusable(latest.parentElement);
      standIn?.focus({ preventScroll: true });
      return;
    }
    standIn = undefined;
    const content = [...document.querySelectorAll('main')].map(makeFocusable);
    // Whoever ends a text types the next words for nothing, and never into another text.
    const isKept = (control: HTMLElement) =>
      control === pressed || !pressed?.matches(TEXT_FIELD) || !control.matches(TEXT_FIELD);
    // The cells of a table take typing without being texts: only those of the same row are kept.
    const row = visited.findLast((control) => control.closest('tr'))?.closest('tr');
    const isInOtherRow = (control: HTMLElement) => ![null, row].includes(control.closest('tr'));
    const earlier = visited
      .filter((control) => control.isConnected && isKept(control) && !isInOtherRow(control))
      .reverse();
    const taker = focusFirstOf(path === window.location.pathname ? [...earlier, ...content] : content);
    // It may have scrolled out of sight since it was left.
    if (taker && earlier.includes(taker)) taker.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  };
  const changes = new MutationObserver(() => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(handOver);
    checkSoon();
  });

  document.addEventListener('focusin', onFocusIn);
  document.addEventListener('keydown', onKeyDown, true);
  document.addEventListener('pointerdown', forget, true);
  return () => {
    forget();
    document.removeEventListener('focusin', onFocusIn);
    document.removeEventListener('keydown', onKeyDown, true);
    document.removeEventListener('pointerdown', forget, true);
  };
}
