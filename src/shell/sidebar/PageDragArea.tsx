import { AutoScroller, Draggable, Feedback, PointerActivationConstraints } from '@dnd-kit/dom';
import { DragDropProvider, DragOverlay, KeyboardSensor, PointerSensor, useInstance } from '@dnd-kit/react';
import { type ReactNode, type SyntheticEvent, useRef } from 'react';
import { VisuallyHidden } from '../../kit/VisuallyHidden';
import { usePage } from '../pages';
import styles from './PageDragArea.module.css';
import { PageSymbol } from './PageSymbol';
import { endPageDrag, followScroll, movePageDrag, startPageDrag } from './pageDrag';
import { useSidebar } from './sidebarStore';

/** How far the pointer must move before a press on a grip becomes a drag. */
const DRAG_DISTANCE = 8;

const SENSORS = [
  PointerSensor.configure({
    activationConstraints: () => [new PointerActivationConstraints.Distance({ value: DRAG_DISTANCE })],
  }),
  KeyboardSensor,
];
const PLUGINS = [AutoScroller, Feedback];

/** The drag preview that follows the pointer. */
function DraggedPage() {
  const dragged = useSidebar((state) => state.dragged);
  const page = usePage(dragged?.pageId);
  if (!dragged || !page) return null;
  const { x, y } = dragged.grip;
  return (
    <span className={styles.dragged} style={{ transform: `translate(${x + 12}px, ${y}px)` }}>
      <PageSymbol page={page} />
      <span className={styles.title}>{page.title || 'Untitled'}</span>
    </span>
  );
}

const PLACES = { above: 'Above', nest: 'Inside', below: 'Below' };

/** Announces the drop target to screen readers. */
function DragAnnouncement() {
  const dragged = useSidebar((state) => state.dragged);
  const place = useSidebar((state) => state.dropPlace);
  const page = usePage(dragged?.pageId);
  const over = usePage(place?.pageId);
  const title = page?.title || 'Untitled';
  let news = '';
  if (dragged) news = `Moving ${title}. Arrow keys choose a place, Space drops, Escape cancels.`;
  if (place)
    news = place.position ? `${PLACES[place.position]} ${over?.title || 'Untitled'}` : 'At the end of the section';
  return (
    <VisuallyHidden>
      <span role="status" aria-live="assertive">
        {news}
      </span>
    </VisuallyHidden>
  );
}

/** A single draggable for all rows: it represents the row whose grip was last hovered or focused. */
function GripArea({ children }: { children: ReactNode }) {
  const draggable = useInstance((manager) => new Draggable({ id: 'page', register: false }, manager));
  const trackGrip = ({ target }: SyntheticEvent) => {
    const grip = target instanceof Element ? target.closest('[data-grip]') : null;
    if (!grip || draggable.isDragSource) return;
    draggable.element = grip.closest('[data-row]') ?? undefined;
    draggable.handle = grip;
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the grips inside are what people use
    <div onPointerOver={trackGrip} onFocus={trackGrip}>
      {children}
    </div>
  );
}

/** Lets pages be dragged to another place among `children`, by pointer, finger or keys. */
export function PageDragArea({ children }: { children: ReactNode }) {
  const area = useRef<HTMLDivElement>(null);
  return (
    <DragDropProvider
      sensors={SENSORS}
      plugins={PLUGINS}
      onDragStart={startPageDrag}
      onDragMove={(event, manager) => area.current && movePageDrag(event, manager, area.current)}
      onDragEnd={endPageDrag}
    >
      <div ref={area} className={styles.area} data-scrolls onScroll={followScroll}>
        <GripArea>{children}</GripArea>
      </div>
      <DragAnnouncement />
      <DragOverlay dropAnimation={null}>
        <DraggedPage />
      </DragOverlay>
    </DragDropProvider>
  );
}
