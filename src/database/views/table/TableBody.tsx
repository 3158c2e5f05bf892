/*
 * Draws the body of the table from one flat list in which group headers and rows follow each
 * other. The list comes from the display store, loses what lies in collapsed groups, and is then
 * drawn either whole, as a first screenful, or as the window that useVirtualRows picks. Spacer
 * rows stand in for what is not drawn, so the scroll height stays about right. Toggling a group
 * only queues a change to the view's format; the new list arrives through the views store.
 */
import { type ReactNode, useCallback, useMemo, useRef } from 'react';
import { useStore } from 'zustand';
import { scaleWithText } from '../../../kit/scaleWithText';
import { getTableRowHeight, getTableWrapCells } from '../../engine/layouts/viewFormats';
import { groupKey, readCollapsedKeys, withoutCollapsed, withRowOpen } from '../../session/rows/collapsedGroups';
import { useDatabaseSession } from '../../session/session';
import type { DisplayedEntry } from '../../session/stores/displayStore';
import { currentViewOf } from '../../session/stores/viewStore';
import { firstPaintCount, useIsFirstPaint } from '../scrolling/useIsFirstPaint';
import { useVirtualRows, VIRTUAL_FROM } from '../scrolling/useVirtualRows';
import { useRevealNewRow } from '../shared/useNewRow';
import type { DrawnColumn } from './drawnColumns';
import { GroupRow } from './GroupRow';
import { SortableTableRow } from './SortableTableRow';

/** In pixels at the usual text size; they must match the style sheet. */
const ROW_HEIGHTS = { compact: 30, medium: 36, tall: 56 };

/** The view's collapsed groups and the functions that toggle them. */
function useGroups(entries: readonly DisplayedEntry[]) {
  const { views, display, actions } = useDatabaseSession();
  // The raw stored value is selected and parsed in a memo, so the keys keep their identity until
  // that value changes. The filtered list returned below depends on that identity.
  const stored = useStore(views, (state) => currentViewOf(state)?.format?.collapsed_group_keys);
  const keys = useMemo(() => readCollapsedKeys(stored), [stored]);
  useRevealNewRow((row) => withRowOpen(display.getState().entries, keys, row.id));
  const toggle = useCallback(
    (key: string) => {
      // Read from the store at the time of the click instead of from the keys above, so this
      // callback stays the same when groups open or close.
      const before = readCollapsedKeys(currentViewOf(views.getState())?.format?.collapsed_group_keys);
      const next = before.includes(key) ? before.filter((other) => other !== key) : [...before, key];
      void actions.queueViewFormatUpdate({ collapsed_group_keys: next });
    },
    [views, actions],
  );
  const toggleAll = useCallback(
    (isCollapsed: boolean) => {
      // Taken from the full list and not from the shown one, so groups nested inside a closed
      // group are collected too.
      const all = display
        .getState()
        .entries.flatMap((entry) => (entry.kind === 'group' ? [groupKey(entry.header.groupInfo.path)] : []));
      void actions.queueViewFormatUpdate({ collapsed_group_keys: isCollapsed ? all : [] });
    },
    [display, actions],
  );
  return { shown: useMemo(() => withoutCollapsed(entries, keys), [entries, keys]), keys, toggle, toggleAll };
}

/** A wide table is drawn whole only up to this many cells. */
const MAX_CELLS = 1200;

