import { compareNames, type OutlineItem } from '../archive/outline';
import { find, parsePage, textOf } from '../html/dom';
import { readRowProperties } from '../html/htmlTables';
import { type RowColumns, rowColumnsOf, splitMarkdownPage } from '../markdownPage';
import { isHtml, readTextOrNull } from '../pageFiles';
import { readCsvTable } from './csvTable';
import type { ExportPlan } from './findDatabases';
import { matchRows } from './matchRows';
import { isFilled, type Table, type TableRow } from './table';

/** Takes the other's values; an empty one does not replace what is known. */
function addCells(row: TableRow, { cells }: TableRow, isBetter: boolean): void {
  for (const [name, cell] of cells) {
    if (!row.cells.get(name)?.text || (isBetter && cell.text !== '')) row.cells.set(name, cell);
  }
}

function addColumns(table: Table, columns: Table['columns']): void {
  for (const [name, type] of columns) {
    if (name !== table.titleName) table.columns.set(name, table.columns.get(name) ?? type);
  }
}

function readRowPage({ id, name, folder, page }: OutlineItem, table: Table, columns: RowColumns): TableRow {
  // A page that cannot be read is reported when its body is wanted.
  const text = (page && readTextOrNull(page)) ?? '';
  if (!page || !isHtml(page)) {
    const { title, cells } = splitMarkdownPage(text, folder, columns);
    return { id, title: title ?? name, cells };
  }
  const bodyStart = text.indexOf('<div class="page-body"');
  const head = parsePage(bodyStart === -1 ? text : text.slice(0, bodyStart));
  const properties = readRowProperties(head, folder);
  addColumns(table, properties.columns);
  const heading = find(head, '.page-title');
  return { id, title: heading ? textOf(heading).trim() : name, cells: properties.cells };
}

/** All rows and columns of a database, from its CSV, from the tables that show it, and from its rows' pages. */
export function readTable(
  plan: ExportPlan,
  item: OutlineItem,
  report: (problem: string) => void,
): Table & { rowColumns: RowColumns } {
  const shown = plan.databases.get(item.id) ?? [];
  const csvText = item.csv && readTextOrNull(item.csv);
  if (csvText === null) report('its table could not be read');
  // Rows that no table shows follow by name.
  const children = [...(plan.childrenOf.get(item.id) ?? [])].sort(compareNames);
  const pageNames = children.map(({ name }) => name);
  const csv = csvText ? readCsvTable(csvText, item.folder, pageNames) : undefined;
  if (csv?.isMalformed) report('its table has misplaced quotes, so some values may be in the wrong cell');
  const table: Table = { titleName: (shown[0] ?? csv)?.titleName ?? 'Name', columns: new Map(), rows: [] };
  for (const { columns } of [...shown, ...(csv ? [csv] : [])]) addColumns(table, columns);

  const known = new Map<unknown, TableRow>();
  const add = (row: TableRow) => {
    const first = known.get(row.id ?? row);
    if (first) addCells(first, row, false);
    else known.set(row.id ?? row, row);
  };
  const isOwn = (id: string | null) => id === null || plan.databaseOfRow.get(id) === item.id;
  for (const { rows } of shown) for (const row of rows) if (isOwn(row.id)) add(row);
  const rowColumns = rowColumnsOf(csv ?? table);
  let hasHtml = shown.length > 0;
  for (const child of children) {
    if (!isOwn(child.id)) continue;
    hasHtml ||= child.page !== undefined && isHtml(child.page);
    add(readRowPage(child, table, rowColumns));
  }

  const lines = csv?.rows ?? [];
  const pageOf = matchRows(lines, [...known.values()]);
  for (const [line, page] of pageOf) {
    known.delete(page.id ?? page);
    line.id = page.id;
    addCells(line, page, hasHtml);
  }
  const isBlankSomewhere = (name: string) => lines.some(({ cells }) => !isFilled(cells.get(name)));
  const blanks = new Set([...table.columns.keys()].filter(isBlankSomewhere));
  return { ...table, rows: [...lines, ...known.values()], blanks, rowColumns };
}
