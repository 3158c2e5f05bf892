import { Cursor, type DragDropManager, type DragMoveEvent, Feedback, PreventSelection } from '@dnd-kit/dom';
import { DragDropProvider, useDraggable } from '@dnd-kit/react';
import { type ReactNode, useCallback, useEffect, useRef } from 'react';
import { VisuallyHidden } from '../../../kit';
import { scrollAtEdges } from '../../../kit/edgeScroll';
import { HANDLE_SENSORS } from '../../../kit/hand/dragSensors';
import { parseTableRowDragId, toTableRowDragId } from '../../session/rows/rowOrder';
import { useDatabaseSession } from '../../session/session';
import { scrollParentOf } from '../scrolling/scrollParentOf';
import styles from './table.module.css';

const PLUGINS = [Cursor, Feedback, PreventSelection];

const ROWS = 'tr[data-row-id]';
const COLUMNS = 'th[data-property-id]';
/** A table whose end is this far inside the window scrolls no further. */
const END_IN_SIGHT = 100;

export const useRowHandle = (rowId: string) => useDraggable({ id: toTableRowDragId(rowId) }).ref;
export const useColumnHandle = (propertyId: string, disabled: boolean) =>
  useDraggable({ id: propertyId, disabled }).ref;

interface Drag {
  selector: string;
  /** Where the press was. */
  from: { x: number; y: number };
  source: HTMLElement;
  target: HTMLElement | null;
  /** Where the pointer is. */
  at?: { x: number; y: number };
  endScroll?: () => void;
}

const idOf = ({ dataset }: HTMLElement): string => dataset.rowId ?? dataset.propertyId ?? '';
const nameOf = (element: HTMLElement): string =>
  (element.querySelector('.title-cell-name, [data-name]') ?? element).textContent?.trim() || 'Untitled';
