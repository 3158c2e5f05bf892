import { asRecord } from '../../../shared/json';
import type { SessionStores } from '../session';

export interface RowPins {
  /** Treats a row as new, though nobody types in it. */
  add(rowId: string): void;
  /** The row of this database that somebody works in. */
  findUsedId(): string | undefined;
  /** The rows that a refresh, which brings the order `answerIds`, must leave where they stand. */
  pinnedIds(answerIds: readonly string[]): string[];
  /** The view asks for other rows, or for another order. */
  clear(): void;
  /** Calls back when a row that a refresh left standing may go to its place, until the returned function is called. */
  watch(onRelease: () => void): () => void;
}

/** Lists of choices and dialogs edit a value without being the edited cell. */
const findPopupOpener = () =>
  document.querySelector('[data-row-id] [data-property-id] [aria-haspopup][aria-expanded="true"]');

/** The buttons that add a row, and the form in which a board names a new card. */
const ADDS_ROW = '[data-adds-row], [data-column-id] form';

export const hasOpenPopup = (): boolean => findPopupOpener() !== null;

/** The second press of a double click must find the same row as the first. */
const DOUBLE_CLICK_MS = 500;
let pressedAt = Number.NEGATIVE_INFINITY;

/** A value that was ticked or chosen by mouse keeps the focus. Whoever does nothing more for this long is through with it. */
const DONE_MS = 3000;

/** A mouse that has come to rest on a row for longer than this is hardly about to click it. */
const AIM_MS = 1000;
/** On its way to a row, the mouse also crosses what lies between others. */
const TRAVEL_MS = 200;
/** Rows wait no longer than this for a mouse that never rests. */
const MAX_AIM_MS = 1500;
let aimsUntil = Number.NEGATIVE_INFINITY;

/**
 * Whether rows whose places were due to change at `dueAt` must stay where they are: an open list would be left behind,
 * beside another one, and a click that is about to come would hit another row.
 */
export function mustStayPut(dueAt: number): boolean {
  const now = performance.now();
  if (hasOpenPopup() || now - pressedAt < DOUBLE_CLICK_MS) return true;
  return now < aimsUntil && now - dueAt < MAX_AIM_MS;
}

/** Who presses this soon after rows have moved has not seen it yet. */
const REACTION_MS = 300;
let movedAt = Number.NEGATIVE_INFINITY;
/** The row that the mouse was moved to. */
let aimedId: string | undefined;

export const getAimedRowId = () => aimedId;

export function noteMovedRows(): void {
  movedAt = performance.now();
}

const rowIdOf = (target: EventTarget | null): string | undefined =>
  target instanceof Element ? target.closest<HTMLElement>('[data-row-id]')?.dataset.rowId : undefined;

/** A click on a row that has just come under a resting mouse was meant for another one. */
function dropMissedClick(press: PointerEvent): void {
  if (press.pointerType !== 'mouse' || performance.now() - movedAt > REACTION_MS) return;
  const pressedId = rowIdOf(press.target);
  if (!aimedId || !pressedId || pressedId === aimedId) return;
  const drop = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  drop(press);
  document.addEventListener('click', drop, { capture: true, once: true });
  // A press that is dragged away makes no click.
  const forget = () => setTimeout(() => document.removeEventListener('click', drop, true));
  for (const end of ['pointerup', 'pointercancel'])
    document.addEventListener(end, forget, { capture: true, once: true });
}

/** The row that somebody works in: whose value is being chosen, or that has the focus. */
export function findRowInUse(): string | undefined {
  const control = findPopupOpener() ?? document.activeElement;
  return control?.closest<HTMLElement>('[data-row-id]')?.dataset.rowId;
}

/** Whether a row is at most one place from where it was, and still next to one of its neighbors. */
function keepsNeighbor(before: readonly string[], after: readonly string[], id: string): boolean {
  const [from, to] = [before.indexOf(id), after.indexOf(id)];
  if (from < 0 || to < 0 || Math.abs(from - to) > 1) return false;
  return [-1, 1].some((step) => before[from + step] === after[to + step]);
}

/**
 * No row moves away from under somebody who fills it in. Where a filter or a sort decides on its place, the row in use
 * stays until it is left. So does a new row that the filter leaves out: it would vanish before its values are filled in.
 * Where nothing decides on its place, it is the last: there it stays until its page is left, as the last one may be
 * another, or not loaded.
 */
