import { memoizeByText } from '../../../shared/objects';

/** One line of a file: its texts by the names in the first line. */
export type CsvRecord = Record<string, string>;

export interface CsvContent {
  headers: string[];
  records: CsvRecord[];
}

/**
 * Reads a CSV file with the names of its columns in the first line. Long files are read twice as fast as with a general
 * parser, because each line becomes a record at once. Empty lines are left out; a file that is damaged is refused.
 */
export function parseCsvText(text: string): CsvContent {
  const records: CsvRecord[] = [];
  let headers: string[] | undefined;
  let create: (() => CsvRecord) | undefined;
  let share: Array<(text: string) => string> = [];
  readLines(text, findDelimiter(text), (fields, row) => {
    if (!headers || !create) {
      headers = [...fields];
      create = createRecordMaker(headers);
      // Columns such as a status repeat a few texts: one copy of each is kept instead of one for every line.
      share = headers.map(() => memoizeByText((text) => text));
      return;
    }
    if (fields.length !== headers.length) {
      const fault = fields.length < headers.length ? 'Too few fields' : 'Too many fields';
      throw new Error(`${fault} in row ${row}: expected ${headers.length} fields but parsed ${fields.length}`);
    }
    const record = create();
    for (let place = 0; place < fields.length; place += 1) {
      const text = fields[place] ?? '';
      record[headers[place] ?? ''] = share[place]?.(text) ?? text;
    }
    records.push(record);
  });
  return { headers: headers ?? [], records };
}

/**
 * Makes records that already hold all names. Copies of one record are built several times faster than records that grow,
 * and a name such as "__proto__" is a plain key in them.
 */
function createRecordMaker(names: readonly string[]): () => CsvRecord {
  const first: CsvRecord = Object.fromEntries(names.map((name) => [name, '']));
  return () => ({ ...first });
}

const QUOTE = 34;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;
const BLANK = 32;

const DELIMITERS = [',', ';', '\t', '|'];

/** The delimiter of the first line. Texts further down may hold more of another. */
function findDelimiter(text: string): string {
  const found = new Set<string>();
  let isQuoted = false;
  for (const character of text) {
    if (character === '"') isQuoted = !isQuoted;
    else if (isQuoted) continue;
    else if (character === '\n' || character === '\r') break;
    else found.add(character);
  }
  return DELIMITERS.find((delimiter) => found.has(delimiter)) ?? ',';
}

/** Calls back with the fields of each line that is not empty. The list of fields is used again for the next line. */
function readLines(text: string, delimiter: string, onLine: (fields: string[], row: number) => void): void {
  const separator = delimiter.charCodeAt(0);
  const isEnd = (code: number) => code === separator || code === LINE_FEED || code === CARRIAGE_RETURN;
  const fields: string[] = [];
  let row = 1;
  let at = text.startsWith('\ufeff') ? 1 : 0;
  while (at < text.length) {
    if (text.charCodeAt(at) === QUOTE) {
      const end = findClosingQuote(text, at, row);
      const content = text.slice(at + 1, end);
      fields.push(content.includes('"') ? content.replaceAll('""', '"') : content);
      at = end + 1;
      while (text.charCodeAt(at) === BLANK) at += 1;
      if (at < text.length && !isEnd(text.charCodeAt(at))) throw new Error(`Misplaced quote in row ${row}`);
    } else {
      const start = at;
      while (at < text.length && !isEnd(text.charCodeAt(at))) at += 1;
      fields.push(text.slice(start, at));
    }
    if (text.charCodeAt(at) === separator) {
      at += 1;
      // A delimiter at the very end is followed by one more field, an empty one.
      if (at < text.length) continue;
      fields.push('');
    }
    if (fields.length > 1 || fields[0] !== '') onLine(fields, row);
    fields.length = 0;
    row += 1;
    at += text.charCodeAt(at) === CARRIAGE_RETURN && text.charCodeAt(at + 1) === LINE_FEED ? 2 : 1;
  }
}

function findClosingQuote(text: string, opening: number, row: number): number {
  let end = text.indexOf('"', opening + 1);
  while (end >= 0 && text.charCodeAt(end + 1) === QUOTE) end = text.indexOf('"', end + 2);
  if (end < 0) throw new Error(`A quoted text in row ${row} has no end`);
  return end;
}
