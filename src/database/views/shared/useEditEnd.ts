import { type RefObject, useLayoutEffect } from 'react';
import { TEXT_FIELD } from '../../../kit/hand/keyOwner';
import { useDatabaseSession } from '../../session/session';
import { type CellId, isSameCell } from '../../session/stores/editStore';

/**
 * Ends the edit of a cell in `place` that has no field to report it, such as a select or a relation, once another is clicked
 * or the place is left: an edited row stays where it is, whatever the view asks for. A single cell is a place only while it
 * is edited; `cellOf` tells several apart.
 */
export function useEditEnd(
  place: RefObject<HTMLElement | null> | null,
  cellOf?: (target: Element) => CellId | null,
): void {
  const { edit, actions } = useDatabaseSession();
  // The next cell takes the focus as soon as it is drawn, and must not be taken for the end of its own edit.
  useLayoutEffect(() => {
    if (!place) return;
    const leave = ({ type, target, defaultPrevented }: Event) => {
      // The second press of a double click is ignored, and the field that the first one has opened keeps the focus.
      if (defaultPrevented && document.activeElement?.matches(TEXT_FIELD)) return;
      const { cell, isPassing } = edit.getState();
      if (!cell || !isPassing || !(target instanceof Element)) return;
      // Another cell counts once it is clicked: the rows must not move while the button is down.
      const isInside = place.current?.contains(target) && (type === 'focusin' || !cellOf);
      if (isInside || isSameCell(cellOf?.(target) ?? null, cell)) return;
      // What a cell opens, such as its options, stands beside the page.
      const layer = target.closest('body > *');
      if (!layer || layer.contains(place.current)) actions.endEdit(cell.rowId, cell.propertyId);
    };
    // Before the click removes what it is on, or begins another edit.
    document.addEventListener('click', leave, true);
    document.addEventListener('focusin', leave);
    return () => {
      document.removeEventListener('click', leave, true);
      document.removeEventListener('focusin', leave);
    };
  }, [edit, actions, place, cellOf]);
}
