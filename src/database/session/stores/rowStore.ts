import { dequal } from 'dequal';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { DatabaseRow, PropertyValue, RowProperties } from '../../../shared/databaseTypes';
import { isSameList } from '../../../shared/objects';
import type { EditOrigin } from '../../../shared/records';
import { markCellUpdateFailed, markCellUpdatePending } from '../../engine/rows/cellState';
import type { RowPositionUpdate } from '../rows/rowOrder';

/**
 * A cell whose newest value the server does not have. Each change of it has an id, and keeps that when it is sent again.
 * `origin` says what it was made from.
 */
export type CellEdit = { id: string; value: PropertyValue; origin?: EditOrigin } & (
  | { state: 'pending' }
  /** The value that could not be saved is kept, so that it can be sent again. */
  | { state: 'failed'; message: string }
);

type RowEdits = Readonly<Record<string, CellEdit>>;

interface RowState {
  /** As the server has them. */
  rows: ReadonlyMap<string, DatabaseRow>;
  order: readonly string[];
  /** By row, then by property. */
  edits: ReadonlyMap<string, RowEdits>;
  /** A version per property, incremented when its value changes in any row. */
  columns: Readonly<Record<string, number>>;
}

/** Rows at positions that the server does not have yet. What a later move has placed anew is left to that move. */
export interface PlacedRows {
  /** Sends the positions. When that fails, the rows go back and the error is passed on. */
  save(store: (positions: readonly RowPositionUpdate[]) => Promise<void>): Promise<void>;
  /** Puts the rows back. */
  undo(): void;
}

/**
 * The loaded rows of a database. Unsaved values are kept apart from the server's rows, so a refresh cannot
 * overwrite them. Unchanged rows and values keep their identity, so they are not rendered again.
 */
export interface RowStore extends StoreApi<RowState> {
  /** A row as it is shown: with its unsaved values, and their marks in `properties._uiState`. */
  getRow(rowId: string): DatabaseRow | undefined;
  getRows(): readonly DatabaseRow[];
  /** A logical timestamp for `receive`, to be read before the request is sent. */
  now(): number;
  /** Whether the server has a row. */
  isStored(rowId: string): boolean;
  /** Whether the server knew all that was done here to a row when it was asked. */
  isKnown(rowId: string, askedAt: number): boolean;
  /**
   * Takes the rows of a response of the server in its order, which is the view's if that `isSorted`, else that of their
   * positions. Local saves, additions and removals made after `askedAt` win over it. A row that it lacks goes, unless the
   * server did not know its newest values, or it is among `keptIds`.
   */
  receive(
    answer: readonly DatabaseRow[],
    options: { askedAt: number; append?: boolean; isSorted?: boolean; keptIds?: readonly string[] },
  ): void;
  /** Takes the values of a response, and leaves the rows where they are. New ones join them below `belowId`. */
  receiveInPlace(answer: readonly DatabaseRow[], options: { askedAt: number; belowId?: string }): void;
  /** Changes held rows here; each must keep its id. */
  change(rowIds: Iterable<string>, change: (row: DatabaseRow) => DatabaseRow): void;
  /** Adds rows at the end, or after a held row; known ones stay as they are. */
  add(rows: readonly DatabaseRow[], afterId?: string): void;
  /** Keeps a row that the server does not have yet, whatever it answers, until the returned function is called. */
  hold(rowId: string): () => void;
  remove(rowIds: Iterable<string>): void;
  /** Removes rows that the server still has, whatever it answers, until the returned function is called. */
  hide(rowIds: readonly string[]): () => void;
  /** Shows rows at new positions, where they stay, whatever the server answers, until these are saved. */
  place(positions: readonly RowPositionUpdate[]): PlacedRows;
  /** Marks a cell, or takes its mark away. */
  setEdit(rowId: string, propertyId: string, edit: CellEdit | null): void;
  /** Applies the stored values of a row and clears the marks of the saved cells; other unsaved cells stay as typed. */
  confirmCellUpdate(rowId: string, propertyIds: readonly string[], stored: RowProperties): void;
}

