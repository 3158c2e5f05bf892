import Papa from 'papaparse';
import { unescapeFormula } from '../../../../src/database/engine/transfer/spreadsheetText';
import { titleKey } from '../archive/titleKey';
import { type Cell, distinctNames, type Table } from './table';

export interface CsvTable extends Table {
  /** Whether a quote was left open or stood in the wrong place, which can run cells together. */
  isMalformed: boolean;
}

/** The first column, unless the view had moved the titles: then it is the one that names most of the rows' pages. */
function findTitleColumn(lines: readonly string[][], width: number, pageNames: readonly string[]): number {
  const keys = new Set(pageNames.map(titleKey).filter((key) => key !== ''));
  const namesMostPages = (at: number) =>
    new Set(lines.map((fields) => titleKey(fields[at] ?? '')).filter((key) => keys.has(key))).size > keys.size / 2;
  return Array.from({ length: keys.size > 0 ? width : 0 }, (_, at) => at).find(namesMostPages) ?? 0;
}

/** An exported CSV. Unlike a CSV merge it refuses nothing: all that is there is kept. */
export function readCsvTable(text: string, folder: string, pageNames: readonly string[]): CsvTable {
  const { data, errors } = Papa.parse<string[]>(text.replace(/\r?\n$/, ''), {
    delimiter: ',',
    transform: unescapeFormula,
  });
  const [heads = [], ...lines] = data;
  const width = lines.reduce((widest, fields) => Math.max(widest, fields.length), heads.length);
  const titleAt = findTitleColumn(lines, width, pageNames);
  const titleFirst = (fields: readonly string[]) => [
    fields[titleAt] ?? '',
    ...fields.filter((_, at) => at !== titleAt),
  ];
  const [titleName = 'Name', ...names] = distinctNames(
    titleFirst(Array.from({ length: width }, (_, at) => heads[at] ?? '')),
  );
  const rows = lines
    // In a table of one column, an empty line is a row without a title.
    .filter((fields) => width === 1 || fields.length > 1 || fields[0] !== '')
    .map(titleFirst)
    .map(([title = '', ...values]) => {
      const cells = new Map<string, Cell>();
      values.forEach((value, at) => {
        if (value.trim() !== '') cells.set(names[at] ?? '', { text: value.trim(), folder });
      });
      return { id: null, title: title.trim(), cells };
    });
  return { titleName, columns: new Map(names.map((name) => [name, undefined])), rows, isMalformed: errors.length > 0 };
}
