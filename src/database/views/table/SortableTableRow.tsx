import { type CSSProperties, memo } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { getRowDataAttributes } from '../../engine/layouts/selection';
import { useDatabaseSession } from '../../session/session';
import { useRowColor } from '../shared/colorRuleStyle';
import type { DrawnColumn } from './drawnColumns';
import { TableCell } from './TableCell';

interface SortableTableRowProps {
  rowId: string;
  columns: readonly DrawnColumn[];
  /** How deep the row's group lies; null in a view without groups. */
  groupLevel: number | null;
  /** Its index among all rows, when the table is virtualized. */
  index?: number;
  /** Measures the element when rows differ in height. */
  measure?: (element: HTMLElement | null) => void;
}

/** One table row. Its cells subscribe to their own values. */
export const SortableTableRow = memo(function SortableTableRow({
  rowId,
  columns,
  groupLevel,
  index,
  measure,
}: SortableTableRowProps) {
  const { selection } = useDatabaseSession();
  const isSelected = useStore(selection, (state) => state.selectedIds.has(rowId));
  const color = useRowColor(rowId);
  const indent: CSSProperties & Record<`--${string}`, string | number> =
    groupLevel === null ? color.style : { ...color.style, '--group-level': groupLevel + 1 };
  return (
    <tr
      ref={measure}
      className={cx('notion-db-row', groupLevel !== null && 'grouped', isSelected && 'selected', color.className)}
      style={indent}
      {...getRowDataAttributes({ id: rowId })}
      data-group-level={groupLevel ?? undefined}
      data-index={index}
      // The header of the table is its first row.
      aria-rowindex={index === undefined ? undefined : index + 2}
      aria-selected={isSelected || undefined}
    >
      {columns.map((column, index) =>
        typeof column === 'number' ? (
          <td key={`after ${columns[index - 1]}`} colSpan={column} />
        ) : (
          <TableCell key={column} rowId={rowId} propertyId={column} isTitle={index === 0} />
        ),
      )}
      <td className="notion-db-empty-cell" colSpan={2} />
    </tr>
  );
});
