import { AutoScroller, Draggable } from '@dnd-kit/dom';
import { DOMRectangle } from '@dnd-kit/dom/utilities';
import { DragDropProvider, useInstance } from '@dnd-kit/react';
import { dequal } from 'dequal';
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { createStore, type StoreApi, useStore } from 'zustand';
import { VisuallyHidden } from '../../../kit';
import { DRAG_HANDLE, dragPressed, SENSORS } from '../../../kit/hand/dragSensors';
import { endPress } from '../../../kit/hand/secondPress';
import styles from '../cards/cards.module.css';
import { useHeldScrolling } from '../scrolling/useHeldScrolling';

export interface Point {
  x: number;
  y: number;
}

interface DragState<Target> {
  /** The `data-drag-id` of what is being dragged. */
  id: string | null;
  /** Where it would land; null where a drop does nothing. */
  target: Target | null;
  isKeyboard: boolean;
  /** What screen readers say about the last drop. */
  outcome: string;
}

export type DragStore<Target> = StoreApi<DragState<Target>>;

const IDLE = { id: null, target: null, isKeyboard: false, outcome: '' };

/** The state of a view's drag. Rows are not touched until the drop, so canceling has nothing to undo. */
export function useDragStore<Target>(): DragStore<Target> {
  return useState(() => createStore<DragState<Target>>(() => IDLE))[0];
}

export interface DragAreaProps<Target> {
  store: DragStore<Target>;
  /** What a pointer takes the items by: their handle, unless told otherwise. */
  draggedBy?: keyof typeof SENSORS;
  /** `origin` is where the press began. */
  onStart?: (id: string, origin: Point) => void;
  /** `element` is the element of this area under the pointer, if any, and `scroller` what `scrollerAt` found there. */
  targetAt: (id: string, element: Element | null, point: Point, scroller: HTMLElement | null) => Target | null;
  /**
   * What scrolls up and down by itself where something is held, if anything. Once it is at its end, the page scrolls. Without
   * this function, the library scrolls whatever is under the pointer.
   */
  scrollerAt?: (element: Element | null, point: Point) => HTMLElement | null;
  /** What scrolls to the sides while something is held at its left or right edge. */
  sideways?: RefObject<HTMLElement | null>;
  /** The target after an arrow key; `step` is -1, 0 or 1 on each axis. */
  targetAfterKey?: (id: string, target: Target | null, step: Point) => Target | null;
  /** What screen readers say about a target. */
  describe: (target: Target, id: string) => string;
  onDrop: (id: string, target: Target) => void;
  /** What follows the pointer. */
  renderPreview?: (id: string) => ReactNode;
  children: ReactNode;
}

const ITEM = '[data-drag-id]';
/** The library's own preview adds a style sheet for each drag, which lays the whole page out again. */
const PLUGINS = [AutoScroller];
const NO_PLUGINS: typeof PLUGINS = [];

interface ItemsProps {
  area: RefObject<HTMLDivElement | null>;
  /** The items can be taken anywhere. */
  isFree: boolean;
  children: ReactNode;
}

