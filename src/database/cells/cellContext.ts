import type { PropertyValue } from '../../shared/databaseTypes';
import type { DatabaseTableCellProps } from '../session/cells/cellProps';

/** What each kind of cell gets: the host's callbacks and the parsed value. */
export interface CellProps extends Omit<DatabaseTableCellProps, 'commentCount' | 'onOpenCellComments'> {
  value: PropertyValue;
  /** The cell's accessible name: "Due on Plan the trip". */
  label: string;
}
