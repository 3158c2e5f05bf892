import { groupBy } from '../../../../src/shared/objects';
import { hasRelativeDay, possibleExportDays, writeOutDays } from './relativeDays';
import { comparableText, type TableRow } from './table';

/** What a page without a title is called, in the language of the person who exported it. */
const DEFAULT_TITLE =
  /^(?:Untitled|Unbenannt|Ohne Titel|Sans titre|Sin título|Sem título|Senza titolo|Naamloos|Без названия|無題|无标题|未命名|제목 없음)$/;

const titleOf = ({ title }: TableRow) => title.replace(/\s+/g, ' ').trim().replace(DEFAULT_TITLE, '');

/** A page's heading has the title's marks, and only its first line. */
const lettersOf = ({ title }: TableRow) => title.replace(/\n.*/s, '').replace(/[*`~\s]/g, '');

/** The columns that a CSV and the pages write alike; files, for one, are named from different folders. */
function comparableColumns(lines: readonly TableRow[], pages: readonly TableRow[]): string[] {
  const names = new Set(pages.flatMap(({ cells }) => [...cells.keys()]));
  return [...names].filter((name) => {
    const known = new Set(lines.map(({ cells }) => comparableText(cells.get(name))));
    const texts = pages.map(({ cells }) => comparableText(cells.get(name))).filter((text) => text !== '');
    return texts.filter((text) => known.has(text)).length > texts.length / 2;
  });
}

type RowKey = (row: TableRow) => string;

/** The day of the export is the one on which most of the titles with a relative day meet their other row. */
function withDaysWrittenOut(rows: readonly TableRow[], valuesOf: RowKey): RowKey | null {
  const relative = rows.filter(({ title }) => hasRelativeDay(title));
  const written = rows.filter(({ title }) => !hasRelativeDay(title));
  const keyOn = (day: number) => (row: TableRow) => `${writeOutDays(titleOf(row), day)}\n${valuesOf(row)}`;
  const known = new Set(written.map(keyOn(0)));
  let best: { key: RowKey | null; count: number } = { key: null, count: 0 };
  for (const day of relative.length > 0 ? possibleExportDays(written.map(titleOf)) : []) {
    const key = keyOn(day);
    const count = relative.filter((row) => known.has(key(row))).length;
    if (count > best.count) best = { key, count };
  }
  return best.key;
}

/**
 * The page of each line of a CSV, which has no ids. Titles can be blank, repeated, or differ between the two ("@Today"),
 * so the values count too. What matches nothing for certain stays unmatched.
 */
export function matchRows(lines: readonly TableRow[], pages: readonly TableRow[]): Map<TableRow, TableRow> {
  const columns = comparableColumns(lines, pages);
  const valuesOf = ({ cells }: TableRow) => columns.map((name) => comparableText(cells.get(name))).join('\n');
  const matched = new Map<TableRow, TableRow>();
  const [openLines, openPages] = [new Set(lines), new Set(pages)];

  const pair = (keyOf: RowKey, isCertain = (_lines: TableRow[], _pages: TableRow[]) => true) => {
    const pagesByKey = groupBy(openPages, keyOf);
    for (const [key, sameLines] of groupBy(openLines, keyOf)) {
      const samePages = pagesByKey.get(key) ?? [];
      if (!isCertain(sameLines, samePages)) continue;
      sameLines.forEach((line, at) => {
        const page = samePages[at];
        if (!page) return;
        matched.set(line, page);
        openLines.delete(line);
        openPages.delete(page);
      });
    }
  };
  const isOneEach = (sameLines: TableRow[], samePages: TableRow[]) => sameLines.length === 1 && samePages.length === 1;

  for (const title of [titleOf, lettersOf]) pair((row) => `${title(row)}\n${valuesOf(row)}`);
  const dated = withDaysWrittenOut([...openLines, ...openPages], valuesOf);
  if (dated) pair(dated);
  // Of rows with one title whose values differ between the two, a single value can tell which is which.
  for (const name of columns) pair((row) => `${titleOf(row)}\n${comparableText(row.cells.get(name))}`, isOneEach);
  for (const title of [titleOf, lettersOf]) pair(title);
  // Other languages have their own words for days and for a blank title.
  const isLoose = ({ title }: TableRow) => title === '' || title.includes('@');
  pair(
    valuesOf,
    (sameLines, samePages) =>
      sameLines.length === samePages.length && (sameLines.every(isLoose) || samePages.every(isLoose)),
  );
  return matched;
}
