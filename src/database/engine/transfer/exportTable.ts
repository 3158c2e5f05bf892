/*
 * Turns rows and their property definitions into the text of a download: CSV, Markdown or a
 * printable HTML page. Each property is first compiled into a reader, which then runs for every
 * row, so settings such as the time zone are worked out once per column. The readers fill one
 * table of strings with the header in front. CSV takes that table as it is, while Markdown and
 * HTML take a copy in which numbers, dates and computed values are replaced by their display text.
 * Escaping comes last, in each builder, so the tables themselves hold plain text.
 */
import type { DatabaseRow, PropertyValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { formatComputedValue, roundAsShown } from '../computed/display';
import { readInstant, toWallTime, twoDigits } from '../dates/calendar';
import { normalizeDateConfig, zoneOfConfig } from '../dates/dates';
import { RANGE_ARROW } from '../values/format';
import { holdsTime, kindOf, measureOf } from '../values/propertyTypes';
import { extractTextFromRichText } from '../values/text';
import { type Accessor, compileAccessor, formatPlaceValue, formatUniqueIdValue } from '../values/values';
import { compileValueText } from '../values/valueText';
import { escapeFormula } from './spreadsheetText';

export const DATABASE_EXPORT_FORMATS = { CSV: 'csv', MARKDOWN: 'markdown', PDF: 'pdf' } as const;

export interface DatabaseExportFile {
  filename: string;
  mimeType: string;
  content: string;
}

/** A typed value as one cell of an exported table. */
export function getExportCellText(value: PropertyValue): string {
  if (typeof value === 'string') return value;
  if (value === null || value === undefined) return '';
  if (typeof value !== 'object') return String(value);
  // Items that come out empty are dropped before joining, so ['a', null, 'b'] gives "a, b" without
  // a gap.
  if (Array.isArray(value)) return value.map(getExportCellText).filter(Boolean).join(', ');
  return isRecord(value) ? recordText(value) : extractTextFromRichText(value);
}

/**
 * The order decides, as recordText takes the first key that holds something: a person with a name
 * and an email is written by name, and one whose name is '' by email.
 */
const CELL_KEYS = ['plain_text', 'name', 'label', 'address', 'start', 'url', 'title', 'email'];

function recordText(record: Record<string, unknown>): string {
  for (const key of CELL_KEYS) {
    const text = record[key];
    if (!text) continue;
    // An end counts only beside a start. Both ends go through getExportCellText, so either may
    // itself be a nested value.
    const isRange = key === 'start' && record.end;
    return isRange ? [text, record.end].map(getExportCellText).join(RANGE_ARROW) : getExportCellText(text);
  }
  // Reached only if none of CELL_KEYS held a value, so a place with an address has already been
  // written as that address.
  if (record.type === 'unique_id') return formatUniqueIdValue(record);
  if (record.type === 'place') return formatPlaceValue(record);
  return JSON.stringify(record);
}

const MS_PER_MINUTE = 60_000;
/**
 * A day alone, such as 2026-03-10, does not match and so never gets a clock time or an offset.
 */
const TIME_OF_DAY = /\d:\d\d/;

/**
 * Moments as the reader's clocks show them, with how far these are ahead of UTC: people read the right hour, and programs
 * the right moment.
 */
function compileMomentText(property: SchemaProperty, time: TimeContext): (stored: unknown) => string {
  const zone = zoneOfConfig(normalizeDateConfig(property.property_config), time);
  // Minutes ahead of UTC to their text. A zone has few different offsets, usually one for winter
  // and one for summer, so nearly all rows find theirs here.
  const offsets = new Map<number, string>();
  // The hours come from the absolute value, because rounding down a negative number would go one
  // too far: -330 gives 5 and 30, hence "-05:30", where Math.floor(-5.5) is -6.
  const offsetOf = (ahead: number) => {
    const [hours, minutes] = [Math.floor(Math.abs(ahead) / 60), Math.abs(ahead) % 60].map(twoDigits);
    const offset = `${ahead < 0 ? '-' : '+'}${hours}:${minutes}`;
    offsets.set(ahead, offset);
    return offset;
  };
  return (stored) => {
    const text = getExportCellText(stored);
    const instant = TIME_OF_DAY.test(text) ? readInstant(text, zone) : Number.NaN;
    if (Number.isNaN(instant)) return text;
    // The written offset has no seconds, so the difference is rounded to whole minutes. The clock
    // below is built from the same rounded number, which keeps clock and offset together pointing
    // at the original instant.
    const ahead = Math.round((toWallTime(instant, zone) - instant) / MS_PER_MINUTE);
    // toISOString writes UTC, so the instant is moved by the offset first: 23:30Z with 60 minutes
    // ahead becomes 00:30 of the next day.
    const clock = new Date(instant + ahead * MS_PER_MINUTE).toISOString();
    // Cuts ".000Z" or only the "Z", so milliseconds stay where there are some: 12:00:05.250 keeps
    // its fraction and 12:00:05.000 loses it.
    return clock.slice(0, clock.endsWith('.000Z') ? -5 : -1) + (offsets.get(ahead) ?? offsetOf(ahead));
  };
}

/** A computed value is written as its cell shows it, as nothing reads it back. Spreadsheets go on counting with numbers. */
function compileCellReader(property: SchemaProperty, time: TimeContext): Accessor {
  const read = compileAccessor(property);
  if (holdsTime(property.property_type)) {
    const textOf = compileMomentText(property, time);
    return (row) => {
      const value = read(row);
      if (!isRecord(value)) return textOf(value);
      // Each end gets its own offset, as the clocks may change between them. Dropping empty texts
      // avoids an arrow with nothing on one side.
      return value.end ? [value.start, value.end].map(textOf).filter(Boolean).join(RANGE_ARROW) : textOf(value.start);
    };
  }
  if (kindOf(property.property_type) !== 'result') return read;
  // Such a rollup goes to formatComputedValue even though it is a number, so 50 is written as
  // "50%". Other numbers are only rounded and stay countable.
  const isShare = String(property.property_config.function).startsWith('percent_');
  return (row) => {
    const value = read(row);
    return typeof value === 'number' && !isShare
      ? roundAsShown(value, property)
      : formatComputedValue(value, property, time);
  };
}

/** The names of the properties, then one line of texts for each row. */
export function buildExportTable(
  rows: readonly DatabaseRow[],
  properties: readonly SchemaProperty[],
  time: TimeContext,
): string[][] {
  const readers = properties.map((property) => compileCellReader(property, time));
  const header = properties.map((property) => property.property_name || property.property_id);
  // Row n of the input lands at index n + 1, with its cells in the order of the properties.
  // buildPrintedTable relies on both.
  return [header, ...rows.map((row) => readers.map((read) => getExportCellText(read(row))))];
}

/** What a document for people shows as the app does. Other values stand there as in a CSV file. */
const isPrinted = ({ property_type: type }: SchemaProperty): boolean =>
  ['number', 'date'].includes(measureOf(type)) || kindOf(type) === 'result';

export function buildPrintedTable(
  rows: readonly DatabaseRow[],
  properties: readonly SchemaProperty[],
  time: TimeContext,
): string[][] {
  const table = buildExportTable(rows, properties, time);
  for (const [column, property] of properties.entries()) {
    if (!isPrinted(property)) continue;
    // Reads the typed value again, because the table already holds text that the display formatter
    // could not work from.
    const read = compileAccessor(property);
    const textOf = compileValueText(property, time);
    for (const [index, row] of rows.entries()) {
      const text = textOf(read(row));
      const cells = table[index + 1];
      // What is no date or number stays as it is written.
      if (cells && text) cells[column] = text;
    }
  }
  return table;
}

/** Also quotes fields that a parser might split on another delimiter or trim. */
const NEEDS_QUOTES = /[",;\t|\r\n]|^\s|\s$/;

/**
 * Quotes inside the field are doubled and the whole is wrapped, so a lone " becomes """".
 */
function toCsvField(text: string): string {
  return NEEDS_QUOTES.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

export function buildCsvExport(
  rows: readonly DatabaseRow[],
  properties: readonly SchemaProperty[],
  time: TimeContext,
): string {
  // escapeFormula has to come before the quoting, since it must see the real beginning of the text
  // and not a quote. Headers pass through both steps as well.
  return buildExportTable(rows, properties, time)
    .map((fields) => fields.map(escapeFormula).map(toCsvField).join(','))
    .join('\r\n');
}

export function buildMarkdownExport(
  rows: readonly DatabaseRow[],
  properties: readonly SchemaProperty[],
  time: TimeContext,
): string {
  const toLine = (cells: readonly string[]) => `| ${cells.join(' | ')} |`;
  // A cell that is nothing but a web address only has its pipes escaped. Line breaks are replaced
  // last, as the brackets of <br> would otherwise be escaped too.
  const escapeCell = (text: string) =>
    // An escaped underscore would end the link that an address becomes.
    text.replace(/^https?:\/\/\S+$/.test(text) ? /\|/g : /[\\`*_[\]<>~|]/g, '\\$&').replace(/\r?\n/g, '<br>');
  const [header = [], ...lines] = buildPrintedTable(rows, properties, time).map((cells) => cells.map(escapeCell));
  return [header, header.map(() => '---'), ...lines].map(toLine).join('\n');
}

const HTML_ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#039;',
};

/**
 * One pass over the text, so the & of an inserted entity is not escaped again: "<" gives "&lt;"
 * and never "&amp;lt;".
 */
function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => HTML_ESCAPES[character] ?? character);
}

const STYLE = [
  'body{font-family:Inter,Arial,sans-serif;color:#111827;margin:32px}',
  'h1{font-size:24px;margin:0 0 20px}',
  'table{border-collapse:collapse;width:100%;font-size:13px}',
  'th,td{border:1px solid #d1d5db;padding:8px 10px;text-align:left;vertical-align:top}',
  'th{background:#f9fafb;font-weight:600}',
].join('');

export function buildHtmlExport(
  rows: readonly DatabaseRow[],
  properties: readonly SchemaProperty[],
  title: string,
  time: TimeContext,
): string {
  // The tag is inserted unescaped, so it must stay a fixed name as in the calls below.
  const toRow = (cells: readonly string[], tag: string) =>
    `<tr>${cells.map((cell) => `<${tag}>${escapeHtml(cell)}</${tag}>`).join('')}</tr>`;
  const [header = [], ...lines] = buildPrintedTable(rows, properties, time);
  return [
    '<!doctype html><html><head><meta charset="utf-8">',
    `<title>${escapeHtml(title)}</title><style>${STYLE}</style></head>`,
    `<body><h1>${escapeHtml(title)}</h1>`,
    `<table><thead>${toRow(header, 'th')}</thead><tbody>`,
    ...lines.map((cells) => toRow(cells, 'td')),
    '</tbody></table></body></html>',
  ].join('');
}

const DEFAULT_NAME = 'database-export';

/** Everything but letters, digits and "_.-". Unicode counts the invisible parts of emoji among the marks of letters. */
const UNSAFE_CHARACTERS = /(?:[^\p{L}\p{M}\p{N}_.-]|\p{Variation_Selector}|\u20E3)+/gu;

/** The words of a name as a file name without an extension. */
export function sanitizeExportFileName(name: string | null | undefined): string {
  // A run of unsafe characters becomes one hyphen, and hyphens at the ends go: "My data (new)"
  // gives "My-data-new", while "???" leaves nothing and falls back to the default name.
  const stem = (name || DEFAULT_NAME)
    .trim()
    .replace(UNSAFE_CHARACTERS, '-')
    .replace(/^-+|-+$/g, '');
  return stem || DEFAULT_NAME;
}

export function buildDatabaseExport({
  rows,
  properties,
  format = DATABASE_EXPORT_FORMATS.CSV,
  databaseName = DEFAULT_NAME,
  time,
}: {
  rows: readonly DatabaseRow[];
  properties: readonly SchemaProperty[];
  format?: string | null;
  databaseName?: string;
  time: TimeContext;
}): DatabaseExportFile {
  // The parameter default covers only undefined. This also turns null and '' into CSV, and "MD"
  // into "md".
  const wanted = (format || DATABASE_EXPORT_FORMATS.CSV).toLowerCase();
  // Only an explicit or defaulted CSV gets the fixed name. An unknown format such as "xls" also
  // ends as CSV in the default branch, but keeps the name of the database.
  const stem = wanted === DATABASE_EXPORT_FORMATS.CSV ? DEFAULT_NAME : sanitizeExportFileName(databaseName);
  switch (wanted) {
    case 'markdown':
    case 'md':
      return {
        filename: `${stem}.md`,
        mimeType: 'text/markdown;charset=utf-8',
        content: buildMarkdownExport(rows, properties, time),
      };
    case 'pdf':
      // PDF export is a printable page; the browser creates the PDF.
      return {
        filename: `${stem}.html`,
        mimeType: 'text/html;charset=utf-8',
        content: buildHtmlExport(rows, properties, databaseName, time),
      };
    default:
      return {
        filename: `${stem}.csv`,
        mimeType: 'text/csv;charset=utf-8',
        content: buildCsvExport(rows, properties, time),
      };
  }
}
