import { Draggable, Feedback } from '@dnd-kit/dom';
import { DragDropProvider, DragOverlay, useInstance } from '@dnd-kit/react';
import { type RefObject, useEffect } from 'react';
import { dragPressed, HANDLE_SENSORS } from '../../kit/hand/dragSensors';
import { VisuallyHidden } from '../../kit/VisuallyHidden';
import { usePage } from '../pages';
import styles from './PageDragArea.module.css';
import { PageSymbol } from './PageSymbol';
import {
  describePlace,
  followScroll,
  handleSidebarDragEnd,
  handleSidebarDragMove,
  handleSidebarDragStart,
} from './pageDrag';
import { useSidebar } from './sidebarStore';

const PLUGINS = [Feedback];

/** The drag preview that follows the pointer. */
function SidebarDragOverlay() {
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

/** Announces the drop target, and then the drop, to screen readers. */
function DragAnnouncement() {
  const dragged = useSidebar((state) => state.dragged);
  const place = useSidebar((state) => state.dropPlace);
  const outcome = useSidebar((state) => state.dropOutcome);
  const title = usePage(dragged?.pageId)?.title || 'Untitled';
  const hint = dragged ? `Moving ${title}. Arrow keys choose a place, Space drops, Escape cancels.` : outcome;
  return (
    <VisuallyHidden>
      <span role="status" aria-live="assertive">
        {place ? describePlace(place) : hint}
      </span>
    </VisuallyHidden>
  );
}

interface PageDraggingProps {
  area: HTMLElement;
  /** What the pointer or a key did last in the area while this code was loading. */
  lastEvent: RefObject<Event | null>;
}

function Grips({ area, lastEvent }: PageDraggingProps) {
  const draggable = useInstance((manager) => new Draggable({ id: 'page', register: false }, manager));
  useEffect(() => {
    const release = dragPressed(draggable, area, '[data-row]:has([data-grip])', '[data-grip]');
    area.addEventListener('scroll', followScroll);

    // A finger comes near and presses in the same moment: a grip that is still held starts its drag now.
    const missed = lastEvent.current;
    const grip = missed?.target instanceof Element ? missed.target.closest('[data-grip]') : null;
    if (missed instanceof PointerEvent && missed.type === 'pointerdown') {
      grip?.dispatchEvent(new PointerEvent(missed.type, missed));
    }
    if (missed instanceof KeyboardEvent && document.activeElement === missed.target) {
      grip?.dispatchEvent(new KeyboardEvent(missed.type, missed));
    }
    return () => {
      release();
      area.removeEventListener('scroll', followScroll);
    };
  }, [area, draggable, lastEvent]);
  return null;
}

/** Drags the pages in an area by pointer, finger or keys. */
export function PageDragging({ area, lastEvent }: PageDraggingProps) {
  return (
    <DragDropProvider
      sensors={HANDLE_SENSORS}
      plugins={PLUGINS}
      onDragStart={(event) => handleSidebarDragStart(event, area)}
      onDragMove={(event, manager) => handleSidebarDragMove(event, manager, area)}
      onDragEnd={handleSidebarDragEnd}
    >
      <Grips area={area} lastEvent={lastEvent} />
      <DragAnnouncement />
      <DragOverlay dropAnimation={null}>
        <SidebarDragOverlay />
      </DragOverlay>
    </DragDropProvider>
  );
}
