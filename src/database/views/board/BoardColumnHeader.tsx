/*
 * Draws the heading of a board column with its card count and actions menu, and the menu that
 * brings hidden columns back. Neither keeps the view's format itself: both read it from props and
 * queue a patch through the session's actions, and the board is then built from the changed
 * format. Callbacks to the board run before a patch that takes the pressed button away, so that
 * focus and open forms can be dealt with while the button still exists.
 */
import { Ellipsis, Eye, EyeOff, Plus } from 'lucide-react';
import type { CSSProperties } from 'react';
import { useStore } from 'zustand';
import {
  AnchoredMenu,
  cx,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  usePopover,
} from '../../../kit';
import type { ViewFormat } from '../../../shared/databaseTypes';
import { OptionPill } from '../../cells/options/OptionPill';
import type { BoardColumnInfo } from '../../engine/layouts/board';
import {
  getBoardShowCompletedGroups,
  getBoardShowEmptyGroups,
  getHiddenBoardColumns,
  toggleItem,
} from '../../engine/layouts/viewFormats';
import { getOptionTextColor } from '../../engine/values/options';
import { useDatabaseSession } from '../../session/session';
import type { DragStore } from '../dragging/DragArea';
import styles from './board.module.css';
import type { BoardTarget } from './boardDrop';
import { useHoveringCard } from './useHoveringCard';

/**
 * The column and its header both set this, so they take the same colour. A colour without a text
 * colour gives undefined, and React then leaves the custom property out.
 */
export const columnColorStyle = ({ color }: BoardColumnInfo): CSSProperties & { '--column-color'?: string } => ({
  '--column-color': getOptionTextColor(color) ?? undefined,
});

interface BoardColumnHeaderProps {
  column: BoardColumnInfo;
  format: ViewFormat;
  isStatus: boolean;
  drag: DragStore<BoardTarget>;
  onOpenQuickAdd: () => void;
  /**
   * Called before the column is added to the hidden ones.
   */
  onHide: () => void;
}

export function BoardColumnHeader({ column, format, isStatus, drag, onOpenQuickAdd, onHide }: BoardColumnHeaderProps) {
  const { actions } = useDatabaseSession();
  const isTarget = useStore(drag, (state) => state.target?.columnId === column.id);
  // Selects a boolean, so the header renders again when the answer flips and not on each step of a
  // drag.
  const isSource = useStore(drag, ({ id }) => id !== null && column.rows.some((row) => row.id === id));
  // Counts as if the carried card had been dropped: with 5 rows, a hook result of 1 shows 6 and -1
  // shows 4.
  const count = column.rows.length + useHoveringCard(column, drag);
  const menu = usePopover();
  // Stands in for an empty name in the labels of the menu and its items.
  const name = column.name || 'column';
  const showEmpty = getBoardShowEmptyGroups(format);
  const showCompleted = getBoardShowCompletedGroups(format);
  // Takes only the fields that change. Nothing waits for the result.
  const change = (patch: ViewFormat) => void actions.queueViewFormatUpdate(patch);
  return (
    <div
      className={cx(styles.header, isSource && styles.dragSource, isTarget && styles.dropTarget)}
      style={columnColorStyle(column)}
      data-column-id={column.id}
      data-column-header
    >
      <h3>{column.color ? <OptionPill name={column.name} color={column.color} /> : column.name}</h3>
      <span className={styles.count}>{count.toLocaleString('en-US')}</span>
      <button
        type="button"
        className={styles.action}
        title={`Column actions for ${name}`}
        aria-label={`Column actions for ${name}`}
        {...menu.trigger}
        aria-haspopup="menu"
      >
        <Ellipsis size={16} aria-hidden />
      </button>
      {menu.isOpen && (
        <AnchoredMenu label={`Column actions for ${name}`} placement={{ align: 'end' }} {...menu.popover}>
          <DropdownMenuItem icon={<Plus />} aria-description={`New page in ${name}`} onClick={onOpenQuickAdd}>
            New in group
          </DropdownMenuItem>
          <DropdownMenuItem
            icon={<EyeOff />}
            aria-description={`Hide ${name} column`}
            onClick={() => {
              // Must come first: it closes this column's quick-add form and hands on the focus
              // before the header disappears.
              onHide();
              // A header is drawn only for a column that is not in the hidden list, so toggling
              // its id adds it.
              change({ hidden_board_columns: toggleItem(getHiddenBoardColumns(format), column.id) });
            }}
          >
            Hide column
          </DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem onClick={() => change({ show_empty_groups: !showEmpty })}>
            {showEmpty ? 'Hide' : 'Show'} empty groups
          </DropdownMenuItem>
          {isStatus && (
            <DropdownMenuItem onClick={() => change({ show_completed_groups: !showCompleted })}>
              {showCompleted ? 'Hide' : 'Show'} completed groups
            </DropdownMenuItem>
          )}
        </AnchoredMenu>
      )}
    </div>
  );
}

interface HiddenColumnsProps {
  /**
   * The hidden columns that exist on the board now; the format may list further ids.
   */
  columns: readonly BoardColumnInfo[];
  format: ViewFormat;
  /** The last hidden column is about to be shown. */
  onShowAll: () => void;
}

/** Brings hidden columns back. */
export function HiddenColumns({ columns, format, onShowAll }: HiddenColumnsProps) {
  const { actions } = useDatabaseSession();
  // Takes the ids that stay hidden, not the one to show.
  const keepHidden = (ids: string[]) => {
    // This menu disappears once none of its columns is hidden. The test goes by `columns` because
    // the stored list can name columns that are not on the board: with `a` shown here and `a, b`
    // stored, showing `a` leaves `b` in the list, yet the button goes away.
    if (!columns.some(({ id }) => ids.includes(id))) onShowAll();
    void actions.queueViewFormatUpdate({ hidden_board_columns: ids });
  };
  const label = `${columns.length} hidden board ${columns.length === 1 ? 'column' : 'columns'}`;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger className={styles.hidden} title={label} aria-label={label}>
        <EyeOff size={14} aria-hidden />
        {columns.length}
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" aria-label="Hidden board columns" aria-labelledby={undefined}>
        <DropdownMenuLabel>Hidden columns</DropdownMenuLabel>
        {columns.map(({ id, name }) => (
          <DropdownMenuItem
            key={id}
            icon={<Eye />}
            aria-label={`Show ${name} column`}
            onClick={() => keepHidden(getHiddenBoardColumns(format).filter((other) => other !== id))}
          >
            {name}
          </DropdownMenuItem>
        ))}
        {columns.length > 1 && (
          <>
            <DropdownMenuSeparator />
            <DropdownMenuItem aria-label="Show all hidden board columns" onClick={() => keepHidden([])}>
              Show all
            </DropdownMenuItem>
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