export function TableBody({ columns, columnCount }: { columns: readonly DrawnColumn[]; columnCount: number }) {
  const { display, views, edit, selection } = useDatabaseSession();
  const body = useRef<HTMLTableSectionElement>(null);
  const entries = useStore(display, (state) => state.entries);
  const height = useStore(views, (state) => getTableRowHeight(currentViewOf(state)?.format));
  const rowHeight = scaleWithText(ROW_HEIGHTS[height]);
  const isWrapped = useStore(views, (state) => getTableWrapCells(currentViewOf(state)?.format));
  const { shown, keys, toggle, toggleAll } = useGroups(entries);

  // A row being edited or dragged stays mounted when it scrolls out of view.
  const editedId = useStore(edit, ({ cell, draft }) => (draft ?? cell)?.rowId);
  const draggedId = useStore(selection, (state) => state.draggedRowId);
  // So does the header of the group in which a row was added: the next one is added from there.
  const addedId = useStore(edit, (state) => state.addedId);
  const kept = useMemo(() => {
    const indexes = [editedId, draggedId].flatMap((id) => (id ? [shown.findIndex((entry) => entry.id === id)] : []));
    // Walks back from the added row to the nearest header above it. With group, row, row, group,
    // row and the added row at index 2, it steps over 1 and stops at 0. Without groups it runs
    // down to -1, and no header is kept.
    let header = addedId ? shown.findIndex((entry) => entry.id === addedId) : -1;
    while (header >= 0 && shown[header]?.kind !== 'group') header--;
    return header < 0 ? indexes : [...indexes, header];
  }, [shown, editedId, draggedId, addedId]);
  // A first paint draws only the top of the list, which could leave out the row being edited or
  // dragged. With such a row the shortcut is off.
  const isFirstPaint = useIsFirstPaint() && !editedId && !draggedId;
  // The threshold falls as columns are added: 20 columns allow 1200 / 20 = 60 entries, unless
  // VIRTUAL_FROM is lower still.
  const virtual = useVirtualRows({
    body,
    count: isFirstPaint ? 0 : shown.length,
    keyOf: useCallback((index: number) => shown[index]?.id ?? String(index), [shown]),
    rowHeight,
    isMeasured: isWrapped,
    kept,
    holdsPlace: true,
    threshold: Math.min(VIRTUAL_FROM, Math.floor(MAX_CELLS / columnCount)),
  });

  const screenful = firstPaintCount(rowHeight);
  // Matters only while nothing is virtualized. With 200 entries, a screenful of 30 and a row
  // height of 36, the spacer below takes 170 * 36 = 6120 pixels. A list shorter than the screenful
  // gives a negative height, for which no spacer is drawn.
  const renderedCount = isFirstPaint ? screenful : shown.length;

  const measure = virtual?.measure;
  const renderEntry = (entry: DisplayedEntry, index?: number): ReactNode => {
    if (entry.kind === 'row') {
      // Level 0 is a real level and must survive, so only a missing group becomes null.
      const level = entry.group?.level ?? null;
      return (
        <SortableTableRow
          key={entry.id}
          rowId={entry.id}
          columns={columns}
          groupLevel={level}
          index={index}
          measure={measure}
        />
      );
    }
    const key = groupKey(entry.header.groupInfo.path);
    return (
      <GroupRow
        key={entry.id}
        header={entry.header}
        groupKey={key}
        isCollapsed={keys.includes(key)}
        columnCount={columnCount}
        onToggle={toggle}
        onToggleAll={toggleAll}
      />
    );
  };

  // The key needs its prefix, because a spacer and the row after it are siblings in one list and
  // the row already uses the bare id.
  const spacer = (key: string, pixels: number) =>
    pixels > 0 && <tr key={key} aria-hidden className="notion-db-spacer" style={{ height: pixels }} />;
  return (
    <tbody ref={body}>
      {virtual
        ? virtual.rows.flatMap(({ index, gap }) => {
            // An index beyond the end of the list draws nothing, neither row nor spacer.
            const entry = shown[index];
            return entry ? [spacer(`before ${entry.id}`, gap), renderEntry(entry, index)] : [];
          })
        : shown.slice(0, renderedCount).map((entry) => renderEntry(entry))}
      {!virtual && spacer('later', (shown.length - renderedCount) * rowHeight)}
      {virtual && spacer('rest', virtual.rest)}
    </tbody>
  );
}
