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

/** What tells the top of a row's page from its text. */
export interface RowColumns {
  titles: LongValues;
  columns: ReadonlyMap<string, LongValues>;
}

const NO_COLUMNS: RowColumns = { titles: new Map(), columns: new Map() };

const firstLine = (text: string) => text.split('\n', 1)[0] ?? '';

function longValuesOf(texts: readonly string[]): LongValues {
  const long = new Set(texts.filter((text) => text.includes('\n')).map((text) => text.replaceAll('\r\n', '\n')));
  return groupBy(
    [...long].sort((a, b) => b.length - a.length),
    firstLine,
  );
}

export function rowColumnsOf({ columns, rows }: Table): RowColumns {
  const valuesOf = (name: string) => longValuesOf(rows.map(({ cells }) => cells.get(name)?.text ?? ''));
  // "Due: time" is tried before "Due".
  const names = [...columns.keys()].sort((a, b) => b.length - a.length);
  return {
    titles: longValuesOf(rows.map(({ title }) => title)),
    columns: new Map(names.map((name) => [name, valuesOf(name)])),
  };
}

/** The value at the start of the text: its first line, or all lines of a known one. */
function valueAt(text: string, known: LongValues | undefined): string {
  const length = known?.get(firstLine(text))?.find((value) => text.startsWith(value))?.length ?? 0;
  return text.slice(0, length) + firstLine(text.slice(length));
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
export function splitMarkdownPage(text: string, folder: string, { titles, columns } = NO_COLUMNS): MarkdownPage {
  let rest = text.replace(/^\ufeff/, '').replaceAll('\r\n', '\n');
  const marker = /^\s*#(?: |(?=\n|$))/.exec(rest)?.[0];
  const title = marker ? valueAt(rest.slice(marker.length), titles) : null;
  if (marker) rest = rest.slice((marker + title).length).replace(/^\n+/, '');
  const cells = new Map<string, Cell>();
  const kept: string[] = [];
  /** The last value, if it can go on: with marks in it, it is not the one that the CSV knows. */
  let open: Cell | undefined;
  while (columns.size > 0 && rest !== '' && !rest.startsWith('\n')) {
    const name = [...columns.keys()].find((column) => !cells.has(column) && labelLength(rest, column) > 0);
    const start = name === undefined ? 0 : labelLength(rest, name);
    const value = valueAt(rest.slice(start), columns.get(name ?? ''));
    if (name !== undefined) {
      cells.set(name, { text: value.trim(), folder });
      open = columns.get(name)?.size ? cells.get(name) : undefined;
    } else if (/^[^\n:]{1,80}: /.test(value)) {
      kept.push(`${value}\n`);
      open = undefined;
    } else if (open) {
      open.text += `\n${value}`;
    } else {
      break;
    }
    rest = rest.slice(start + value.length + 1);
  }
  return { title: title && plainTitle(title), cells, body: kept.join('') + rest };
}
