/*
 * Lays out the board: a strip of column headers above a scrolling row of columns, all inside the
 * drag area. The displayed rows and the view's format are turned into visible and hidden columns,
 * and the same visible list feeds the headers, the columns and drag and drop, so their order
 * agrees. The component itself holds which column has its quick-add form open, while the typed
 * names live in a map outside it and outlast the board. Scrolling of strip and wrapper is tied
 * together through the refs from `useBoardScroll`.
 */
import { useMemo, useRef, useState } from 'react';
import { cx } from '../../../kit';
import { leaveFocusTo } from '../../../kit/hand/focusHandover';
import { buildBoardColumns } from '../../engine/layouts/board';
import { getBoardMobileLayout, getHiddenBoardColumns } from '../../engine/layouts/viewFormats';
import { useDatabaseSession } from '../../session/session';
import cards from '../cards/cards.module.css';
import { DragArea } from '../dragging/DragArea';
import type { DatabaseViewProps } from '../registry';
import { useIsFirstPaint } from '../scrolling/useIsFirstPaint';
import { useScrollMemory } from '../scrolling/useScrollMemory';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { useRevealNewRow } from '../shared/useNewRow';
import { BoardCardContent } from './BoardCard';
import { BoardColumn } from './BoardColumn';
import { BoardColumnHeader, HiddenColumns } from './BoardColumnHeader';
import styles from './board.module.css';
import { boardGeometry } from './boardPaging';
import { readBoardSettings } from './boardSettings';
import { keepNewCardName, newCardNames } from './newCardNames';
import { QuickAdd } from './QuickAdd';
import { useBoardScroll } from './useBoardScroll';
import { useRowDragAndDrop } from './useRowDragAndDrop';

/**
 * Columns from the fifth on get their cards after the first paint.
 */
const FIRST_PAINT_COLUMNS = 4;

/** The rows as cards in one column for each option of a status or select property. */
export function BoardView({ view: { id: viewId, format }, properties }: DatabaseViewProps) {
  const session = useDatabaseSession();
  const rows = useDisplayedRows();
  const settings = useMemo(() => readBoardSettings(format, properties), [format, properties]);
  const { columns, hidden } = useMemo(() => {
    const hiddenIds = getHiddenBoardColumns(format);
    // Built with nothing hidden, then split below, because the hidden columns are needed too:
    // their menu lists them, and a new row may have landed in one.
    const all = buildBoardColumns(rows, settings.group, { ...format, hidden_board_columns: [] });
    return {
      columns: all.filter(({ id }) => !hiddenIds.includes(id)),
      hidden: all.filter(({ id }) => hiddenIds.includes(id)),
    };
  }, [rows, settings, format]);
  // Answers with the format change that uncovers the column holding the new row, or undefined when
  // no hidden column holds it.
  useRevealNewRow((row) => {
    // Compares row objects, which works only for rows out of the same displayed list.
    const column = hidden.find(({ rows: held }) => held.includes(row));
    return column && { hidden_board_columns: getHiddenBoardColumns(format).filter((id) => id !== column.id) };
  });
  // The map is changed in place, so typing into it does not render the board again.
  const [drafts] = useState(() => newCardNames(viewId));
  /** The column that gets a new card. */
  const [adding, setAdding] = useState(() => {
    // The map is ordered by last use, so the search runs from its end. Empty names and columns
    // that are hidden or gone are passed over: after `a: 'Plan'` and then `b: ''`, the form opens
    // in `a`.
    const columnId = [...drafts.keys()].findLast((id) => drafts.get(id) && columns.some((column) => column.id === id));
    // Zero presses marks a form that was restored, which must not take the focus.
    return columnId ? { columnId, presses: 0 } : null;
  });
  const isFirstPaint = useIsFirstPaint();
  const isPaged = getBoardMobileLayout(format) === 'paged';
  const wrapper = useRef<HTMLElement>(null);
  // The property id is undefined on a board without a group, and a drop then stores no new group
  // value.
  const dragging = useRowDragAndDrop(columns, settings.group?.property_id, wrapper);
  const drag = dragging.store;
  useScrollMemory(wrapper, 'board');
  // Both refs have to be attached below, since the hook does nothing while one of the elements is
  // missing.
  const { frame, strip } = useBoardScroll(wrapper, isPaged, drag);
  const openQuickAdd = (columnId: string) => {
    // The one used last opens again when somebody comes back.
    keepNewCardName(drafts, columnId, drafts.get(columnId) ?? null);
    // The count goes up also when the form is already open. It is the form's key, so a second
    // press mounts a new one, which takes the focus and reads its text back from the drafts.
    setAdding((open) => ({ columnId, presses: (open?.presses ?? 0) + 1 }));
  };
  // Closes the form only if it is open in this column, so hiding one column leaves a form in
  // another alone.
  const closeQuickAdd = (columnId: string) => setAdding((open) => (open?.columnId === columnId ? null : open));
  // The menu that hides a column, or shows the last hidden one, goes away with its button.
  const keepFocus = () => leaveFocusTo(() => wrapper.current);

  return (
    <DragArea
      {...dragging}
      renderPreview={(rowId) => {
        // Without a row under that id no preview is drawn.
        const row = session.rows.getRow(rowId);
        return (
          row && (
            <div className={cx(cards.card, styles.card, styles.carried)}>
              <BoardCardContent row={row} settings={settings} />
            </div>
          )
        );
      }}
    >
      <div
        ref={frame}
        className={cx('notion-db-board-frame', isPaged && 'notion-db-board-frame-mobile-paged', styles.frame)}
        style={boardGeometry(columns.length)}
      >
        {hidden.length > 0 && <HiddenColumns columns={hidden} format={format} onShowAll={keepFocus} />}
        <section
          ref={strip}
          className={styles.strip}
          aria-label="Sticky board column headers"
          hidden={columns.length === 0}
        >
          <div className={styles.track}>
            {columns.map((column) => (
              <BoardColumnHeader
                key={column.id}
                column={column}
                format={format}
                isStatus={settings.group?.property_type === 'status'}
                drag={drag}
                onOpenQuickAdd={() => openQuickAdd(column.id)}
                onHide={() => {
                  // Otherwise `adding` would still name this column, and the form would be open
                  // again once the column is shown. The typed name stays in the drafts.
                  closeQuickAdd(column.id);
                  keepFocus();
                }}
              />
            ))}
          </div>
        </section>
        <section
          ref={wrapper}
          className={styles.wrapper}
          aria-label="Board columns"
          tabIndex={columns.length > 0 ? 0 : -1}
        >
          {columns.length === 0 && <p className={cards.empty}>All board columns are hidden.</p>}
          <div className={styles.track}>
            {columns.map((column, index) => (
              <BoardColumn
                isDeferred={isFirstPaint && index >= FIRST_PAINT_COLUMNS}
                key={column.id}
                column={column}
                settings={settings}
                drag={drag}
                onOpenQuickAdd={() => openQuickAdd(column.id)}
                quickAdd={
                  adding?.columnId === column.id && (
                    <QuickAdd
                      // Each press of a button for it gives it the focus.
                      key={adding.presses}
                      column={column}
                      settings={settings}
                      drafts={drafts}
                      isRestored={adding.presses === 0}
                      onClose={() => closeQuickAdd(column.id)}
                    />
                  )
                }
              />
            ))}
          </div>
        </section>
      </div>
    </DragArea>
  );
}
