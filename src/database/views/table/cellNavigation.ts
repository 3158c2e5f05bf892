interface TableCellId {
  rowId: string;
  propertyId: string;
}

export type NextCell = TableCellId | 'later' | 'stay' | null;

/**
 * Where a key leads from a cell, through the rows and columns that are shown: another cell, a later row than the last one,
 * "stay" when the key has no target but must not leave the table, or null when there is none.
 */
export function nextCell(
  rowIds: readonly string[],
  propertyIds: readonly string[],
  { rowId, propertyId }: TableCellId,
  { key, shiftKey }: { key: string; shiftKey: boolean },
): NextCell {
  const row = rowIds.indexOf(rowId);
  const column = propertyIds.indexOf(propertyId);
  if (row < 0 || column < 0) return null;
  const cellAt = (rowIndex: number, columnIndex: number): TableCellId | null => {
    const [foundRow, foundColumn] = [rowIds[rowIndex], propertyIds[columnIndex]];
    return foundRow !== undefined && foundColumn !== undefined ? { rowId: foundRow, propertyId: foundColumn } : null;
  };
  switch (key) {
    case 'Tab':
      if (shiftKey) return cellAt(row, column - 1) ?? cellAt(row - 1, propertyIds.length - 1) ?? 'stay';
      return cellAt(row, column + 1) ?? cellAt(row + 1, 0) ?? 'later';
    case 'ArrowUp':
      return cellAt(row - 1, column);
    case 'ArrowDown':
    case 'Enter':
      return cellAt(row + 1, column) ?? 'later';
    case 'ArrowLeft':
      return cellAt(row, column - 1);
    case 'ArrowRight':
      return cellAt(row, column + 1);
    default:
      return null;
  }
}