function Items({ area, isFree, children }: ItemsProps) {
  const draggable = useInstance((manager) => new Draggable({ id: 'item', register: false }, manager));
  useLayoutEffect(
    () => (area.current ? dragPressed(draggable, area.current, ITEM, DRAG_HANDLE) : undefined),
    [area, draggable],
  );
  return (
    <div
      ref={area}
      onContextMenuCapture={(event) => {
        // The long press of a finger is the beginning of a drag there.
        const isFinger = event.nativeEvent instanceof PointerEvent && event.nativeEvent.pointerType === 'touch';
        const place = event.target instanceof Element && event.target.closest(isFree ? ITEM : DRAG_HANDLE);
        if (!isFinger || !place) return;
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      {children}
    </div>
  );
}

/** The box in which the dragged item was picked up, and the point at which it is held. */
interface Grip {
  box: DOMRect;
  origin: Point;
}

const translation = (from: Point, to: Point) => `${to.x - from.x}px ${to.y - from.y}px`;

interface FeedbackProps<Target> extends Pick<DragAreaProps<Target>, 'store' | 'describe' | 'renderPreview'> {
  grip: RefObject<Grip | null>;
  preview: RefObject<HTMLDivElement | null>;
}

function DragFeedback<Target>({ store, describe, renderPreview, grip, preview }: FeedbackProps<Target>) {
  const { left, top, width, height } = grip.current?.box ?? {};
  const { id, target, isKeyboard, outcome } = useStore(store);
  const hint = id === null ? outcome : 'Picked up. Arrow keys choose a place, Space drops, Escape cancels.';
  return (
    <>
      <VisuallyHidden>
        <span role="status" aria-live="assertive">
          {id === null || target === null ? hint : describe(target, id)}
        </span>
      </VisuallyHidden>
      {id !== null &&
        createPortal(
          <div ref={preview} className={styles.preview} style={{ left, top, width, height }} data-drag-preview inert>
            {!isKeyboard && renderPreview?.(id)}
          </div>,
          document.body,
        )}
    </>
  );
}

/** Lets the elements with `data-drag-id` inside be dragged by mouse, finger or keyboard. */
export function DragArea<Target>(props: DragAreaProps<Target>) {
  const { store, draggedBy = 'handle', children } = props;
  const { onStart, targetAt, scrollerAt, sideways, targetAfterKey, describe, onDrop } = props;
  const area = useRef<HTMLDivElement>(null);
  const pointer = useRef<Point | null>(null);
  const grip = useRef<Grip | null>(null);
  const preview = useRef<HTMLDivElement>(null);
  const scrolling = useHeldScrolling({ area, pointer, origin: () => grip.current?.origin, sideways });

  const setTarget = (target: Target | null) => {
    if (!dequal(target, store.getState().target)) store.setState({ target });
  };
  const followPointer = () => {
    const { id } = store.getState();
    if (id === null || !pointer.current) return;
    const found = document.elementFromPoint(pointer.current.x, pointer.current.y);
    const element = area.current?.contains(found) ? found : null;
    const scroller = scrollerAt?.(element, pointer.current) ?? null;
    setTarget(targetAt(id, element, pointer.current, scroller));
    if (scrollerAt) scrolling.follow(scroller);
  };
  // Scrolling moves other targets under a resting pointer.
  const onScroll = useEffectEvent(followPointer);
  useEffect(() => {
    document.addEventListener('scroll', onScroll, { capture: true, passive: true });
    return () => document.removeEventListener('scroll', onScroll, { capture: true });
  }, []);

  /** The dropped item may be a new element in another column. */
  const focusHandle = (id: string) =>
    requestAnimationFrame(() =>
      area.current?.querySelector<HTMLElement>(`[data-drag-id="${CSS.escape(id)}"] ${DRAG_HANDLE}`)?.focus(),
    );

  return (
    <DragDropProvider
      sensors={SENSORS[draggedBy]}
      plugins={scrollerAt ? NO_PLUGINS : PLUGINS}
      onDragStart={({ operation: { source, position, activatorEvent } }, manager) => {
        const isKeyboard = activatorEvent instanceof KeyboardEvent;
        const item = source?.element;
        const id = item?.getAttribute('data-drag-id');
        if (!item || !id) return;
        grip.current = { box: item.getBoundingClientRect(), origin: position.initial };
        // The keyboard sensor moves only what has a shape.
        manager.dragOperation.shape = new DOMRectangle(item);
        // Safari reports the end of a drag as a click on what was dragged, which would open it.
        if (!isKeyboard) endPress();
        onStart?.(id, position.initial);
        store.setState({ id, target: null, isKeyboard });
      }}
      onDragMove={(event) => {
        const { id, target } = store.getState();
        if (event.to) {
          pointer.current = event.to;
          followPointer();
          if (preview.current && grip.current)
            preview.current.style.translate = translation(grip.current.origin, event.to);
        } else if (id !== null && event.by) {
          event.preventDefault();
          setTarget(targetAfterKey?.(id, target, { x: Math.sign(event.by.x), y: Math.sign(event.by.y) }) ?? target);
          requestAnimationFrame(() =>
            area.current?.querySelector('[data-drop]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' }),
          );
        }
      }}
      onDragEnd={({ canceled, nativeEvent }) => {
        // The last move before a quick release may not have been reported yet.
        if (nativeEvent instanceof PointerEvent && !canceled) {
          pointer.current = { x: nativeEvent.clientX, y: nativeEvent.clientY };
          followPointer();
        }
        const { id, target, isKeyboard } = store.getState();
        scrolling.end();
        pointer.current = null;
        if (id === null) return;
        const isDropped = !canceled && target !== null;
        store.setState({ ...IDLE, outcome: isDropped ? `Dropped: ${describe(target, id)}` : 'Left at its own place' });
        if (isDropped) onDrop(id, target);
        if (isKeyboard) focusHandle(id);
      }}
    >
      <Items area={area} isFree={draggedBy !== 'handle'}>
        {children}
      </Items>
      <DragFeedback {...props} grip={grip} preview={preview} />
    </DragDropProvider>
  );
}

export function DragHandle({ label, className = styles.handle }: { label: string; className?: string }) {
  return (
    <button
      type="button"
      data-drag-handle
      className={className}
      title={label}
      aria-label={label}
      onClick={(event) => event.stopPropagation()}
    >
      {/* One path instead of the icon's six circles: a layout shows hundreds of these at once. */}
      <svg viewBox="0 0 24 24" aria-hidden="true">
        <path d="M9 5h0m0 7h0m0 7h0M15 5h0m0 7h0m0 7h0" />
      </svg>
    </button>
  );
}
