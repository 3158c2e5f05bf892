import { tabStopsOf } from './keys';

/** Where the keyboard was, recorded while the control is still in the document. */
interface Place {
  control: HTMLElement;
  /** Innermost first. */
  ancestors: HTMLElement[];
  earlierStops: Set<HTMLElement>;
}

function placeOf(control: HTMLElement, region: HTMLElement): Place {
  const ancestors: HTMLElement[] = [];
  for (let at = control.parentElement; at && region.contains(at); at = at.parentElement) ancestors.push(at);
  const stops = tabStopsOf(region);
  return { control, ancestors, earlierStops: new Set(stops.slice(0, Math.max(0, stops.indexOf(control)))) };
}

/** The controls nearest to a place, best first: those that follow it, then those before it. */
function neighborsOf({ ancestors, earlierStops }: Place): HTMLElement[] {
  return ancestors
    .filter((ancestor) => ancestor.isConnected)
    .flatMap((ancestor) => {
      const stops = tabStopsOf(ancestor);
      const earlier = stops.filter((stop) => earlierStops.has(stop));
      return [...stops.filter((stop) => !earlierStops.has(stop)), ...earlier.reverse()];
    });
}

/** Holds the focus for a disabled control. Unlike a neighbor, it does nothing when Enter is pressed again. */
function restingPlaceOf({ ancestors }: Place): HTMLElement[] {
  return ancestors.slice(0, 1).map((parent) => {
    if (!parent.hasAttribute('tabindex')) {
      parent.tabIndex = -1;
      parent.addEventListener('blur', () => parent.removeAttribute('tabindex'), { once: true });
    }
    return parent;
  });
}

const isFocusLost = () => document.activeElement === document.body || !!document.activeElement?.matches(':disabled');

/**
 * A ref for a screen or a list. When a control in it removes itself after a key press, the nearest other control gets the focus;
 * one that disables itself gets it back afterwards. Code that moves the focus itself comes first. `only` limits this to the
 * controls that match a selector.
 */
export function handOverFocus(region: HTMLElement | null, only = '*'): (() => void) | undefined {
  if (!region) return;
  let place: Place | null = null;
  let standIn: HTMLElement | undefined;
  let frame = 0;

  const onKeyDown = ({ target, key }: KeyboardEvent) => {
    if (!(target instanceof HTMLElement)) return;
    // A dialog that asks for confirmation acts for the control that opened it.
    const surface = target.closest('[role$="dialog"], [role="menu"]');
    if (surface && !surface.contains(region)) return;
    const isPress = ['Enter', ' ', 'Escape'].includes(key) && region.contains(target) && target.matches(only);
    forget();
    if (!isPress) return;
    place = placeOf(target, region);
    changes.observe(document.body, { subtree: true, childList: true, attributeFilter: ['disabled', 'hidden'] });
  };
  const forget = () => {
    place = null;
    standIn = undefined;
    changes.disconnect();
  };
  const restore = () => {
    if (!place || !(isFocusLost() || document.activeElement === standIn)) return;
    const { control } = place;
    const isWaiting = control.isConnected && control.matches(':disabled');
    const candidates = isWaiting ? restingPlaceOf(place) : [control, ...neighborsOf(place)];
    // Whatever is hidden, disabled or gone refuses the focus.
    const taker = candidates.find((candidate) => {
      candidate.focus({ preventScroll: true });
      return document.activeElement === candidate && !isFocusLost();
    });
    if (taker) standIn = taker === control ? undefined : taker;
  };
  const changes = new MutationObserver(() => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(restore);
  });

  document.addEventListener('keydown', onKeyDown, true);
  document.addEventListener('pointerdown', forget, true);
  return () => {
    forget();
    document.removeEventListener('keydown', onKeyDown, true);
    document.removeEventListener('pointerdown', forget, true);
  };
}
