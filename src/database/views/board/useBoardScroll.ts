/*
 * Moves the board sideways by wheel and touch, and keeps the header strip at the same offset as
 * the columns. One effect attaches everything to the three elements, and one abort signal takes it
 * all off again. In a paged board the wheel and swipe handlers share one snap animation, so a new
 * movement cancels the one before. The scroll position of the wrapper is the common state:
 * handlers write it, and its scroll event updates the strip and the edge shadows.
 */
import { type RefObject, useEffect, useRef } from 'react';
import type { DragStore } from '../dragging/DragArea';
import type { BoardTarget } from './boardDrop';
import { getScrollMetrics, getSwipeSnapTarget, pageOffset, sidewaysDelta, swipeDirection } from './boardPaging';

/**
 * How long a snap animation takes.
 */
const SNAP_MS = 260;
/** One flick of a touchpad sends many wheel events; they turn one page. */
const WHEEL_TURN_PAUSE_MS = 260;
/** Both switch off the browser's own snapping, which would fight every step. */
const SETTLING = 'notion-db-board-wrapper-settling';
const TOUCH_DRAGGING = 'notion-db-board-wrapper-touch-dragging';

/** The browser scrolls only to what is wholly out of sight. A press must not move a card from under the pointer. */
function revealFocused(target: EventTarget | null): void {
  // Only for focus that the browser shows as visible, as after a key press.
  if (!(target instanceof Element) || !target.matches(':is(article, button):focus-visible')) return;
  // A button inside a card or header brings the whole of it into view.
  (target.closest('article, [data-column-header]') ?? target).scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

/** Keeps the header strip and the edge shadows in step with the columns. */
function followScrolling(frame: HTMLElement, strip: HTMLElement, wrapper: HTMLElement, signal: AbortSignal): void {
  // The offset that the strip was last given here, to tell these scroll events from the browser's
  // own.
  let followedTo = 0;
  const update = () => {
    const { scrollLeft, canScrollLeft, canScrollRight } = getScrollMetrics(wrapper);
    strip.scrollLeft = scrollLeft;
    // Read back, because the browser may clamp or round what was assigned.
    followedTo = strip.scrollLeft;
    frame.toggleAttribute('data-more-left', canScrollLeft);
    frame.toggleAttribute('data-more-right', canScrollRight);
  };
  wrapper.addEventListener('scroll', update, { passive: true, signal });
  // The browser scrolls the strip to a header that is tabbed to, found or read aloud.
  const lead = () => {
    // Without this the strip and the wrapper would go on answering each other's scroll events.
    if (strip.scrollLeft === followedTo) return;
    wrapper.scrollLeft = strip.scrollLeft;
    update();
  };
  strip.addEventListener('scroll', lead, { passive: true, signal });
  for (const part of [strip, wrapper])
    part.addEventListener('focusin', ({ target }) => revealFocused(target), { signal });
  const observer = new ResizeObserver(update);
  // The children are observed too, since a column more or less changes the track's width but not
  // the wrapper's. Observing also triggers a first update.
  for (const element of [wrapper, ...wrapper.children]) observer.observe(element);
  signal.addEventListener('abort', () => observer.disconnect());
}

/**
 * Holds at most one running animation; `to` cancels the last one before it starts.
 */
function createSnap(wrapper: HTMLElement) {
  let animation = 0;
  const cancel = () => {
    cancelAnimationFrame(animation);
    wrapper.classList.remove(SETTLING);
  };
  const to = (target: number) => {
    cancel();
    const from = wrapper.scrollLeft;
    wrapper.classList.add(SETTLING);
    const startedAt = performance.now();
    const isInstant = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const step = () => {
      const progress = isInstant ? 1 : Math.min(1, (performance.now() - startedAt) / SNAP_MS);
      // Starts fast and slows down: halfway through the time, 1 - 0.5 ** 3 = 0.875 of the way is
      // done, so a move from 0 to 400 stands at 350.
      wrapper.scrollLeft = from + (target - from) * (1 - (1 - progress) ** 3);
      if (progress < 1) animation = requestAnimationFrame(step);
      else cancel();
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
    // Mostly vertical movement, or a board that fits, is left to the page.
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
  // Not passive, or `preventDefault` would have no effect.
  frame.addEventListener('wheel', onWheel, { capture: true, passive: false, signal });
}

function listenToSwipes(
  frame: HTMLElement,
  wrapper: HTMLElement,
  snap: Snap | null,
  isBusy: () => boolean,
  signal: AbortSignal,
) {
  // `travel` stays null until the touch has proved to be a horizontal swipe.
  let gesture: { x: number; y: number; time: number; scrollLeft: number; travel: number | null } | null = null;
  const onStart = ({ touches, timeStamp }: TouchEvent) => {
    // A second finger, or a board with nothing to scroll, means no gesture.
    const touch = touches.length === 1 && getScrollMetrics(wrapper).maxScrollLeft > 1 ? touches[0] : undefined;
    snap?.cancel();
    wrapper.classList.remove(TOUCH_DRAGGING);
    gesture = touch
      ? { x: touch.clientX, y: touch.clientY, time: timeStamp, scrollLeft: wrapper.scrollLeft, travel: null }
      : null;
  };
  const onMove = (event: TouchEvent) => {
    const touch = event.touches[0];
    // A finger that carries a card must not move the board as well.
    if (!gesture || !touch || isBusy()) return;
    const travel = gesture.x - touch.clientX;
    // Decided once, then kept, so a swipe may curve. Moving 8 across and 7 down is vertical, as 8
    // is less than 1.15 * 7.
    const direction = gesture.travel === null ? swipeDirection(travel, gesture.y - touch.clientY) : 'horizontal';
    // Given up until the next touch, so the page can scroll.
    if (direction === 'vertical') gesture = null;
    if (direction !== 'horizontal' || !gesture) return;
    if (event.cancelable) event.preventDefault();
    gesture.travel = travel;
    wrapper.classList.add(TOUCH_DRAGGING);
    wrapper.scrollLeft = gesture.scrollLeft + travel;
  };
  const onEnd = (event: TouchEvent) => {
    const ended = gesture;
    gesture = null;
    // A plain tap passes through and still clicks.
    if (!ended || ended.travel === null) return;
    // A swipe must not end as a click on a card.
    if (event.cancelable) event.preventDefault();
    const swipe = { startScrollLeft: ended.scrollLeft, travel: ended.travel, elapsedMs: event.timeStamp - ended.time };
    // Runs before the dragging class is removed, so the browser's own snapping gets no chance in
    // between.
    snap?.to(getSwipeSnapTarget(getScrollMetrics(wrapper), swipe));
    wrapper.classList.remove(TOUCH_DRAGGING);
  };
  frame.addEventListener('touchstart', onStart, { capture: true, passive: true, signal });
  frame.addEventListener('touchmove', onMove, { capture: true, passive: false, signal });
  frame.addEventListener('touchend', onEnd, { capture: true, passive: false, signal });
  frame.addEventListener('touchcancel', onEnd, { capture: true, passive: true, signal });
}

/** Moves the board sideways under the wheel and under a finger. A paged board turns whole pages. */
export function useBoardScroll(
  wrapperRef: RefObject<HTMLElement | null>,
  isPaged: boolean,
  drag: DragStore<BoardTarget>,
) {
  const frameRef = useRef<HTMLDivElement>(null);
  const stripRef = useRef<HTMLElement>(null);
  useEffect(() => {
    const [frame, strip, wrapper] = [frameRef.current, stripRef.current, wrapperRef.current];
    if (!frame || !strip || !wrapper) return;
    const listening = new AbortController();
    const snap = isPaged ? createSnap(wrapper) : null;
    followScrolling(frame, strip, wrapper, listening.signal);
    listenToWheel(frame, wrapper, snap, listening.signal);
    // Read at the time of each move, so a drag does not attach the listeners anew.
    listenToSwipes(frame, wrapper, snap, () => drag.getState().id !== null, listening.signal);
    return () => {
      // Removes the listeners and, through the abort event, disconnects the observer.
      listening.abort();
      snap?.cancel();
    };
  }, [wrapperRef, isPaged, drag]);
  return { frame: frameRef, strip: stripRef };
}
