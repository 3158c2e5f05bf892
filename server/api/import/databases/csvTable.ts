import Papa from 'papaparse';
import { type Cell, distinctNames, type Table } from './table';

export interface CsvTable extends Table {
  /** Whether a quote was left open or stood in the wrong place, which can run cells together. */
  isMalformed: boolean;
}

/** An exported CSV, whose first column holds the titles. Unlike a CSV merge it refuses nothing: all that is there is kept. */
export function readCsvTable(text: string, folder: string): CsvTable {
  const { data, errors } = Papa.parse<string[]>(text.replace(/\r?\n$/, ''), { delimiter: ',' });
  const [heads = [], ...lines] = data;
  const width = lines.reduce((widest, fields) => Math.max(widest, fields.length), heads.length);
  const [titleName = 'Name', ...names] = distinctNames(Array.from({ length: width }, (_, at) => heads[at] ?? ''));
  const rows = lines
    // In a table of one column, an empty line is a row without a title.
    .filter((fields) => width === 1 || fields.length > 1 || fields[0] !== '')
    .map(([title = '', ...values]) => {
      const cells = new Map<string, Cell>();
      values.forEach((value, at) => {
        if (value.trim() !== '') cells.set(names[at] ?? '', { text: value.trim(), folder });
      });
      return { id: null, title: title.trim(), cells };
    });
  return { titleName, columns: new Map(names.map((name) => [name, undefined])), rows, isMalformed: errors.length > 0 };
}
