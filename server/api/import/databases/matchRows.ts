import type { TableRow } from './table';

const squeeze = (text: string | undefined) => text?.replace(/\s+/g, ' ').trim() ?? '';

/** The columns that a CSV and the pages write alike; links, for one, are written from different folders. */
function comparableColumns(lines: readonly TableRow[], pages: readonly TableRow[]): string[] {
  const names = new Set(pages.flatMap(({ cells }) => [...cells.keys()]));
  return [...names].filter((name) => {
    const known = new Set(lines.map(({ cells }) => squeeze(cells.get(name)?.text)));
    const texts = pages.map(({ cells }) => squeeze(cells.get(name)?.text)).filter((text) => text !== '');
    return texts.filter((text) => known.has(text)).length > texts.length / 2;
  });
}

function groupBy(rows: Iterable<TableRow>, keyOf: (row: TableRow) => string): Map<string, TableRow[]> {
  const groups = new Map<string, TableRow[]>();
  for (const row of rows) {
    const key = keyOf(row);
    if (!groups.get(key)?.push(row)) groups.set(key, [row]);
  }
  return groups;
}

/**
 * The page of each line of a CSV, which has no ids. Titles can be blank, repeated, or differ between the two ("@Today"),
 * so the values count too. What matches nothing for certain stays unmatched.
 */
export function matchRows(lines: readonly TableRow[], pages: readonly TableRow[]): Map<TableRow, TableRow> {
  const columns = comparableColumns(lines, pages);
  const titleOf = ({ title }: TableRow) => squeeze(title).replace(/^Untitled$/, '');
  const valuesOf = ({ cells }: TableRow) => columns.map((name) => squeeze(cells.get(name)?.text)).join('\n');
  const matched = new Map<TableRow, TableRow>();
  const [openLines, openPages] = [new Set(lines), new Set(pages)];

  const pair = (keyOf: (row: TableRow) => string, isCertain = (_lines: TableRow[], _pages: TableRow[]) => true) => {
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
  pair((row) => `${titleOf(row)}\n${valuesOf(row)}`);
  pair(titleOf);
  // A title that is a date is written relative to today in one of the two, and a blank one in the exporter's language.
  const isLoose = ({ title }: TableRow) => title === '' || title.includes('@');
  pair(
    valuesOf,
    (sameLines, samePages) =>
      sameLines.length === samePages.length && (sameLines.every(isLoose) || samePages.every(isLoose)),
  );
  return matched;
}
