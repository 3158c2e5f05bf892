import Papa from 'papaparse';
import { decodeText } from '../../../shared/decodeText';
import type { DecimalSign } from '../values/numberText';
import { unescapeFormula } from './spreadsheetText';

/** One data line of a file, keyed by header. */
export type CsvRecord = Record<string, string>;

export interface CsvContent {
  headers: string[];
  records: CsvRecord[];
  delimiter: string;
}

/** A malformed file. The message names the line and is meant for the user. */
export class CsvError extends Error {}

/** In order of preference on a tie: a comma is the most likely to be part of a heading. */
const DELIMITERS = ['\t', ';', ',', '|'];
const SAMPLE_LINES = 20;
const SAMPLE_LENGTH = 200_000;

/** A file that was put together from others can mix its line ends. */
const MIXED_LINE_ENDS = /\r(?!\n)|(?<!\r)\n/;

function parseLines(text: string, delimiter: string, options: { preview?: number; fastMode?: boolean } = {}) {
  if (!text.includes('\r') || !MIXED_LINE_ENDS.test(text)) return Papa.parse<string[]>(text, { delimiter, ...options });
  // Those inside of quoted texts stay.
  const quotedFieldOrEnd = new RegExp(`(^|\\r\\n?|[\\n${delimiter}])("[^"]*(?:""[^"]*)*")|\\r\\n?`, 'g');
  const even = text.replace(quotedFieldOrEnd, (_, before = '\r', field = '') =>
    before[0] === '\r' ? `\n${field}` : `${before}${field}`,
  );
  return Papa.parse<string[]>(even, { delimiter, newline: '\n', ...options });
}

const UTF_8_MARK = [0xef, 0xbb, 0xbf];

/**
 * Spreadsheets put semicolons between the columns where a comma begins the decimals. A file that says that it is UTF-8 and
 * has commas there comes from here or from one that begins them with a point.
 */
export function parseCsvFile(file: ArrayBuffer): CsvContent & { decimalSign?: DecimalSign } {
  const bytes = new Uint8Array(file);
  const content = parseCsvText(decodeText(bytes));
  const isMarked = UTF_8_MARK.every((byte, at) => bytes[at] === byte);
  if (content.delimiter === ';') return { ...content, decimalSign: 'comma' };
  return isMarked && content.delimiter === ',' && content.headers.length > 1
    ? { ...content, decimalSign: 'point' }
    : content;
}

/** Parses a CSV file whose first line holds the headers. Empty lines are skipped; of two equal headers the later wins. */
export function parseCsvText(text: string): CsvContent {
  const content = text.replace(/^\ufeff/, '');
  const delimiter = detectDelimiter(content.slice(0, SAMPLE_LENGTH));
  const { data, errors } = parseLines(content, delimiter);
  const [error] = errors;
  if (error) {
    const line = lineNumberOf(data, error.row ?? 0);
    throw new CsvError(
      error.code === 'MissingQuotes' ? `A quoted text in line ${line} has no end` : `Misplaced quote in line ${line}`,
    );
  }
  const headerIndex = data.findIndex((fields) => !isEmptyLine(fields));
  const headers = (data[headerIndex] ?? []).map(unescapeFormula);
  // Copying a template is faster than growing each record, and keeps "__proto__" an ordinary key.
  const template: CsvRecord = Object.fromEntries(headers.map((header) => [header, '']));
  const records: CsvRecord[] = [];
  data.forEach((fields, index) => {
    if (index <= headerIndex || isEmptyLine(fields)) return;
    if (fields.length !== headers.length) {
      const fault = fields.length < headers.length ? 'Too few fields' : 'Too many fields';
      const line = lineNumberOf(data, index);
      throw new CsvError(`${fault} in line ${line}: expected ${headers.length} fields but parsed ${fields.length}`);
    }
    const record = { ...template };
    for (let column = 0; column < fields.length; column += 1)
      record[headers[column] ?? ''] = unescapeFormula(fields[column] ?? '');
    records.push(record);
  });
  return { headers, records, delimiter };
}

/** Spreadsheets also write lines of delimiters alone, for rows that were cleared. */
const isEmptyLine = (fields: readonly string[]) => fields.every((field) => field.trim() === '');

/** The line of the file on which a record starts: quoted fields can span several lines. */
function lineNumberOf(data: readonly string[][], index: number): number {
  const breaks = data.slice(0, index).reduce((sum, fields) => sum + fields.join('').split('\n').length, 0);
  return breaks + 1;
}

/** The delimiter that splits the most sample lines like the header, then the one that gives the most columns. */
function detectDelimiter(text: string): string {
  const candidates = DELIMITERS.map((delimiter) => {
    const lines = parseLines(text, delimiter, { preview: SAMPLE_LINES, fastMode: false }).data;
    const widths = lines.filter((fields) => !isEmptyLine(fields)).map((fields) => fields.length);
    return { delimiter, columns: widths[0] ?? 0, matches: widths.filter((width) => width === widths[0]).length };
  }).filter(({ columns }) => columns > 1);
  return candidates.sort((a, b) => b.matches - a.matches || b.columns - a.columns)[0]?.delimiter ?? ',';
}
