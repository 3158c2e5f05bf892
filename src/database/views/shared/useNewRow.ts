import { useEffect, useEffectEvent, useLayoutEffect } from 'react';
import { useStore } from 'zustand';
import { takeKeysFor, typeAgain } from '../../../kit/hand/typedAhead';
import type { DatabaseRow, ViewFormat } from '../../../shared/databaseTypes';
import { openReached } from '../../cells/restingFocus';
import { showsRows } from '../../engine/layouts/layouts';
import type { HiddenRows } from '../../session/rows/hiddenRows';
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
 * For a layout that can hide rows: the settings that bring a new one into sight, if they hide it, and why one is out of sight
 * that gets there with its first values, or when it gets its place.
 */
export function useRevealNewRow(
  findSettings: (row: DatabaseRow) => ViewFormat | undefined,
  findReason: HiddenRows['findReason'] = (row) => findSettings(row) && 'a hidden part of this view holds',
): void {
  const { actions, hiddenRows } = useDatabaseSession();
  const { addedId, getRow } = useAddedRow();
  const reveal = useEffectEvent(() => {
    const row = getRow();
    const settings = row && findSettings(row);
    if (settings) void actions.queueViewFormatUpdate(settings);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new row is shown once
  useLayoutEffect(() => reveal(), [addedId]);
  useEffect(() => {
    hiddenRows.findReason = findReason;
    return () => {
      hiddenRows.findReason = undefined;
    };
  });
}

/**
 * After "New", the row is in sight with the caret in its name, in every layout. A name that was filled in beforehand is
 * selected, so that typing replaces it. Where the view shows no rows, the row opens beside it.
 */
export function useNewRow(isViewDrawn: boolean): void {
  const { edit, views, actions, hiddenRows, editInputRef } = useDatabaseSession();
  const { addedId, getRow } = useAddedRow();
  const show = useEffectEvent(() => {
    const row = getRow();
    const field = editInputRef.current;
    if (row && showsRows(currentViewOf(views.getState())) && field instanceof HTMLInputElement) {
      if (!edit.getState().draft) field.select();
      openReached();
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
    hiddenRows.isDrawn = isViewDrawn;
    hiddenRows.look();
  }, [addedId, isViewDrawn]);
}
