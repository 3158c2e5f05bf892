/*
 * Lets the rows of a view be dragged into a new order. The drag area turns a pointer position or a
 * key step into a target row, and a drop hands the dragged row and the target's id to
 * `reorderRows`. While reordering is allowed, an item carries its drag id in `data-drag-id`, and
 * the area reads that attribute back from the element under the pointer. Both sides share one drag
 * store through the context, so items must be rendered inside `SortableRows`.
 */
import { type ComponentProps, createContext, type ReactNode, use } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { parseTableRowDragId, toTableRowDragId } from '../../session/rows/rowOrder';
import { useDatabaseSession } from '../../session/session';
import styles from '../cards/cards.module.css';
import { RowCard } from '../cards/RowCard';
import { useCanReorderRows } from './canReorderRows';
import { DragArea, DragHandle, type DragStore } from './DragArea';

/** The row whose place the dragged one takes, and on which side of it that is. */
export interface SortTarget {
  rowId: string;
  index: number;
  side: 'before' | 'after';
}

const SortContext = createContext<DragStore<SortTarget> | null>(null);

interface SortableRowsProps {
  store: DragStore<SortTarget>;
  rows: readonly DatabaseRow[];
  /** How many rows stand side by side. */
  columnCount?: number;
  renderPreview: (row: DatabaseRow) => ReactNode;
  children: ReactNode;
}

/** Lets the `SortableViewItem`s inside change places. */
export function SortableRows({ store, rows, columnCount = 1, renderPreview, children }: SortableRowsProps) {
  const { actions } = useDatabaseSession();
  // An id that belongs to none of the rows gives -1. As `rows[-1]` is undefined, pointing at such
  // an item yields no target.
  const indexOf = (dragId: unknown) => rows.findIndex(({ id }) => id === parseTableRowDragId(dragId));
  const targetAtIndex = (dragId: string, index: number): SortTarget | null => {
    // A key step may lead outside the list: with 6 rows in 3 columns, y = 1 from index 4 asks for
    // index 7 and gets null.
    const row = rows[index];
    // Dragging from index 1 to 3 marks the side after, from 3 to 1 the side before.
    return row ? { rowId: row.id, index, side: index > indexOf(dragId) ? 'after' : 'before' } : null;
  };
  return (
    <DragArea
      store={store}
      targetAt={(id, element) => {
        const over = element?.closest('[data-drag-id]')?.getAttribute('data-drag-id');
        // In the gap between two cards the last target stays.
        return over ? targetAtIndex(id, indexOf(over)) : element && store.getState().target;
      }}
      scrollerAt={() => null}
      targetAfterKey={(id, target, { x, y }) => targetAtIndex(id, (target?.index ?? indexOf(id)) + x + y * columnCount)}
      describe={({ index }) => `Position ${index + 1} of ${rows.length}`}
      onDrop={(id, { rowId }) => void actions.reorderRows(parseTableRowDragId(id) ?? '', rowId)}
      renderPreview={(id) => {
        const row = rows[indexOf(id)];
        return row && renderPreview(row);
      }}
    >
      <SortContext value={store}>{children}</SortContext>
    </DragArea>
  );
}

/** A card or a line that can be dragged while the view shows its rows in their manual order. */
export function SortableViewItem({ row, label, className, children }: ComponentProps<typeof RowCard>) {
  const store = use(SortContext);
  if (!store) throw new Error('A sortable item needs SortableRows around it.');
  const canReorder = useCanReorderRows();
  const dragId = toTableRowDragId(row.id);
  const isDragged = useStore(store, (state) => state.id === dragId);
  // Selects one plain value, so a moving target renders only the items that gain or lose the mark.
  const side = useStore(store, ({ target }) => (target?.rowId === row.id ? target.side : undefined));
  return (
    <RowCard
      row={row}
      label={label}
      className={cx(className, isDragged && styles.dragging, isDragged && 'dragging')}
      data-drag-id={canReorder ? dragId : undefined}
      data-drop={isDragged ? undefined : side}
    >
      {children}
      {canReorder && <DragHandle label={`Reorder ${label}`} />}
    </RowCard>
  );
}
