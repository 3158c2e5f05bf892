/*
 * Derives the list that a view draws from the held rows, the schema, the view settings and the
 * host. One update filters the rows by access, cuts out a page and then groups the rest; grouped
 * lists are not paged. The result goes into a store whose parts keep their old objects where they
 * are equal, so that subscribers can compare by identity. It runs at creation, and on changes of
 * the four source stores while `follow` is active. While rows are in use, changed values wait, but
 * changed settings take effect at once.
 */
import { dequal } from 'dequal';
import { createStore } from 'zustand/vanilla';
import type { DatabaseRow, GroupEntry } from '../../../shared/databaseTypes';
import { isSameList } from '../../../shared/objects';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { shownGroups, showsAllRows } from '../../engine/layouts/layouts';
import { applyGrouping } from '../../engine/query/group';
import { getRowPageSize, getRowPaginationState, paginateRows } from '../../engine/query/pagination';
import { isRowVisibleToUser, normalizeDatabaseAccessConfig } from '../../engine/rows/access';
import { SYSTEM_PROPERTY_TYPES } from '../../engine/rows/rows';
import { databaseAccessOf } from '../databaseBlock';
import type { DisplayedEntry, DisplayState, DisplayStore } from '../stores/displayStore';
import type { HostStore } from '../stores/hostStore';
import type { RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';
import type { RowsInUse } from './rowsInUse';

/** Paper has no pages to turn, but the browser stands still while it draws the rows. */
const PRINTED_ROW_COUNT = 1000;

function toEntries(rows: DatabaseRow[], groups: readonly GroupEntry[], schema: Parameters<typeof applyGrouping>[1]) {
  return applyGrouping(rows, schema, groups, ON_DEVICE).map((entry): DisplayedEntry => {
    if (!entry.isGroupHeader) {
      const meta = entry._groupMeta;
      return { kind: 'row', id: entry.id, group: meta ? { path: meta.path, level: meta.level } : null };
    }
    // The prefix keeps a header's id apart from row ids, since `keepEntries` finds earlier entries
    // by id alone: the path Open, High gives `group:Open|High`.
    return { kind: 'group', id: `group:${entry.groupInfo.path.join('|')}`, header: entry };
  });
}

/** Structural sharing: reuses the old entries that are equal, and the old list when nothing changed. */
function keepEntries(before: readonly DisplayedEntry[], after: DisplayedEntry[]): readonly DisplayedEntry[] {
  const known = new Map(before.map((entry) => [entry.id, entry]));
  const kept = after.map((entry) => {
    const earlier = known.get(entry.id);
    return earlier && dequal(earlier, entry) ? earlier : entry;
  });
  return isSameList(kept, before) ? before : kept;
}

/** Works out which rows a view shows, and only when something changes that decides it. */
export function createDisplay({
  rows,
  schema,
  views,
  host,
  inUse,
  isNativeAndroid,
}: {
  rows: RowStore;
  schema: SchemaStore;
  views: ViewStore;
  host: HostStore;
  inUse: RowsInUse;
  isNativeAndroid: boolean;
}): { display: DisplayStore; follow: () => () => void } {
  const store = createStore<DisplayState>(() => ({
    entries: [],
    accessibleIds: [],
    access: normalizeDatabaseAccessConfig(null),
    paging: getRowPaginationState(),
  }));
  // What the last run worked with. During a hold `values` stays behind, so that a later run still
  // sees the move.
  let seen: { inputs: readonly unknown[]; values: readonly unknown[] } = { inputs: [], values: [] };
  /** The rows with the values by which they have their places. */
  let placed: readonly DatabaseRow[] = [];

  function update(): void {
    const { order, columns, rows: held } = rows.getState();
    const { properties, byId } = schema.getState();
    const view = currentViewOf(views.getState());
    const hostState = host.getState();
    const groups = shownGroups(view);
    const access = databaseAccessOf(hostState, properties);
    const hasSystemGroup = groups.some(({ property_id }) => {
      const property = byId.get(property_id);
      return property && SYSTEM_PROPERTY_TYPES.has(property.property_type);
    });
    // Native Android pages even the layouts that show all rows elsewhere.
    const isPaged = groups.length === 0 && (isNativeAndroid || !showsAllRows(view));
    const { isPrinting } = views.getState();
    const inputs = [
      isPaged,
      order,
      groups.length > 0 ? properties : null,
      groups,
      view?.format?.page_size,
      isPrinting,
      views.getState().pageIndex,
      views.getState().addedIds,
      hostState.userId,
      JSON.stringify(access),
    ];
    // The values that put a row into its group, or hide it from somebody.
    const values = [
      hasSystemGroup ? held : null,
      columns[access.person_property_id ?? ''],
      ...groups.map(({ property_id }) => columns[property_id]),
    ];
    const isSame = isSameList(inputs, seen.inputs);
    const isMoved = !isSameList(values, seen.values);
    if (isSame && !isMoved) return;
    const isHeld = isMoved && inUse.isHeld();
    // Values that moved during use are taken up by a later run. If settings changed too, this run
    // goes on, but with the old values.
    if (isHeld) inUse.whenFree(update);
    if (isSame && isHeld) return;
    seen = { inputs, values: isHeld ? seen.values : values };
    // During a hold, rows placed before keep their old objects, and with them their groups and
    // visibility; rows that are new come as they are. Otherwise the map is empty and all rows are
    // current.
    const before = new Map(isHeld ? placed.map((row) => [row.id, row]) : []);
    placed = rows.getRows().map((row) => before.get(row.id) ?? row);

    const userId = hostState.userId;
    // Filtering comes before paging, so that hidden rows neither fill a page nor count in the
    // total.
    const accessible = placed.filter((row) => isRowVisibleToUser({ row, userId, config: access }));
    const shownSize = getRowPageSize({ isNativeAndroid, configuredPageSize: view?.format?.page_size });
    const { pageIndex: shownIndex, addedIds } = views.getState();
    const pageSize = isPrinting ? Math.max(shownSize, PRINTED_ROW_COUNT) : shownSize;
    const totalRows = isPaged ? accessible.length : 0;
    // Finds the larger printed page that holds the start of the shown one: index 25 at 50 rows
    // starts at row 1250, which is on printed page 1 of 1000 rows. Without printing the index
    // stays the same.
    const pageIndex = Math.floor((shownIndex * shownSize) / pageSize);
    const page = getRowPaginationState({ totalRows, pageIndex, pageSize });
    let { end } = page;
    // Rows just added right behind the page stretch it instead of falling onto the next: if it
    // ends at 50 and the next two were added, `end` becomes 52. The first other row stops this.
    while (end < totalRows && addedIds.includes(accessible[end]?.id ?? '')) end += 1;
    const paging = { ...page, end, canNext: end < totalRows };
    const shown = store.getState();
    const accessibleIds = accessible.map((row) => row.id);
    store.setState({
      entries: keepEntries(shown.entries, toEntries(paginateRows(accessible, paging), groups, properties)),
      accessibleIds: dequal(shown.accessibleIds, accessibleIds) ? shown.accessibleIds : accessibleIds,
      access: dequal(shown.access, access) ? shown.access : access,
      paging: dequal(shown.paging, paging) ? shown.paging : paging,
    });
  }

  update();
  return {
    display: store,
    /** Recomputes on every change of its inputs until the returned function is called. */
    follow() {
      // Catches up with changes made between creation and this call, which nobody was subscribed
      // to.
      update();
      const stops = [rows, schema, views, host].map((source) => source.subscribe(update));
      return () => {
        for (const stop of stops) stop();
      };
    },
  };
}
