import type { DatabaseRow, GroupedRow, GroupedRowEntry, SchemaProperty } from '../../../shared/databaseTypes';
import { firstOfTypes } from '../values/propertyLists';

type RowEntry = DatabaseRow | GroupedRowEntry;

/** Finds the element of a row. */
export function getRowSelector(rowId: string): string {
  return `[data-row-id="${rowId.replace(/["\\]/g, '\\$&')}"]`;
}

export function getRowDataAttributes(row: { id?: string } | null | undefined): { 'data-row-id'?: string } {
  return row?.id ? { 'data-row-id': row.id } : {};
}

/** The cell in which a freshly made row starts: its title. */
export function getNewRowFocus(
  rowId: string,
  schema: readonly SchemaProperty[],
): { rowId: string; propertyId: string } {
  return { rowId, propertyId: firstOfTypes(schema, ['title'])?.property_id ?? 'title' };
}

/** The rows of a list that can be checked: all but the headers of its groups. */
export function getSelectableRows(rows: readonly RowEntry[]): GroupedRow[] {
  return rows.filter(
    (row): row is GroupedRow => !('isGroupHeader' in row && row.isGroupHeader) && 'id' in row && Boolean(row.id),
  );
}

export interface RowSelectionState {
  selectableRows: GroupedRow[];
  selectableRowCount: number;
  /** How many of the rows in view are selected. */
  selectedVisibleCount: number;
  checked: boolean;
  indeterminate: boolean;
}

export function getRowSelectionState(
  selectedIds: ReadonlySet<string> | Iterable<string>,
  rows: readonly RowEntry[],
): RowSelectionState {
  const selected = selectedIds instanceof Set ? selectedIds : new Set(selectedIds);
  const selectableRows = getSelectableRows(rows);
  const visibleIds = new Set(selectableRows.map((row) => row.id));
  let selectedVisibleCount = 0;
  for (const id of visibleIds) if (selected.has(id)) selectedVisibleCount += 1;
  const checked = visibleIds.size > 0 && selectedVisibleCount === visibleIds.size;
  return {
    selectableRows,
    selectableRowCount: selectableRows.length,
    selectedVisibleCount,
    checked,
    indeterminate: selectedVisibleCount > 0 && !checked,
  };
}

/** The rows from one to the other, as a click with the shift key selects them. */
export function getRowRangeIds(rows: readonly RowEntry[], anchorId: string, clickedId: string): string[] {
  const ids = getSelectableRows(rows).map((row) => row.id);
  const anchor = ids.indexOf(anchorId);
  const clicked = ids.indexOf(clickedId);
  if (anchor < 0 || clicked < 0) return [];
  return ids.slice(Math.min(anchor, clicked), Math.max(anchor, clicked) + 1);
}
