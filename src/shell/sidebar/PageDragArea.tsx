import { AutoScroller, Cursor, Feedback, PointerActivationConstraints, PreventSelection } from '@dnd-kit/dom';
import { DragDropProvider, DragOverlay, KeyboardSensor, PointerSensor } from '@dnd-kit/react';
import { type ReactNode, useRef } from 'react';
import { VisuallyHidden } from '../../kit/VisuallyHidden';
import { usePage } from '../pages';
import styles from './PageDragArea.module.css';
import { PageSymbol } from './PageSymbol';
import { endPageDrag, followScroll, movePageDrag, startPageDrag } from './pageDrag';
import { useSidebar } from './sidebarStore';

/** Pointer travel from which on a press on a grip is a drag. */
const DRAG_DISTANCE = 8;

const SENSORS = [
  PointerSensor.configure({
    activationConstraints: () => [new PointerActivationConstraints.Distance({ value: DRAG_DISTANCE })],
  }),
  KeyboardSensor,
];
const PLUGINS = [AutoScroller, Cursor, Feedback, PreventSelection];

/** The page that hangs at the pointer. */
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

/** Tells people who don't see the list where a page would land. */
function DragNews() {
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
        {children}
      </div>
      <DragNews />
      <DragOverlay dropAnimation={null}>
        <DraggedPage />
      </DragOverlay>
    </DragDropProvider>
  );
}
