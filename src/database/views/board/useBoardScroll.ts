import { useEffect, useRef } from 'react';
import type { DragStore } from '../shared/DragArea';
import type { BoardTarget } from './boardDrop';
import { getScrollMetrics, getSwipeSnapTarget, pageOffset, sidewaysDelta, swipeDirection } from './boardPaging';

const SNAP_MS = 260;
/** One flick of a touchpad sends many wheel events; they turn one page. */
const WHEEL_TURN_PAUSE_MS = 260;

/** Keeps the header strip and the edge shadows in step with the columns. */
function followScrolling(frame: HTMLElement, strip: HTMLElement, wrapper: HTMLElement, signal: AbortSignal): void {
  const update = () => {
    const { scrollLeft, canScrollLeft, canScrollRight } = getScrollMetrics(wrapper);
    strip.scrollLeft = scrollLeft;
    frame.toggleAttribute('data-more-left', canScrollLeft);
    frame.toggleAttribute('data-more-right', canScrollRight);
  };
  wrapper.addEventListener('scroll', update, { passive: true, signal });
  // Tabbing to a header scrolls the strip to it.
  strip.addEventListener('focusin', () => requestAnimationFrame(() => wrapper.scrollTo({ left: strip.scrollLeft })), {
    signal,
  });
  const observer = new ResizeObserver(update);
  for (const element of [wrapper, ...wrapper.children]) observer.observe(element);
  signal.addEventListener('abort', () => observer.disconnect());
}

function createSnap(wrapper: HTMLElement) {
  let animation = 0;
  const cancel = () => cancelAnimationFrame(animation);
  const to = (target: number) => {
    cancel();
    const from = wrapper.scrollLeft;
    const startedAt = performance.now();
    const isInstant = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const step = () => {
      const progress = isInstant ? 1 : Math.min(1, (performance.now() - startedAt) / SNAP_MS);
      wrapper.scrollLeft = from + (target - from) * (1 - (1 - progress) ** 3);
      if (progress < 1) animation = requestAnimationFrame(step);
    };
    step();
  };
  return { to, cancel };
}

type Snap = ReturnType<typeof createSnap>;

function listenToWheel(frame: HTMLElement, wrapper: HTMLElement, snap: Snap | null, signal: AbortSignal): void {
  let lastTurn = { direction: 0, time: 0 };
  const onWheel = (event: WheelEvent) => {
    const metrics = getScrollMetrics(wrapper);
    const delta = sidewaysDelta(event, metrics.clientWidth);
    if (delta === 0 || metrics.maxScrollLeft <= 1) return;
    event.preventDefault();
    const direction = Math.sign(delta);
    if (!snap) {
      wrapper.scrollLeft += delta;
    } else if (direction !== lastTurn.direction || event.timeStamp - lastTurn.time >= WHEEL_TURN_PAUSE_MS) {
      lastTurn = { direction, time: event.timeStamp };
      snap.to(pageOffset(metrics, metrics.scrollLeft, direction));
    }
  };
  frame.addEventListener('wheel', onWheel, { capture: true, passive: false, signal });
}

function listenToSwipes(
  frame: HTMLElement,
  wrapper: HTMLElement,
  snap: Snap,
  isBusy: () => boolean,
  signal: AbortSignal,
) {
  let gesture: { x: number; y: number; time: number; scrollLeft: number; travel: number | null } | null = null;
  const onStart = ({ touches, timeStamp }: TouchEvent) => {
    const touch = touches.length === 1 ? touches[0] : undefined;
    snap.cancel();
    gesture = touch
      ? { x: touch.clientX, y: touch.clientY, time: timeStamp, scrollLeft: wrapper.scrollLeft, travel: null }
      : null;
  };
  const onMove = (event: TouchEvent) => {
    const touch = event.touches[0];
    if (!gesture || !touch || isBusy()) return;
    const travel = gesture.x - touch.clientX;
    const direction = gesture.travel === null ? swipeDirection(travel, gesture.y - touch.clientY) : 'horizontal';
    if (direction === 'vertical') gesture = null;
    if (direction !== 'horizontal' || !gesture) return;
    if (event.cancelable) event.preventDefault();
    gesture.travel = travel;
    wrapper.scrollLeft = gesture.scrollLeft + travel;
  };
  const onEnd = ({ timeStamp }: TouchEvent) => {
    const { scrollLeft = 0, travel = null, time = timeStamp } = gesture ?? {};
    gesture = null;
    const swipe = { startScrollLeft: scrollLeft, travel: travel ?? 0, elapsedMs: timeStamp - time };
    snap.to(getSwipeSnapTarget(getScrollMetrics(wrapper), swipe));
  };
  frame.addEventListener('touchstart', onStart, { capture: true, passive: true, signal });
  frame.addEventListener('touchmove', onMove, { capture: true, passive: false, signal });
  frame.addEventListener('touchend', onEnd, { capture: true, passive: true, signal });
  frame.addEventListener('touchcancel', onEnd, { capture: true, passive: true, signal });
}

/** Moves the board sideways. A paged board turns whole pages; otherwise a finger scrolls it natively. */
export function useBoardScroll(isPaged: boolean, drag: DragStore<BoardTarget>) {
  const refs = {
    frame: useRef<HTMLDivElement>(null),
    strip: useRef<HTMLElement>(null),
    wrapper: useRef<HTMLElement>(null),
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: the refs never change
  useEffect(() => {
    const [frame, strip, wrapper] = [refs.frame.current, refs.strip.current, refs.wrapper.current];
    if (!frame || !strip || !wrapper) return;
    const listening = new AbortController();
    const snap = isPaged ? createSnap(wrapper) : null;
    followScrolling(frame, strip, wrapper, listening.signal);
    listenToWheel(frame, wrapper, snap, listening.signal);
    if (snap) listenToSwipes(frame, wrapper, snap, () => drag.getState().id !== null, listening.signal);
    return () => {
      listening.abort();
      snap?.cancel();
    };
  }, [isPaged, drag]);
  return refs;
}
