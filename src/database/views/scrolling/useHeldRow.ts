import { type RefObject, use, useLayoutEffect, useRef } from 'react';
import { DatabaseSessionContext } from '../../session/session';
import { findRowToHold } from './findRowToHold';
import { scrollParentOf } from './scrollParentOf';

interface HeldRow {
  id: string;
  element: HTMLElement;
  /** Where it stood on the screen before the others moved. */
  top: number;
}

function holdRow(body: HTMLElement, nextIds: readonly string[]): HeldRow | null {
  const { top, bottom } = scrollParentOf(body).getBoundingClientRect();
  const [start, end] = [Math.max(top, 0), Math.min(bottom, window.innerHeight)];
  const used = document.activeElement?.closest('[data-row-id]');
  // At the beginning of the list a row that comes first is to be seen, unless it would push away what somebody writes.
  if (!body.contains(used ?? null) && body.getBoundingClientRect().top >= start) return null;
  const inSight = [...body.querySelectorAll<HTMLElement>('[data-row-id]')].flatMap((element): HeldRow[] => {
    const place = element.getBoundingClientRect();
    const id = element.dataset.rowId;
    return id && place.bottom > start && place.top < end ? [{ id, element, top: place.top }] : [];
  });
  const heldId = findRowToHold(
    inSight.map(({ id }) => id),
    nextIds,
    inSight.find(({ element }) => (used ? element === used : element.matches(':hover')))?.id,
  );
  return inSight.find(({ id }) => id === heldId) ?? null;
}

/**
 * Keeps the rows in sight where they are on the screen when others above them come or go: the mouse may be on its way to
 * one. The row that is held must stay in the document until it has its place again.
 */
export function useHeldRow(body: RefObject<HTMLElement | null>, isOn: boolean): RefObject<HeldRow | null> {
  const session = use(DatabaseSessionContext);
  const held = useRef<HeldRow | null>(null);

  useLayoutEffect(() => {
    if (!isOn || !session) return;
    const { display, rows, paging } = session;
    let { order } = rows.getState();
    // Called before the change is drawn.
    return display.subscribe(({ entries }, before) => {
      const earlier = order;
      order = rows.getState().order;
      // Another filter, sort or search begins another list.
      if (order === earlier || entries === before.entries || paging.getState().isOutdated) return;
      if (body.current && !held.current) {
        held.current = holdRow(
          body.current,
          entries.map(({ id }) => id),
        );
      }
    });
  }, [session, body, isOn]);

  useLayoutEffect(() => {
    if (!held.current || !body.current) return;
    const { element, top } = held.current;
    held.current = null;
    const shift = element.isConnected ? element.getBoundingClientRect().top - top : 0;
    if (Math.abs(shift) >= 1) scrollParentOf(body.current).scrollTop += shift;
  });

  return held;
}