/** Structural sharing: reuses the old value objects that are equal, and the old row when nothing changed. */
function keepValues(before: DatabaseRow | undefined, after: DatabaseRow): DatabaseRow {
  if (!before || before === after) return after;
  const isStamped = after.updated_at !== undefined && after.updated_at !== null;
  if (isStamped && before.updated_at === after.updated_at && before.position === after.position) {
    // What a page keeps by itself lies in its metadata, and is shown before the server has it.
    const isSame = (key: 'properties' | 'metadata' | 'computed') => dequal(before[key], after[key]);
    if (isSame('properties') && isSame('metadata') && isSame('computed')) return before;
  }
  const properties: RowProperties = {};
  for (const [id, value] of Object.entries(after.properties)) {
    const earlier = before.properties[id];
    properties[id] = dequal(earlier, value) ? earlier : value;
  }
  const kept = {
    ...after,
    properties,
    ...(before.computed && dequal(before.computed, after.computed) && { computed: before.computed }),
  };
  return dequal(before, kept) ? before : kept;
}

function changedColumns(before: DatabaseRow | undefined, after: DatabaseRow | undefined): string[] {
  if (before === after) return [];
  const ids = new Set([...Object.keys(before?.properties ?? {}), ...Object.keys(after?.properties ?? {})]);
  const computedIds = before?.computed === after?.computed ? [] : Object.keys(after?.computed ?? {});
  return [...[...ids].filter((id) => before?.properties[id] !== after?.properties[id]), ...computedIds];
}

/** The held rows, followed by each incoming row whose id is not among them yet. */
function mergeRowsById(held: RowState['rows'], incoming: readonly DatabaseRow[]): RowState['rows'] {
  const merged = new Map(held);
  for (const row of incoming) if (row.id && !merged.has(row.id)) merged.set(row.id, row);
  return merged;
}

/** Adds the others of `ids` to a list, each below the one that it stands below there. */
function insertBelow(list: readonly string[], ids: readonly string[]): string[] {
  const listed = new Set(list);
  const first: string[] = [];
  const below = new Map<string, string[]>();
  let added = first;
  for (const id of new Set(ids)) {
    if (listed.has(id)) {
      added = [];
      below.set(id, added);
    } else added.push(id);
  }
  return [...first, ...list.flatMap((id) => [id, ...(below.get(id) ?? [])])];
}

const byPosition = (one: DatabaseRow | undefined, other: DatabaseRow | undefined) =>
  (one?.position ?? Number.MAX_VALUE) - (other?.position ?? Number.MAX_VALUE);