export function createRowPins({
  rows,
  edit,
  display,
  placesRows,
  isPlaced,
}: Pick<SessionStores, 'rows' | 'edit' | 'display'> & {
  placesRows: () => boolean;
  /** Whether the view has another place for a row than the last one, or none. */
  isPlaced: (rowId: string) => boolean;
}): RowPins {
  const newIds = new Set<string>();
  /** The new rows that are still being filled in. */
  const freshIds = new Set<string>();
  /** The new rows that the last refresh left out. */
  let filteredOut: string[] = [];
  let pinned: string[] = [];
  let pageIndex = display.getState().paging.pageIndex;
  let isDone = false;

  const add = (rowId: string) => {
    newIds.add(rowId);
    freshIds.add(rowId);
  };

  function findUsedId(): string | undefined {
    const editedId = edit.getState().cell?.rowId;
    if (editedId) return editedId;
    const rowId = findRowInUse();
    if (!rowId || (isDone && !hasOpenPopup() && !freshIds.has(rowId))) return undefined;
    return rows.getRow(rowId) && rowId;
  }

  function currentPins(): string[] {
    const { entries, paging } = display.getState();
    const ids = paging.enabled ? entries.flatMap(({ id }) => (newIds.has(id) ? id : [])) : filteredOut;
    const usedId = findUsedId();
    return usedId && placesRows() ? [...ids, usedId] : ids;
  }

  /** Says whether new rows were left whose values may keep them out of the view. Whoever adds the next one sees them all. */
  function leaveFreshRows(): boolean {
    const usedId = findUsedId();
    const isAdding = document.activeElement?.closest(ADDS_ROW) || (usedId && freshIds.has(usedId));
    if (freshIds.size === 0 || isAdding) return false;
    freshIds.clear();
    return placesRows();
  }

  return {
    add,
    findUsedId,

    pinnedIds(answerIds) {
      const answered = new Set(answerIds);
      const { edits } = rows.getState();
      for (const id of newIds) if (!freshIds.has(id) && !edits.has(id) && isPlaced(id)) newIds.delete(id);
      filteredOut = [...newIds].filter((id) => !answered.has(id));
      pinned = currentPins();
      for (const id of newIds) if (!pinned.includes(id)) newIds.delete(id);
      const { entries, paging } = display.getState();
      const isAtPageEdge = (id: string) => paging.enabled && (id === entries[0]?.id || id === entries.at(-1)?.id);
      // A row that others only pass moves along with its neighbors: held at its index, it would swap places with one.
      return pinned.filter(
        (id) => newIds.has(id) || isAtPageEdge(id) || !keepsNeighbor(rows.getState().order, answerIds, id),
      );
    },

    clear() {
      newIds.clear();
      freshIds.clear();
      filteredOut = [];
      pinned = [];
    },

    watch(onRelease) {
      const check = (hasMoved = false) => {
        const { paging } = display.getState();
        // The next page begins where the new rows of the one before stand.
        if (paging.pageIndex !== pageIndex) newIds.clear();
        pageIndex = paging.pageIndex;
        const editedId = edit.getState().cell?.rowId;
        if (editedId && asRecord(rows.getRow(editedId)?.properties._uiState).isNew === true) add(editedId);
        const hasLeft = hasMoved && leaveFreshRows();
        const current = pinned.length > 0 ? currentPins() : [];
        if (!hasLeft && pinned.every((id) => current.includes(id))) return;
        pinned = [];
        onRelease();
      };
      let timer: ReturnType<typeof setTimeout> | undefined;
      let doneTimer: ReturnType<typeof setTimeout> | undefined;
      // While the focus moves on, it is nowhere.
      const checkSoon = () => {
        clearTimeout(timer);
        timer = setTimeout(() => check(true));
      };
      const stops = [
        edit.subscribe(({ cell }, before) => {
          check();
          if (cell !== before.cell) checkSoon();
        }),
        display.subscribe(() => check()),
      ];
      document.addEventListener('focusout', checkSoon);
      const goOn = () => {
        clearTimeout(doneTimer);
        isDone = false;
      };
      const onPress = (event: PointerEvent) => {
        pressedAt = performance.now();
        goOn();
        doneTimer = setTimeout(() => {
          isDone = true;
          check();
        }, DONE_MS);
        dropMissedClick(event);
      };
      const onMove = ({ pointerType, target }: PointerEvent) => {
        if (pointerType === 'touch') return;
        aimedId = rowIdOf(target);
        aimsUntil = performance.now() + (aimedId ? AIM_MS : TRAVEL_MS);
      };
      document.addEventListener('keydown', goOn, true);
      document.addEventListener('pointerdown', onPress, true);
      document.addEventListener('pointermove', onMove, true);
      return () => {
        clearTimeout(timer);
        goOn();
        document.removeEventListener('focusout', checkSoon);
        document.removeEventListener('keydown', goOn, true);
        document.removeEventListener('pointerdown', onPress, true);
        document.removeEventListener('pointermove', onMove, true);
        for (const stop of stops) stop();
      };
    },
  };
}
