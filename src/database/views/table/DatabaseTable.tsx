import { type CSSProperties, useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { TEXT_FIELD } from '../../../kit/hand/keyOwner';
import { useIsPhone } from '../../../kit/viewport';
import { getColumnWidth, getTableRowHeight, getTableWrapCells } from '../../engine/layouts/viewFormats';
import { getVisiblePropertyIds } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { NewPageButton } from '../NewPageButton';
import { useIsFirstPaint } from '../scrolling/useIsFirstPaint';
import { useScrollMemory } from '../scrolling/useScrollMemory';
import { openRowMenu } from '../shared/openRowMenu';
import { EditFocus } from './EditFocus';
import { TableBody } from './TableBody';
import { TableFooter } from './TableFooter';
import { TableHeader } from './TableHeader';
import styles from './table.module.css';
import { TableDragArea } from './tableDrag';
import { hoverRow, leadByKey, leaveRows, pressInTable, rowIdOf, type TabRun } from './tableEvents';
import { useDrawnColumns } from './useDrawnColumns';
import { useTimedColumns } from './useTimedColumns';

/** The column of the button that adds one; the empty one behind it takes the rest. */
const ADD_WIDTH = 44;
/** Beside a table on a phone, in pixels. */
const PAGE_MARGIN = 16;

/** The columns of the current view. */
function useColumnIds(): readonly string[] {
  const { schema, views } = useDatabaseSession();
  const properties = useStore(schema, (state) => state.properties);
  const visible = useStore(views, (state) => currentViewOf(state)?.visible_properties);
  const ids = getVisiblePropertyIds(properties, { visible_properties: visible }).join('\n');
  return useMemo(() => ids.split('\n').filter(Boolean), [ids]);
}

/** On a phone the names stay in sight beside the other columns, and leave them more than half of the screen. */
function fitName(width: number, others: readonly number[], screen: number): number {
  const free = others.reduce((left, other) => left - other, screen - 2 * PAGE_MARGIN - ADD_WIDTH);
  return Math.min(width, Math.max(free, Math.round(screen * 0.42)));
}

function useColumnWidths(ids: readonly string[]): number[] {
  const { schema, views } = useDatabaseSession();
  const byId = useStore(schema, (state) => state.byId);
  const widths = useStore(views, (state) => currentViewOf(state)?.format?.column_widths);
  const timed = useTimedColumns();
  const isPhone = useIsPhone();
  const [name = 0, ...others] = ids.map((id, index) =>
    getColumnWidth(byId.get(id), { column_widths: widths }, index === 0, timed.has(id)),
  );
  return [isPhone ? fitName(name, others, window.innerWidth) : name, ...others];
}

function Columns({ ids, widths }: { ids: readonly string[]; widths: readonly number[] }) {
  return (
    <colgroup>
      {ids.map((id, index) => (
        <col key={id} data-column={id} style={{ width: widths[index] }} />
      ))}
      <col style={{ width: ADD_WIDTH }} />
      <col />
    </colgroup>
  );
}

/** How many columns begin within the window, beside the sidebar. */
function countInSight(widths: readonly number[]): number {
  const place = document.querySelector('main')?.clientWidth || window.innerWidth;
  let left = 0;
  return widths.filter((width) => {
    left += width;
    return left - width < place;
  }).length;
}

/** Tells the style sheet how far the table's head may travel. */
function useFrameHeight() {
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = frame.current;
    if (!element) return;
    const observer = new ResizeObserver(() => {
      // On the head alone: a value that the rows inherit would restyle every cell.
      element.querySelector('thead')?.style.setProperty('--frame-height', `${element.clientHeight}px`);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return frame;
}

/** The rows of a database as a table. */
export function DatabaseTable() {
  const session = useDatabaseSession();
  const { views, rows, display } = session;
  const table = useRef<HTMLTableElement>(null);
  /** What had the focus when the pointer went down. */
  const focusedBefore = useRef<Element>(null);
  const run: TabRun = useRef(null);
  const columnIds = useColumnIds();
  const widths = useColumnWidths(columnIds);
  const isWrapped = useStore(views, (state) => getTableWrapCells(currentViewOf(state)?.format));
  const [isScrolled, setScrolled] = useState(false);
  // The cells that are out of sight follow in a second render, unless the rows' height depends on them or they are
  // scrolled to.
  const isFirstPaint = useIsFirstPaint() && !isScrolled && !isWrapped;
  const paintedIds = isFirstPaint ? columnIds.slice(0, countInSight(widths)) : columnIds;
  const frameStyle: CSSProperties & Record<`--${string}`, string> = {
    '--columns-width': `${widths.reduce((sum, width) => sum + width, ADD_WIDTH)}px`,
    '--column-count': `${columnIds.length}`,
    '--name-width': `${widths[0]}px`,
  };
  const height = useStore(views, (state) => getTableRowHeight(currentViewOf(state)?.format));
  const frame = useFrameHeight();
  useScrollMemory(frame, 'table');
  const drawnColumns = useDrawnColumns(frame, columnIds, widths, isWrapped);
  const rowCount = useStore(display, (state) => state.entries.length);

  return (
    <TableDragArea>
      <div
        ref={frame}
        className={styles.frame}
        style={frameStyle}
        data-table-frame
        onScroll={isFirstPaint ? () => setScrolled(true) : undefined}
      >
        <table
          ref={table}
          className={cx(
            'notion-db-table',
            `notion-db-table-row-height-${height}`,
            isWrapped && 'notion-db-table-wrap-cells',
            styles.table,
          )}
          aria-rowcount={rowCount + 1}
          onKeyDownCapture={(event) => leadByKey(event, session, columnIds, run)}
          onKeyDown={(event) => pressInTable(event, session)}
          // Nothing appears below a finger before it has lifted, and no cell keeps this from the table.
          onMouseUp={(event) => hoverRow(event, session)}
          // Rows that scroll past below a resting pointer do not count.
          onPointerMove={(event) => event.pointerType !== 'touch' && hoverRow(event, session)}
          onFocus={(event) => event.target.matches(':focus-visible') && hoverRow(event, session)}
          onPointerLeave={(event) => leaveRows(event, session)}
          onPointerDownCapture={() => {
            focusedBefore.current = document.activeElement;
            run.current = null;
          }}
          onContextMenu={(event) => {
            // A field that one writes in keeps its own menu. For text that is selected by touch or keys, no button is pressed.
            const isWriting = event.button < 0 || event.target === focusedBefore.current;
            if (isWriting && event.target instanceof Element && event.target.matches(TEXT_FIELD)) return;
            const rowId = rowIdOf(event.target);
            const row = rowId && rows.getRow(rowId);
            if (row) openRowMenu(event, row, session);
          }}
        >
          <Columns ids={columnIds} widths={widths} />
          <TableHeader columnIds={columnIds} />
          <TableBody columns={isFirstPaint ? paintedIds : drawnColumns} columnCount={paintedIds.length} />
          <tfoot>
            <tr className="notion-db-new-row">
              <td colSpan={columnIds.length + 2}>
                <NewPageButton variant="table-row" buttonText="New page" />
              </td>
            </tr>
            {rowCount > 0 && <TableFooter columnIds={paintedIds} />}
          </tfoot>
        </table>
      </div>
      <EditFocus table={table} />
    </TableDragArea>
  );
}
