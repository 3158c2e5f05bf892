/*
 * Draws one board column: a scrolling list of cards and a footer that holds either the quick-add
 * form or the button that opens it. While a card is dragged, the shared drag store tells the
 * column whether it is the target and at which gap. The drop marks and a preview of the carried
 * card, the guest, both follow from that.
 */
import { Plus } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { addsRow } from '../../cells/addsRow';
import type { BoardColumnInfo } from '../../engine/layouts/board';
import { useDatabaseSession } from '../../session/session';
import cards from '../cards/cards.module.css';
import { useEditedRowId } from '../cards/RowTitle';
import type { DragStore } from '../dragging/DragArea';
import { useScrollMemory } from '../scrolling/useScrollMemory';
import { useIndexesOf, VirtualList } from '../scrolling/VirtualList';
import { BoardCard, BoardCardContent } from './BoardCard';
import { columnColorStyle } from './BoardColumnHeader';
import styles from './board.module.css';
import { type BoardTarget, setRowGroupValue } from './boardDrop';
import type { BoardSettings } from './boardSettings';
import { useHoveringCard } from './useHoveringCard';

/**
 * The list gets one height for all cards of a column, picked by whether the settings hold any
 * badges.
 */
const CARD_HEIGHTS = { titleOnly: 46, withBadges: 110 };
/** More cards than this never fit into a column. */
const LONG_COLUMN = 15;
/**
 * One shared array, so a deferred column hands the list the same items on each render.
 */
const NO_ROWS: BoardColumnInfo['rows'] = [];

interface BoardColumnProps {
  column: BoardColumnInfo;
  settings: BoardSettings;
  drag: DragStore<BoardTarget>;
  /** It is out of sight, and gets its cards a moment later. */
  isDeferred: boolean;
  /** The quick-add form, while it is open in this column. */
  quickAdd: ReactNode;
  onOpenQuickAdd: () => void;
}

export function BoardColumn({ column, settings, drag, isDeferred, quickAdd, onOpenQuickAdd }: BoardColumnProps) {
  const { id, rows } = column;
  const list = useRef<HTMLDivElement>(null);
  useScrollMemory(list, `column ${id}`);
  // Gives null while another column is the target, so a card moving over the rest of the board
  // does not render this column again through this subscription.
  const target = useStore(drag, (state) => (state.target?.columnId === id ? state.target : null));
  const draggedId = useStore(drag, (state) => state.id);
  const kept = useIndexesOf(rows, useEditedRowId(), draggedId);
  const isSource = draggedId !== null && rows.some((row) => row.id === draggedId);
  const gap = target?.gap ?? null;
  const hovering = useHoveringCard(column, drag);
  // Looked up in the session and not in `rows`, which need not hold a card that comes from another
  // column.
  const guestRow = useDatabaseSession().rows.getRow(hovering > 0 ? (draggedId ?? '') : '');
  // The guest is drawn with this column's group value already set, so it looks as it would after
  // the drop. Without a group property there is no value to set, and no guest.
  const guest = guestRow && settings.group && (
    <div className={cx(cards.card, styles.card, styles.guest)} inert>
      <BoardCardContent row={setRowGroupValue(guestRow, settings.group.property_id, id)} settings={settings} />
    </div>
  );
  // A gap is marked on the card below it, and the gap after the last card on that card's far side.
  // With 3 rows, gap 1 gives 'before' on index 1, and gap 3 gives 'after' on index 2. A null gap
  // matches no card, so the section itself carries the mark.
  const sideOf = (index: number) => {
    if (index === gap) return 'before';
    return index === rows.length - 1 && gap === rows.length ? 'after' : undefined;
  };
  return (
    <section
      className={cx(styles.column, isSource && styles.dragSource, target && styles.dropTarget)}
      style={columnColorStyle(column)}
      aria-label={`${column.name} column`}
      data-column-id={id}
      data-drop={target && (gap === null || rows.length === 0) ? 'inside' : undefined}
    >
      <div ref={list} className={cx(styles.cards, rows.length > LONG_COLUMN && styles.long)}>
        {(gap === null || rows.length === 0) && guest}
        {rows.length === 0 && <p className={styles.empty}>{target ? 'Drop here' : 'No pages'}</p>}
        <VirtualList
          items={isDeferred ? NO_ROWS : rows}
          itemHeight={settings.badges.length > 0 ? CARD_HEIGHTS.withBadges : CARD_HEIGHTS.titleOnly}
          kept={kept}
        >
          {(row, index) => (
            <div
              className={cx(styles.slot, hovering < 0 && row.id === draggedId && styles.left)}
              data-drop={sideOf(index)}
            >
              {sideOf(index) === 'before' && guest}
              <BoardCard row={row} settings={settings} drag={drag} />
              {sideOf(index) === 'after' && guest}
            </div>
          )}
        </VirtualList>
      </div>
      <div className={styles.footer}>
        {quickAdd || (
          <button type="button" className={cards.add} data-quick-add {...addsRow} onClick={onOpenQuickAdd}>
            <Plus size={16} aria-hidden />
            {column.isNoValueColumn ? 'New ungrouped' : 'New'}
          </button>
        )}
      </div>
    </section>
  );
}
