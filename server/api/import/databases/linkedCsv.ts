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

interface RowKeys {
  keys: Set<string>;
  count: number;
}

const keysOf = (table: Table, names: readonly string[]): RowKeys => ({
  keys: new Set(table.rows.map((row) => keyOf(table, row, names))),
  count: table.rows.length,
});

/** A made-up export can have hundreds of databases to compare with hundreds of views. */
const MAX_COMPARED_BYTES = 64 * 2 ** 20;

/**
 * A linked view arrives as a CSV of its own, without pages for its rows and without ids. It is taken for a view of
 * another database only when that one holds every value of it.
 */
export function csvSourceFinder(databases: readonly OutlineItem[]): (view: OutlineItem) => string | undefined {
  let columnNames: Map<OutlineItem, string[]> | undefined;
  const knownRows = new Map<string, RowKeys>();
  let comparedBytes = 0;

  function rowsOf(database: OutlineItem, names: readonly string[]): RowKeys | undefined {
    const place = JSON.stringify([database.id, names]);
    const known = knownRows.get(place);
    if (known) return known;
    if (comparedBytes > MAX_COMPARED_BYTES) return undefined;
    comparedBytes += database.csv?.size ?? 0;
    const rows = keysOf(readCsv(database), names);
    knownRows.set(place, rows);
    return rows;
  }

  return (view) => {
    const shown = readCsv(view);
    if (shown.rows.length === 0) return undefined;
    const names = namesOf(shown).sort();
    columnNames ??= new Map(databases.map((database) => [database, namesOf(readCsv(database))]));
    const { keys, count } = keysOf(shown, names);
    return databases.find((database) => {
      if (!names.every((name) => columnNames?.get(database)?.includes(name))) return false;
      const rows = rowsOf(database, names);
      return rows && rows.count >= count && [...keys].every((key) => rows.keys.has(key));
    })?.id;
  };
}
