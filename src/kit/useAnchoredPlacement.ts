import { type CSSProperties, useCallback, useLayoutEffect, useRef, useState } from 'react';
import { type AnchorBox, type Placement, type PlacementOptions, placePopover } from './placePopover';
import { visiblePart } from './viewport';

/** An element, a reference to one, a box, or a function that finds one when asked. */
export type Anchor =
  Element | AnchorBox | { readonly current: Element | null } | (() => Element | AnchorBox | null) | null;

/** A point of the window, such as where a context menu was asked for. */
export function pointAnchor(x: number, y: number): AnchorBox {
  return { left: x, right: x, top: y, bottom: y };
}

function resolveAnchor(anchor: Anchor): Element | AnchorBox | null {
  const found = typeof anchor === 'function' ? anchor() : anchor;
  return found && 'current' in found ? found.current : found;
}

/** The element behind an anchor; null for a box or a point. */
export function anchorElement(anchor: Anchor): HTMLElement | null {
  const found = resolveAnchor(anchor);
  return found instanceof HTMLElement ? found : null;
}

export function anchorBox(anchor: Anchor): AnchorBox | null {
  const found = resolveAnchor(anchor);
  return found && 'getBoundingClientRect' in found ? found.getBoundingClientRect() : found;
}

const HIDDEN: CSSProperties = { position: 'fixed', top: 0, left: 0, visibility: 'hidden' };

/**
 * Keeps a floating element beside its anchor while `open`: measured when it opens, when either of them or anything around
 * the anchor changes its size, on every resize and scroll of the page, and when a keyboard covers a part of it, at most once
 * per frame. Put `ref` and `style` on the floating element.
 */
export function useAnchoredPlacement(open: boolean, anchor: Anchor, options: PlacementOptions = {}) {
  const [floating, setFloating] = useState<HTMLElement | null>(null);
  const [placement, setPlacement] = useState<Placement | null>(null);
  const latest = useRef({ anchor, options });
  useLayoutEffect(() => {
    latest.current = { anchor, options };
  });

  const place = useCallback(() => {
    const box = anchorBox(latest.current.anchor);
    if (!floating || !box) return;
    // scrollHeight is the full height of the content, whatever limit the last placement set.
    const borders = floating.offsetHeight - floating.clientHeight;
    const size = { width: floating.offsetWidth, height: floating.scrollHeight + borders };
    const next = placePopover(box, size, visiblePart(), latest.current.options);
    setPlacement((now) => (now && samePlacement(now, next) ? now : next));
  }, [floating]);

  // A box is a value, so no scroll or resize tells that it has moved.
  const movedTo = anchor && 'top' in anchor ? `${anchor.top} ${anchor.bottom} ${anchor.left} ${anchor.right}` : null;
  useLayoutEffect(() => {
    if (open && movedTo) place();
  }, [open, movedTo, place]);

  useLayoutEffect(() => {
    if (!open || !floating) return;
    place();
    let frame = 0;
    const schedule = () => {
      if (frame === 0) {
        frame = requestAnimationFrame(() => {
          frame = 0;
          place();
        });
      }
    };
    const onScroll = (event: Event) => {
      if (!(event.target instanceof Node && floating.contains(event.target))) schedule();
    };
    const sizes = new ResizeObserver(schedule);
    sizes.observe(floating);
    // Whatever grows or shrinks above the anchor moves it, and changes the size of something around both.
    for (let at = anchorElement(latest.current.anchor); at; at = at.parentElement) sizes.observe(at);
    const ended = new AbortController();
    const { signal } = ended;
    window.addEventListener('resize', schedule, { signal });
    window.addEventListener('scroll', onScroll, { capture: true, signal });
    for (const type of ['resize', 'scroll']) window.visualViewport?.addEventListener(type, schedule, { signal });
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      ended.abort();
      setPlacement(null);
    };
  }, [open, floating, place]);

  const style: CSSProperties = placement
    ? {
        position: 'fixed',
        top: placement.top,
        left: placement.left,
        maxWidth: placement.maxWidth,
        maxHeight: placement.maxHeight,
        overflowY: 'auto',
      }
    : HIDDEN;

  return { ref: setFloating, style, side: placement?.side ?? 'below', place };
}

function samePlacement(a: Placement, b: Placement) {
  return (
    a.side === b.side &&
    a.top === b.top &&
    a.left === b.left &&
    a.maxWidth === b.maxWidth &&
    a.maxHeight === b.maxHeight
  );
}