export function createRowStore(rows: readonly DatabaseRow[] = []): RowStore {
  const store = createStore<RowState>(() => ({
    rows: new Map(rows.map((row) => [row.id, row])),
    order: rows.map((row) => row.id),
    edits: new Map(),
    columns: {},
  }));
  const { getState, setState } = store;
  const shown = new Map<string, { row: DatabaseRow; edits: RowEdits | undefined; result: DatabaseRow }>();
  let shownList: { state: RowState; result: readonly DatabaseRow[] } | undefined;

  let clock = 0;
  /** When a row was last saved, added or removed here, and when the order was changed. */
  const touchedAt = new Map<string, number>();
  let reorderedAt = 0;
  const heldIds = new Set<string>();
  const hiddenIds = new Set<string>();
  /** The rows whose newest position is not stored yet: the stored one, and the move that placed the row last. */
  const unsavedPlaces = new Map<string, { stored: DatabaseRow['position']; move: object }>();
  let isInOwnOrder = true;
  const touch = (rowIds: Iterable<string>) => {
    clock += 1;
    for (const id of rowIds) touchedAt.set(id, clock);
  };

  function bumpVersions(columns: RowState['columns'], ids: Iterable<string>): RowState['columns'] {
    const raised = { ...columns };
    for (const id of ids) raised[id] = (raised[id] ?? 0) + 1;
    return raised;
  }

  function replace(next: ReadonlyMap<string, DatabaseRow>, newOrder: readonly string[]): void {
    const { rows: before, order: orderBefore, columns } = getState();
    const order = isSameList(orderBefore, newOrder) ? orderBefore : newOrder;
    const changed = new Set<string>();
    let isSame = order === orderBefore && next.size === before.size;
    for (const [id, row] of next) {
      if (before.get(id) === row) continue;
      isSame = false;
      if (before.has(id)) for (const column of changedColumns(before.get(id), row)) changed.add(column);
    }
    if (isSame) return;
    setState({ rows: next, order, columns: changed.size > 0 ? bumpVersions(columns, changed) : columns });
  }

  function showPositions(updates: ReadonlyArray<Pick<DatabaseRow, 'id' | 'position'>>): void {
    if (updates.length === 0) return;
    const { rows: held, order } = getState();
    const next = new Map(held);
    for (const { id, position } of updates) {
      const row = next.get(id);
      if (row) next.set(id, { ...row, position });
    }
    touch(updates.map(({ id }) => id));
    reorderedAt = clock;
    replace(next, isInOwnOrder ? [...order].sort((one, other) => byPosition(next.get(one), next.get(other))) : order);
  }

  function getRow(rowId: string): DatabaseRow | undefined {
    const { rows: held, edits } = getState();
    const row = held.get(rowId);
    if (!row) return undefined;
    const own = edits.get(rowId);
    const known = shown.get(rowId);
    if (known?.row === row && known.edits === own) return known.result;
    const result = own ? withEdits(row, own) : row;
    shown.set(rowId, { row, edits: own, result });
    return result;
  }

  const isNewer = (rowId: string, askedAt: number) => (touchedAt.get(rowId) ?? 0) > askedAt;
  const isKnown = (rowId: string, askedAt: number) =>
    !heldIds.has(rowId) && !getState().edits.has(rowId) && !isNewer(rowId, askedAt);

  /** A row of an answer as it is to be held; nothing when it was removed here. */
  function mergeAnswered(row: DatabaseRow, askedAt: number): DatabaseRow | undefined {
    const before = getState().rows.get(row.id);
    if (!row.id || hiddenIds.has(row.id)) return undefined;
    if (isNewer(row.id, askedAt)) return before;
    let merged = before && unsavedPlaces.has(row.id) ? { ...row, position: before.position } : row;
    // While a new row is being stored, what is typed in it replaces the values that a template gives it.
    const uiState = heldIds.has(row.id) && before?.properties._uiState;
    if (uiState) merged = { ...merged, properties: { ...row.properties, _uiState: uiState } };
    return keepValues(before, merged);
  }

  function remove(rowIds: Iterable<string>): void {
    const removed = new Set(rowIds);
    const { rows: held, order, edits } = getState();
    touch(removed);
    for (const id of removed) shown.delete(id);
    if ([...removed].some((id) => edits.has(id))) {
      setState({ edits: new Map([...edits].filter(([id]) => !removed.has(id))) });
    }
    replace(
      new Map([...held].filter(([id]) => !removed.has(id))),
      order.filter((id) => !removed.has(id)),
    );
  }

  return {
    ...store,
    getRow,
    remove,
    isStored: (rowId) => !heldIds.has(rowId),
    isKnown,

    getRows() {
      const state = getState();
      if (shownList?.state !== state) {
        const result = state.order.flatMap((id) => getRow(id) ?? []);
        const isSame =
          shownList?.result.length === result.length && result.every((row, i) => row === shownList?.result[i]);
        shownList = { state, result: isSame && shownList ? shownList.result : result };
      }
      return shownList.result;
    },

    now: () => clock,

    receive(answer, { askedAt, append = false, isSorted = false, keptIds = [] }) {
      const { rows: held, order } = getState();
      const next = new Map(append ? held : []);
      const answered = append ? [...order] : [];
      for (const row of answer) {
        const merged = next.has(row.id) ? undefined : mergeAnswered(row, askedAt);
        if (!merged) continue;
        next.set(row.id, merged);
        answered.push(row.id);
      }
      for (const [id, row] of held)
        if (!next.has(id) && (keptIds.includes(id) || !isKnown(id, askedAt))) next.set(id, row);
      // What stays goes on standing below the row that it stood below.
      const newOrder = insertBelow(
        answered,
        order.filter((id) => next.has(id)),
      );
      isInOwnOrder = !isSorted;
      if (isInOwnOrder && (reorderedAt > askedAt || unsavedPlaces.size > 0))
        newOrder.sort((one, other) => byPosition(next.get(one), next.get(other)));
      replace(next, newOrder);
    },

    receiveInPlace(answer, { askedAt, belowId }) {
      const { rows: held, order } = getState();
      const next = new Map(held);
      for (const row of answer) {
        const merged = (held.has(row.id) || belowId !== undefined) && mergeAnswered(row, askedAt);
        if (merged) next.set(row.id, merged);
      }
      const place = belowId === undefined ? order.length : order.indexOf(belowId) + 1;
      const above = new Set(order.slice(0, place));
      const others = answer.flatMap(({ id }) => (next.has(id) && !above.has(id) ? [id] : []));
      replace(next, [...above, ...insertBelow(order.slice(place), others)]);
    },

    change(rowIds, change) {
      const { rows: held, order } = getState();
      const next = new Map(held);
      const ids = [...rowIds];
      for (const id of ids) {
        const row = next.get(id);
        if (row) next.set(id, keepValues(row, change(row)));
      }
      touch(ids);
      replace(next, order);
    },

    add(added, afterId) {
      const { rows: held, order } = getState();
      const merged = mergeRowsById(held, added);
      const freshIds = [...merged.keys()].slice(held.size);
      touch(freshIds);
      const place = afterId === undefined ? order.length : order.indexOf(afterId) + 1;
      replace(merged, order.toSpliced(place, 0, ...freshIds));
    },

    hold(rowId) {
      heldIds.add(rowId);
      return () => heldIds.delete(rowId);
    },

    hide(rowIds) {
      remove(rowIds);
      for (const id of rowIds) hiddenIds.add(id);
      return () => {
        for (const id of rowIds) hiddenIds.delete(id);
        touch(rowIds);
      };
    },

    place(updates) {
      const move = {};
      const { rows: held } = getState();
      for (const { id } of updates) {
        const { stored } = unsavedPlaces.get(id) ?? { stored: held.get(id)?.position };
        unsavedPlaces.set(id, { stored, move });
      }
      showPositions(updates);
      const ownUpdates = () => updates.filter(({ id }) => unsavedPlaces.get(id)?.move === move);
      const undo = () => {
        const stored = ownUpdates().map(({ id }) => ({ id, position: unsavedPlaces.get(id)?.stored }));
        for (const { id } of stored) unsavedPlaces.delete(id);
        showPositions(stored);
      };
      return {
        undo,
        async save(store) {
          const sent = ownUpdates();
          if (sent.length === 0) return;
          try {
            await store(sent);
          } catch (error) {
            undo();
            throw error;
          }
          for (const { id, position } of sent) {
            const place = unsavedPlaces.get(id);
            if (place?.move === move) unsavedPlaces.delete(id);
            else if (place) place.stored = position;
          }
          // Answers that were asked for before this moment may still lack the positions.
          touch(sent.map(({ id }) => id));
          reorderedAt = clock;
        },
      };
    },

    setEdit(rowId, propertyId, edit) {
      const { edits, columns } = getState();
      const { [propertyId]: before, ...others } = edits.get(rowId) ?? {};
      if ((before ?? null) === edit) return;
      const next = new Map(edits);
      const own = edit ? { ...others, [propertyId]: edit } : others;
      if (Object.keys(own).length > 0) next.set(rowId, own);
      else next.delete(rowId);
      setState({ edits: next, columns: bumpVersions(columns, [propertyId]) });
    },

    confirmCellUpdate(rowId, propertyIds, stored) {
      const { rows: held, edits, columns } = getState();
      const row = held.get(rowId);
      const own = Object.entries(edits.get(rowId) ?? {}).filter(([id]) => !propertyIds.includes(id));
      const nextEdits = new Map(edits);
      if (own.length > 0) nextEdits.set(rowId, Object.fromEntries(own));
      else nextEdits.delete(rowId);
      touch([rowId]);
      if (!row) {
        setState({ edits: nextEdits });
        return;
      }
      const { _uiState } = row.properties;
      const properties = { ...stored, ...(_uiState !== undefined && { _uiState }) };
      const next = keepValues(row, { ...row, properties });
      const changed = new Set([...changedColumns(row, next), ...propertyIds]);
      setState({ rows: new Map(held).set(rowId, next), edits: nextEdits, columns: bumpVersions(columns, changed) });
    },
  };
}

function withEdits(row: DatabaseRow, edits: RowEdits): DatabaseRow {
  let [result = row] = [row];
  for (const [propertyId, edit] of Object.entries(edits)) {
    if (edit.state === 'pending') {
      [result = row] = markCellUpdatePending([result], row.id, propertyId, edit.value);
    } else {
      // What was typed stays readable until it is saved or replaced.
      const typed = { ...result, properties: { ...result.properties, [propertyId]: edit.value } };
      [result = row] = markCellUpdateFailed([typed], row.id, propertyId, edit.message);
    }
  }
  return result;
}
