import type { OutlineItem } from '../archive/outline';
import { readTextOrNull } from '../pageFiles';
import { readCsvTable } from './csvTable';
import { comparableText, type Table, type TableRow } from './table';

/** All values of a row by their columns' names, since each view has its own order of columns. */
function keyOf({ titleName }: Table, { title, cells }: TableRow, names: readonly string[]): string {
  return JSON.stringify(
    names.map((name) => comparableText(name === titleName ? { text: title, folder: '' } : cells.get(name))),
  );
}

const readCsv = ({ csv, folder }: OutlineItem) => readCsvTable((csv && readTextOrNull(csv)) ?? '', folder, []);

const namesOf = ({ titleName, columns }: Table) => [titleName, ...columns.keys()];

/**
 * A linked view arrives as a CSV of its own, without pages for its rows and without ids. It is taken for a view of
 * another database only when that one holds every value of it.
 */
export function csvSourceFinder(databases: readonly OutlineItem[]): (view: OutlineItem) => string | undefined {
  let columnNames: Map<OutlineItem, string[]> | undefined;
  return (view) => {
    const shown = readCsv(view);
    if (shown.rows.length === 0) return undefined;
    const names = namesOf(shown);
    columnNames ??= new Map(databases.map((database) => [database, namesOf(readCsv(database))]));
    return databases.find((database) => {
      if (!names.every((name) => columnNames?.get(database)?.includes(name))) return false;
      const table = readCsv(database);
      const rows = new Set(table.rows.map((row) => keyOf(table, row, names)));
      return table.rows.length >= shown.rows.length && shown.rows.every((row) => rows.has(keyOf(shown, row, names)));
    })?.id;
  };
}
