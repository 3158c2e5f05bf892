import type { Cell, Table } from './databases/table';

export interface MarkdownPage {
  title: string | null;
  /** A row's values, from the lines under its heading. */
  cells: Map<string, Cell>;
  body: string;
}

/** The columns of a row's database, each with those of its values that run over several lines, the longest first. */
export type RowColumns = ReadonlyMap<string, readonly string[]>;

export function rowColumnsOf({ columns, rows }: Table): RowColumns {
  const longValues = (name: string) =>
    [...new Set(rows.map(({ cells }) => cells.get(name)?.text.replaceAll('\r\n', '\n') ?? ''))]
      .filter((text) => text.includes('\n'))
      .sort((a, b) => b.length - a.length);
  // "Due: time" is tried before "Due".
  const names = [...columns.keys()].sort((a, b) => b.length - a.length);
  return new Map(names.map((name) => [name, longValues(name)]));
}

/** Takes the title and a row's values off the top of a page. Only a line that names a column is a value. */
export function splitMarkdownPage(text: string, folder: string, columns: RowColumns = new Map()): MarkdownPage {
  const source = text.replace(/^\ufeff/, '').replaceAll('\r\n', '\n');
  const [heading = '', title] = /^#(?: (.*))?(?:\n+|$)/.exec(source) ?? [];
  let rest = source.slice(heading.length);
  const cells = new Map<string, Cell>();
  const kept: string[] = [];
  while (columns.size > 0 && rest !== '' && !rest.startsWith('\n')) {
    const name = [...columns.keys()].find((column) => !cells.has(column) && rest.startsWith(`${column}: `));
    if (name === undefined && !/^[^\n:]{1,80}: /.test(rest)) break;
    const start = name === undefined ? 0 : name.length + 2;
    const longValue = columns.get(name ?? '')?.find((value) => rest.startsWith(value, start));
    const lineEnd = rest.indexOf('\n', start + (longValue?.length ?? 0));
    const end = lineEnd === -1 ? rest.length : lineEnd;
    if (name === undefined) kept.push(rest.slice(0, end + 1));
    else cells.set(name, { text: rest.slice(start, end).trim(), folder });
    rest = rest.slice(end + 1);
  }
  return {
    title: heading ? (title ?? '').replace(/\*\*(.*?)\*\*/g, '$1').trim() : null,
    cells,
    body: kept.join('') + rest,
  };
}
