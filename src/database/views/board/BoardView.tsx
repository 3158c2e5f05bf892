import { useMemo, useState } from 'react';
import { cx } from '../../../kit';
import { acceptsCards, buildBoardColumns } from '../../engine/layouts/board';
import { getBoardMobileLayout, getHiddenBoardColumns } from '../../engine/layouts/viewFormats';
import { useDatabaseSession } from '../../session/session';
import type { DatabaseViewProps } from '../registry';
import { useCanReorderRows } from '../shared/canReorderRows';
import cards from '../shared/cards.module.css';
import { DragArea, type Point, useDragStore } from '../shared/DragArea';
import { useDisplayedRows } from '../shared/useDisplayedRows';
import { useIsFirstPaint } from '../shared/useIsFirstPaint';
import { BoardCardContent } from './BoardCard';
import { BoardColumn } from './BoardColumn';
import { BoardColumnHeader, HiddenColumns } from './BoardColumnHeader';
import styles from './board.module.css';
import { type BoardTarget, boardMove, boardTargetAfterKey } from './boardDrop';
import { readBoardSettings } from './boardSettings';
import { QuickAdd } from './QuickAdd';
import { useBoardScroll } from './useBoardScroll';

const DRAG_DISTANCE = 5;
const FIRST_PAINT_COLUMNS = 4;

/** The gap above the first rendered card whose middle is below the pointer. */
function gapAt(column: Element, y: number): number {
  let gap = 0;
  const bottom = column.firstElementChild?.getBoundingClientRect().bottom ?? y;
  for (const slot of column.querySelectorAll<HTMLElement>('[data-index]')) {
    const { top, height } = slot.getBoundingClientRect();
    if (Math.min(y, bottom) < top + height / 2) return Number(slot.dataset.index);
    gap = Number(slot.dataset.index) + 1;
  }
  return gap;
}

/** The rows as cards in one column for each option of a status or select property. */
export function BoardView({ view: { format }, properties }: DatabaseViewProps) {
  const session = useDatabaseSession();
  const rows = useDisplayedRows();
  const canReorder = useCanReorderRows();
  const settings = useMemo(() => readBoardSettings(format, properties), [format, properties]);
  const { columns, hidden } = useMemo(() => {
    const hiddenIds = getHiddenBoardColumns(format);
    const all = buildBoardColumns(rows, settings.group, { ...format, hidden_board_columns: [] });
    return {
      columns: all.filter(({ id }) => !hiddenIds.includes(id)),
      hidden: all.filter(({ id }) => hiddenIds.includes(id)),
    };
  }, [rows, settings, format]);
  const drag = useDragStore<BoardTarget>();
  const [quickAddId, setQuickAddId] = useState<string | null>(null);
  const [drafts] = useState(() => new Map<string, string>());
  const isFirstPaint = useIsFirstPaint();
  const isPaged = getBoardMobileLayout(format) === 'paged';
  const { frame, strip, wrapper } = useBoardScroll(isPaged, drag);

  const targetAt = (_rowId: string, element: Element | null, { x, y }: Point): BoardTarget | null => {
    if (!element) return null;
    // A column reaches from its header to the bottom of the board, however short it is.
    const bodies = [...(wrapper.current?.querySelectorAll<HTMLElement>('[data-column-id]') ?? [])];
    const body = bodies.findLast((candidate) => candidate.getBoundingClientRect().left <= x);
    const columnId = body?.dataset.columnId;
    if (!body || columnId === undefined || !acceptsCards(columnId) || x > body.getBoundingClientRect().right + 12) {
      return null;
    }
    return { columnId, gap: canReorder ? gapAt(body, y) : null };
  };

  return (
    <DragArea
      store={drag}
      distance={DRAG_DISTANCE}
      targetAt={targetAt}
      targetAfterKey={(rowId, target, step) => boardTargetAfterKey(columns, rowId, target, step, canReorder)}
      describe={({ columnId, gap }) =>
        `${columns.find(({ id }) => id === columnId)?.name}${gap === null ? '' : `, position ${gap + 1}`}`
      }
      onDrop={(rowId, target) => {
        const move = boardMove(columns, rowId, target, settings.group?.property_id);
        if (move) void session.actions.moveRow(rowId, move);
      }}
      renderPreview={(rowId) => {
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
      >
        {hidden.length > 0 && <HiddenColumns columns={hidden} format={format} />}
        <section ref={strip} className={styles.strip} aria-label="Sticky board column headers">
          <div className={styles.track}>
            {columns.map((column) => (
              <BoardColumnHeader
                key={column.id}
                column={column}
                format={format}
                isStatus={settings.group?.property_type === 'status'}
                drag={drag}
                onOpenQuickAdd={() => setQuickAddId(column.id)}
              />
            ))}
          </div>
        </section>
        <section
          ref={wrapper}
          className={styles.wrapper}
          aria-label="Board columns"
          tabIndex={columns.length > 0 ? 0 : undefined}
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
                onOpenQuickAdd={() => setQuickAddId(column.id)}
                quickAdd={
                  quickAddId === column.id && (
                    <QuickAdd
                      column={column}
                      settings={settings}
                      drafts={drafts}
                      onClose={() => setQuickAddId((id) => (id === column.id ? null : id))}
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
