import { groupBy } from '../../../src/shared/objects';
import type { Cell, Table } from './databases/table';

export interface MarkdownPage {
  title: string | null;
  /** A row's values, from the lines under its heading. */
  cells: Map<string, Cell>;
  body: string;
}

/** The values of a column that run over several lines, by their first line, the longest first. */
type LongValues = ReadonlyMap<string, readonly string[]>;

/** The columns of a row's database. */
export type RowColumns = ReadonlyMap<string, LongValues>;

const firstLine = (text: string, start = 0) => text.slice(start).split('\n', 1)[0] ?? '';

export function rowColumnsOf({ columns, rows }: Table): RowColumns {
  const longValues = (name: string): LongValues => {
    const texts = new Set(rows.map(({ cells }) => cells.get(name)?.text.replaceAll('\r\n', '\n') ?? ''));
    return groupBy(
      [...texts].filter((text) => text.includes('\n')).sort((a, b) => b.length - a.length),
      (text) => firstLine(text),
    );
  };
  // "Due: time" is tried before "Due".
  const names = [...columns.keys()].sort((a, b) => b.length - a.length);
  return new Map(names.map((name) => [name, longValues(name)]));
}

/** The length of "Name: " at the start of the text, or 0. A column's name may have had spaces around it. */
function labelLength(text: string, name: string): number {
  const start = text.length - text.trimStart().length;
  const colon = text.startsWith(name, start) && /^ *:(?: +|(?=\n|$))/.exec(text.slice(start + name.length));
  return colon ? start + name.length + colon[0].length : 0;
}

/** Stars that are not doubled are kept: a title is not escaped, and they are more often its own. */
const plainTitle = (heading: string) =>
  heading
    .replace(/\*\*(.*?)\*\*/g, '$1')
    .replace(/\[([^\]]+)\]\(\S+\)/g, '$1')
    .trim();

/** Takes the title and a row's values off the top of a page. Only a line that names a column is a value. */
export function splitMarkdownPage(text: string, folder: string, columns: RowColumns = new Map()): MarkdownPage {
  const source = text.replace(/^\ufeff/, '').replaceAll('\r\n', '\n');
  const [heading = '', title] = /^\s*#(?: (.*))?(?:\n+|$)/.exec(source) ?? [];
  let rest = source.slice(heading.length);
  const cells = new Map<string, Cell>();
  const kept: string[] = [];
  while (columns.size > 0 && rest !== '' && !rest.startsWith('\n')) {
    const name = [...columns.keys()].find((column) => !cells.has(column) && labelLength(rest, column) > 0);
    if (name === undefined && !/^[^\n:]{1,80}: /.test(rest)) break;
    const start = name === undefined ? 0 : labelLength(rest, name);
    const longValue = columns
      .get(name ?? '')
      ?.get(firstLine(rest, start))
      ?.find((value) => rest.startsWith(value, start));
    const lineEnd = rest.indexOf('\n', start + (longValue?.length ?? 0));
    const end = lineEnd === -1 ? rest.length : lineEnd;
    if (name === undefined) kept.push(rest.slice(0, end + 1));
    else cells.set(name, { text: rest.slice(start, end).trim(), folder });
    rest = rest.slice(end + 1);
  }
  return {
    title: heading ? plainTitle(title ?? '') : null,
    cells,
    body: kept.join('') + rest,
  };
}
