export interface TableCellId {
  rowId: string;
  propertyId: string;
}

export interface NavigationKey {
  key: string;
  shiftKey?: boolean;
  /** Whether the caret stands at the start or the end of its text; both for a cell without a text. */
  isAtStart: boolean;
  isAtEnd: boolean;
}

/**
 * Where a key leads from a cell, through the rows and columns that are shown: another cell, a new row behind the last
 * one, "stay" when the key has no way to go but must not leave the table, or null when the key means something else.
 */
export function nextCell(
  rowIds: readonly string[],
  propertyIds: readonly string[],
  { rowId, propertyId }: TableCellId,
  { key, shiftKey = false, isAtStart, isAtEnd }: NavigationKey,
): TableCellId | 'new-row' | 'stay' | null {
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
      return cellAt(row, column + 1) ?? cellAt(row + 1, 0) ?? 'new-row';
    case 'ArrowUp':
      return cellAt(row - 1, column);
    case 'ArrowDown':
      return cellAt(row + 1, column) ?? 'new-row';
    case 'ArrowLeft':
      return isAtStart ? cellAt(row, column - 1) : null;
    case 'ArrowRight':
      return isAtEnd ? cellAt(row, column + 1) : null;
    default:
      return null;
  }
}
