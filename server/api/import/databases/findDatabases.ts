/** Which items of an export are databases, which only show another one, and whose rows are whose. */
import { groupBy } from '../../../../src/shared/objects';
import type { Outline, OutlineItem } from '../archive/outline';
import { find, findAll, idOf, parsePage, textOf } from '../html/dom';
import { inlineViewId, readCollectionTable, textBesideTables } from '../html/htmlTables';
import { isHtml, readText } from '../pageFiles';
import { csvSourceFinder } from './linkedCsv';
import type { Table } from './table';

/** A place where the export shows rows. */
interface View {
  item: OutlineItem;
  tables: Table[];
  /** It stands in the text of a page. */
  isInline: boolean;
}

export interface ExportPlan extends Outline {
  childrenOf: Map<string | null, OutlineItem[]>;
  /** The HTML tables of each database. */
  databases: Map<string, Table[]>;
  /** The database that each view shows; a database shows itself. */
  databaseOfView: Map<string, string>;
  databaseOfRow: Map<string, string>;
}

function findViews({ items }: Outline): Map<string, View> {
  const views = new Map<string, View>();
  const viewOf = (item: OutlineItem) => {
    const view = views.get(item.id) ?? { item, tables: [], isInline: false };
    views.set(item.id, view);
    return view;
  };
  for (const item of [...items.values()]) {
    if (item.csv) viewOf(item);
    if (!item.page || !isHtml(item.page)) continue;
    try {
      const html = readText(item.page);
      if (!html.includes('class="collection-content')) continue;
      const page = parsePage(html);
      for (const shown of findAll(page, '.collection-content')) {
        const table = shown.tagName === 'table' ? shown : find(shown, 'table');
        if (!table) continue;
        const holdsRows = () => findAll(table, 'tr').some((row) => items.get(idOf(row))?.parentId === item.id);
        const isInline = shown !== table || (textBesideTables(page) !== '' && !holdsRows());
        const id = isInline ? inlineViewId(shown) : item.id;
        if (id === '') continue;
        // Without its subpages, an export has no file for an inline database.
        const name = textOf(find(shown, '.collection-title')).trim();
        const own = items.get(id) ?? { id, name, folder: item.folder, parentId: item.id };
        items.set(id, own);
        const view = viewOf(own);
        view.tables.push(readCollectionTable(table, item.folder));
        view.isInline ||= isInline;
      }
    } catch {
      // The page is reported when its turn comes and it fails again.
    }
  }
  return views;
}

const groupChildren = (items: Outline['items']) => groupBy(items.values(), ({ parentId }) => parentId);

const rowsOf = ({ tables }: View) => tables.flatMap(({ rows }) => rows);

/** Each view is followed by all that share a row with it, also through others: two filtered views need not overlap. */
function inOrderOfSharedRows<Entry extends { view: View }>(entries: readonly Entry[]): Set<Entry> {
  const places = entries.flatMap((entry) => rowsOf(entry.view).map(({ id }) => ({ id, entry })));
  const placesOfRow = groupBy(places, ({ id }) => id);
  placesOfRow.delete(null);
  const ordered = new Set<Entry>();
  for (const first of entries) {
    const group = new Set([first]);
    for (const entry of group) {
      ordered.add(entry);
      for (const { id } of rowsOf(entry.view)) {
        for (const place of placesOfRow.get(id) ?? []) group.add(place.entry);
        placesOfRow.delete(id);
      }
    }
  }
  return ordered;
}

/** Linked views repeat the rows of their database, and a row has only one: views that share a row are one database. */
export function findDatabases(outline: Outline): ExportPlan {
  const views = findViews(outline);
  const { items } = outline;
  const childrenOf = groupChildren(items);
  const databases: ExportPlan['databases'] = new Map();
  const databaseOfView = new Map<string, string>();
  const databaseOfRow = new Map<string, string>();

  // A file in a database's folder is a row's page, unless it is a database or a folder that stood in for a page.
  const rowPagesOf = ({ item }: View) =>
    (childrenOf.get(item.id) ?? []).filter(({ id, page }) => page && !views.has(id));
  const rowCount = ({ tables }: View) => tables[0]?.rows.length ?? 0;
  const ranked = [...views.values()]
    .map((view) => ({ view, rowPages: rowPagesOf(view) }))
    .sort((a, b) => b.rowPages.length - a.rowPages.length || rowCount(b.view) - rowCount(a.view));
  for (const { view, rowPages } of ranked) for (const { id } of rowPages) databaseOfRow.set(id, view.item.id);
  const findCsvSource = csvSourceFinder(ranked.flatMap(({ view, rowPages }) => (rowPages.length > 0 ? view.item : [])));

  for (const row of [...views.values()].flatMap(rowsOf)) {
    // A page that was exported without its database stays the page that it is.
    if (row.id && items.has(row.id) && !databaseOfRow.has(row.id)) row.id = `row:${row.id}`;
  }

  for (const { view, rowPages } of inOrderOfSharedRows(ranked)) {
    const rows = rowsOf(view);
    const findSource = () =>
      rows.map(({ id }) => databaseOfRow.get(id ?? '')).find(Boolean) ?? findCsvSource(view.item);
    const shared = rowPages.length > 0 ? undefined : findSource();
    const isInline = view.isInline || (!view.item.page && view.item.parentId !== null);
    const databaseId = shared ?? view.item.id;
    databaseOfView.set(view.item.id, databaseId);
    databases.set(databaseId, [...(databases.get(databaseId) ?? []), ...view.tables]);
    for (const { id } of rows) if (id && !databaseOfRow.has(id)) databaseOfRow.set(id, databaseId);
    // An inline view of another database becomes a block of its page, and no page of its own.
    if (shared && isInline && !childrenOf.has(view.item.id)) items.delete(view.item.id);
  }
  return { ...outline, childrenOf: groupChildren(items), databases, databaseOfView, databaseOfRow };
}
