import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { type TextNotice, useNotification } from '../../../core/notices/NotificationProvider';
import { takeKeysFor, typeAgain } from '../../../kit/typedAhead';
import type { DatabaseRow, ViewFormat } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { showsRows } from '../../engine/layouts/layouts';
import { compileFilter } from '../../engine/query/filter';
import { hiddenRowNotice } from '../../session/rows/hiddenRows';
import { mergedFilter } from '../../session/rows/rowQuery';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';

/** The row that was added last, as long as its name is open. */
function useAddedRow() {
  const { edit, rows, schema } = useDatabaseSession();
  const addedId = useStore(edit, (state) => state.addedId);
  const getRow = () => {
    const { cell } = edit.getState();
    const isNamed = cell && schema.getState().byId.get(cell.propertyId)?.property_type === 'title';
    return isNamed && cell.rowId === addedId ? rows.getRow(cell.rowId) : undefined;
  };
  return { addedId, getRow };
}

/**
 * For a layout that can hide rows: the settings that bring a new one into sight, if they hide it. One that gets out of sight
 * with its first values, or when it gets its place, is told of.
 */
export function useRevealNewRow(
  findSettings: (row: DatabaseRow) => ViewFormat | undefined,
  findNotice = (row: DatabaseRow, openRow: () => void): TextNotice | undefined =>
    findSettings(row) && hiddenRowNotice(row, 'a hidden part of this view holds', openRow),
): void {
  const { actions, edit, rows, host, views, schema } = useDatabaseSession();
  const { showNotification } = useNotification();
  const { addedId, getRow } = useAddedRow();
  const reveal = useEffectEvent(() => {
    const row = getRow();
    const settings = row && findSettings(row);
    if (settings) void actions.queueViewFormatUpdate(settings);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new row is shown once
  useLayoutEffect(() => reveal(), [addedId]);

  const arrivedIds = useStore(edit, (state) => state.arrivedIds);
  const toldIds = useRef(new Set<string>());
  const tell = useEffectEvent(() => {
    if (arrivedIds.length === 0) return;
    const isFound = compileFilter(mergedFilter(host, views), schema.getState().properties, ON_DEVICE);
    for (const row of arrivedIds.flatMap((id) => rows.getRow(id) ?? [])) {
      if (toldIds.current.has(row.id) || isFound?.(row) === false) continue;
      const notice = findNotice(row, () => actions.openRow(undefined, row));
      if (!notice) continue;
      toldIds.current.add(row.id);
      showNotification(notice);
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new row is told of once
  useEffect(() => tell(), [arrivedIds]);
}

/**
 * After "New", the row is in sight with the caret in its name, in every layout. A name that was filled in beforehand is
 * selected, so that typing replaces it. Where the view shows no rows, the row opens beside it.
 */
export function useNewRow(isViewDrawn: boolean): void {
  const { edit, views, actions, editInputRef } = useDatabaseSession();
  const { addedId, getRow } = useAddedRow();
  const show = useEffectEvent(() => {
    const row = getRow();
    const field = editInputRef.current;
    if (row && showsRows(currentViewOf(views.getState())) && field instanceof HTMLInputElement) {
      if (!edit.getState().draft) field.select();
      field.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
      void typeAgain(takeKeysFor(row.id));
    } else if (row) {
      actions.moveTo(null);
      actions.openRow(undefined, row);
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new row is shown once, and again where the view draws it
  useEffect(() => {
    // By then, the layout has drawn what it had to reveal.
    queueMicrotask(show);
  }, [addedId, isViewDrawn]);
  const arrivedIds = useStore(edit, (state) => state.arrivedIds);
  useEffect(() => {
    // The layout's own effects come first, and have told of them.
    if (isViewDrawn && arrivedIds.length > 0) edit.setState({ arrivedIds: [] });
  }, [arrivedIds, isViewDrawn, edit]);
}
