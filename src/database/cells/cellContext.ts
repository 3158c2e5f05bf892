import type { PropertyValue } from '../../shared/databaseTypes';
import type { DatabaseTableCellProps } from '../session/cells/cellProps';

/** What each kind of cell gets: the table's side of the matter, and the typed value. */
export interface CellProps extends Omit<DatabaseTableCellProps, 'commentCount' | 'onOpenCellComments'> {
  value: PropertyValue;
  /** Names the cell for people who do not see it: "Due on Plan the trip". */
  label: string;
}