const isBefore = (one: Element, other: Element) =>
  (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

const boxOf = (element: Element | null | undefined) => element?.getBoundingClientRect();
const clamp = (value: number, low = value, high = value) => Math.max(low + 2, Math.min(value, high - 2));

/**
 * Marks where the dragged row or column would land: behind the target when it moves forward, before it otherwise.
 * The names stay the first column.
 */
function mark(drag: Drag, target: HTMLElement | null): void {
  if (drag.target === target) return;
  drag.target?.removeAttribute('data-drop');
  drag.target = target;
  if (!target || target === drag.source) return;
  target.dataset.drop = target.matches('.title-header') || isBefore(drag.source, target) ? 'after' : 'before';
}

function neighborOf({ selector, source, target }: Drag, step: 1 | -1, table: Element): HTMLElement | null {
  const all = [...table.querySelectorAll<HTMLElement>(selector)];
  return all[all.indexOf(target ?? source) + step] ?? null;
}

/** What can be seen of a table: its frame, which may reach into the margins of a page, and its rows below the headings. */
function sightOf(table: Element) {
  const { left, right, top } = (table.querySelector('[data-table-frame]') ?? table).getBoundingClientRect();
  const bottom = Math.min(boxOf(table.querySelector('tbody'))?.bottom ?? window.innerHeight, window.innerHeight);
  return { left, right, top: Math.max(top, 0), rowsTop: boxOf(table.querySelector('thead'))?.bottom ?? top, bottom };
}

/** Draws the line where the dragged row or column would land, at the edge of what can be seen if that lies beyond. */
function drawLine(line: HTMLElement | null, { selector, source, target }: Drag, table: Element): void {
  if (!line) return;
  line.hidden = !target || target === source;
  if (!target) return;
  const { left, right, top, rowsTop, bottom } = sightOf(table);
  const place = target.getBoundingClientRect();
  const isBehind = target.dataset.drop === 'after';
  const isRow = selector === ROWS;
  const x = isRow ? left : clamp(isBehind ? place.right : place.left, left, right) - 1;
  const y = isRow ? clamp(isBehind ? place.bottom : place.top, rowsTop, bottom) - 1 : top;
  const origin = table.getBoundingClientRect();
  Object.assign(line.style, {
    left: `${x - origin.left}px`,
    top: `${y - origin.top}px`,
    width: `${isRow ? right - left : 2}px`,
    height: `${isRow ? 2 : bottom - top}px`,
  });
}

/** A row that was dropped at the edge may be half hidden. */
function bringIntoSight(rowId: string, table: Element): void {
  const row = table.querySelector<HTMLElement>(`${ROWS}[data-row-id="${CSS.escape(rowId)}"]`);
  if (!row) return;
  const { top, bottom } = row.getBoundingClientRect();
  const above = Math.min(top - sightOf(table).rowsTop, 0);
  scrollParentOf(row).scrollBy(0, above || Math.max(bottom - window.innerHeight, 0));
}

/**
 * Lets the rows and columns of a table change places, by pointer, finger or keys. Nothing but the dragged handle is
 * known to the drag: the place under the pointer is looked up while it moves, so a long table starts as fast as a short.
 */
export function TableDragArea({ children }: { children: ReactNode }) {
  const { selection, actions } = useDatabaseSession();
  const area = useRef<HTMLDivElement>(null);
  const line = useRef<HTMLDivElement>(null);
  const liveRegion = useRef<HTMLSpanElement>(null);
  const drag = useRef<Drag | null>(null);

  const announce = (text: string) => {
    if (liveRegion.current) liveRegion.current.textContent = text;
  };

  /** At the edges the table scrolls under a pointer that rests. */
  const markAtPointer = useCallback(() => {
    const { current } = drag;
    const table = area.current;
    if (!current || !table) return;
    if (!current.at) {
      drawLine(line.current, current, table);
      return;
    }
    const isRow = current.selector === ROWS;
    const { left, right, rowsTop, bottom } = sightOf(table);
    const all = [...table.querySelectorAll(current.selector)];
    const [first, last] = [boxOf(all[0]), boxOf(all.at(-1))];
    // Beyond the table's edge, the nearest place counts. While rows scroll, the headings lie over the first ones.
    const x = isRow ? left + 24 : clamp(clamp(current.at.x, first?.left, last?.right), left, right);
    const y = isRow
      ? clamp(current.at.y, Math.max(first?.top ?? 0, rowsTop), Math.min(last?.bottom ?? bottom, bottom))
      : current.source.getBoundingClientRect().top + 4;
    const found = document.elementFromPoint(x, y)?.closest<HTMLElement>(current.selector);
    if (found && table.contains(found)) mark(current, found);
    drawLine(line.current, current, table);
  }, []);
  const endScroll = useCallback(() => {
    document.removeEventListener('scroll', markAtPointer, true);
    drag.current?.endScroll?.();
  }, [markAtPointer]);
  useEffect(() => endScroll, [endScroll]);

  /** Rows scroll the page, up to the table's ends, and columns the table. */
  const scrollWithPointer = (current: Drag, table: HTMLElement) => {
    const frame = table.querySelector<HTMLElement>('[data-table-frame]');
    if (!frame) return undefined;
    const isSideways = current.selector === COLUMNS;
    const axis = isSideways ? 'x' : 'y';
    const isAtEnd = (isBackwards: boolean) => {
      const { top, bottom } = frame.getBoundingClientRect();
      return isBackwards ? top > END_IN_SIGHT : bottom < window.innerHeight - END_IN_SIGHT;
    };
    return scrollAtEdges(
      isSideways ? frame : scrollParentOf(frame),
      current.from[axis],
      () => (current.at ?? current.from)[axis],
      isSideways
        ? { isSideways, onScroll: markAtPointer }
        : { isAtEnd, onScroll: markAtPointer, startsAt: () => sightOf(table).rowsTop },
    );
  };

  const move = (event: DragMoveEvent, manager: DragDropManager) => {
    const { current } = drag;
    const table = area.current;
    if (!current || !table) return;
    current.at = event.to;
    if (event.to) {
      current.endScroll ??= scrollWithPointer(current, table);
      markAtPointer();
      return;
    }
    event.preventDefault();
    const step = current.selector === ROWS ? event.by?.y : event.by?.x;
    const next = step ? neighborOf(current, step > 0 ? 1 : -1, table) : null;
    if (!next) return;
    mark(current, next);
    next.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    drawLine(line.current, current, table);
    const { left, top } = next.getBoundingClientRect();
    manager.actions.move({ to: { x: left + 4, y: top + 4 }, cancelable: false, propagate: false });
    announce(next === current.source ? 'Back at its own place' : `At the place of ${nameOf(next)}`);
  };

  return (
    <DragDropProvider
      sensors={HANDLE_SENSORS}
      plugins={PLUGINS}
      onDragStart={({ operation: { source, position } }) => {
        const rowId = parseTableRowDragId(source?.id);
        const selector = rowId ? ROWS : COLUMNS;
        const element = source?.element?.closest<HTMLElement>(selector);
        if (!element) return;
        drag.current = { selector, from: position.initial, source: element, target: null };
        // For the wheel and the keys. The scrolling at the edges marks by itself, or the line would be a frame late.
        document.addEventListener('scroll', markAtPointer, true);
        element.classList.add('dragging');
        selection.setState({ draggedRowId: rowId });
        announce('Picked up. Arrow keys choose a place, Space drops, Escape cancels.');
      }}
      onDragMove={move}
      onDragEnd={({ canceled }) => {
        const { current } = drag;
        endScroll();
        drag.current = null;
        if (line.current) line.current.hidden = true;
        selection.setState({ draggedRowId: null });
        if (!current) return;
        const { source, target, selector } = current;
        mark(current, null);
        source.classList.remove('dragging');
        const isMoved = !canceled && target !== null && target !== source;
        announce(isMoved ? `Dropped at the place of ${nameOf(target)}` : 'Left at its own place');
        if (!isMoved) return;
        if (selector === ROWS) {
          void actions.reorderRows(idOf(source), idOf(target));
          requestAnimationFrame(() => area.current && bringIntoSight(idOf(source), area.current));
        } else void actions.reorderSchemaProperties(idOf(source), idOf(target));
      }}
    >
      <div ref={area} className={styles.dropArea}>
        {children}
        <div ref={line} className={styles.dropLine} hidden />
      </div>
      <VisuallyHidden>
        <span ref={liveRegion} role="status" aria-live="assertive" />
      </VisuallyHidden>
    </DragDropProvider>
  );
}
