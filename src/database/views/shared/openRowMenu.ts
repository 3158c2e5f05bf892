import type { MouseEvent } from 'react';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import type { DatabaseSession } from '../../session/session';

/** Opens the menu of a row, or that of all selected rows where it is one of several. A key asks for it as a right click does. */
export function openRowMenu(event: MouseEvent, row: DatabaseRow, { panels, selection }: DatabaseSession): void {
  event.preventDefault();
  const place = { x: event.clientX, y: event.clientY };
  const { selectedIds } = selection.getState();
  const isForAll = selectedIds.size > 1 && selectedIds.has(row.id);
  panels.setState({ rowMenu: isForAll ? null : { ...place, row }, bulkMenu: isForAll ? place : null });
}
