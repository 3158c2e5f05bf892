/** For how many milliseconds a finger rests before it drags: on a handle, and where the whole entry can be dragged. */
export const FINGER_REST = { handle: 250, anywhere: 500 };
/** How far it may tremble meanwhile. One that goes further scrolls. */
export const FINGER_TREMBLE = 8;

/** A mouse that is let go this soon and this near has slipped in a click, and drags nothing. */
export const SLIP = { ms: 250, pixels: 8 };

/** Some handles lie there unseen until a mouse is over them. A finger means what it sees. */
export const isSeen = (element: Element): boolean => element.checkVisibility?.({ opacityProperty: true }) ?? true;

/** Whether a finger has rested on a handle and is still there. */
let isHeld = false;

/** A ref for handles that follow presses. Whether a finger can be kept from scrolling is settled when it goes down. */
export function dragHandle(handle: HTMLElement | null): (() => void) | undefined {
  if (!handle) return;
  const keepFromScrolling = (event: TouchEvent) => isHeld && event.cancelable && event.preventDefault();
  handle.addEventListener('touchmove', keepFromScrolling, { passive: false });
  return () => handle.removeEventListener('touchmove', keepFromScrolling);
}

interface Drag {
  follow: (event: PointerEvent) => void;
  /** Gets where the pointer was let go, or null when nothing may come of it. */
  end: (event: PointerEvent | null) => unknown;
}

interface PressOptions {
  /** How far a mouse moves before it drags; at once where nothing else can be meant. */
  way?: number;
  /** The pointer begins to drag; null where nothing can be dragged. */
  onDrag: (event: PointerEvent) => Drag | null;
  /** It was let go where it was. */
  onClick?: () => void;
}

/** Follows a press on a handle: a mouse drags as soon as it moves, a finger once it has rested. Escape cancels. */
export function followPress(start: PointerEvent, { way = 0, onDrag, onClick }: PressOptions): void {
  const isFinger = start.pointerType === 'touch';
  if (isFinger && start.target instanceof Element && !isSeen(start.target)) return;
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  let drag: Drag | null = null;

  const resting = setTimeout(() => {
    isHeld = isFinger;
  }, FINGER_REST.handle);
  const travelTo = ({ clientX, clientY }: PointerEvent) => Math.hypot(clientX - start.clientX, clientY - start.clientY);
  const end = (event: PointerEvent | null) => {
    clearTimeout(resting);
    isHeld = false;
    listening.abort();
    const isSlip = event && event.timeStamp - start.timeStamp < SLIP.ms && travelTo(event) < SLIP.pixels;
    drag?.end(isSlip ? null : event);
    if (event && !drag) onClick?.();
  };
  const listen = (type: 'pointermove' | 'pointerup' | 'pointercancel', act: (event: PointerEvent) => void) =>
    window.addEventListener(type, (event) => event.pointerId === start.pointerId && act(event), options);

  listen('pointermove', (event) => {
    if (isFinger && !isHeld) {
      if (travelTo(event) > FINGER_TREMBLE) end(null);
      return;
    }
    if (!drag && travelTo(event) <= way) return;
    event.preventDefault();
    // No click follows. Whoever waits for one sees whose the pointer is, as when the drag library takes it.
    if (isFinger && !drag) document.body.setPointerCapture(event.pointerId);
    drag ??= onDrag(event);
    if (drag) drag.follow(event);
    else end(null);
  });
  listen('pointerup', end);
  listen('pointercancel', () => end(null));
  // A long press asks for a menu, too.
  window.addEventListener('contextmenu', (event) => isHeld && event.preventDefault(), options);
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !drag) return;
      event.preventDefault();
      event.stopPropagation();
      end(null);
    },
    options,
  );
}
