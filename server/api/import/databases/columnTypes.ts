/** The type of a column: the one that the export names if all values fit it, else the first that they all fit. */
import { isBareDay } from '../../../../src/database/engine/dates/calendar';
import { findDayOrder, readDate } from '../../../../src/database/engine/dates/writtenDates';
import { toRichText } from '../../../../src/database/engine/values/text';
import { cellText, isSafeLink } from '../../../../src/shared/blockBuilders';
import type { JsonRecord, KnownPropertyType, PropertyValue, Zone } from '../../../../src/shared/databaseTypes';
import type { Cell } from './table';

export interface TypedColumn {
  type: KnownPropertyType;
  config: JsonRecord;
  read(cell: Cell): PropertyValue;
}

export interface ColumnSetting {
  zone: Zone;
  /** The stored form of the archive's file that a link names. */
  findFile(href: string, folder: string): { name: string; url: string } | null;
  /** The whole address here of the export's page that a link names. */
  findPage(href: string): string | null;
  /** Whether the column is blank in some lines of its file. */
  hasBlanks?: boolean;
}

/** Gets the cells that are not empty, and gives null when one of them does not fit. */
type Reader = (cells: readonly Cell[], setting: ColumnSetting, isNamed: boolean) => TypedColumn | null;

const matching =
  (type: KnownPropertyType, pattern: RegExp): Reader =>
  (cells, _setting, isNamed) =>
    isNamed || cells.every(({ text }) => pattern.test(text)) ? { type, config: {}, read: ({ text }) => text } : null;

/** A text value has no links, but the addresses in it are shown as such. A CSV writes them behind their words. */
function withAddresses({ text, links }: Cell, { findPage }: ColumnSetting): string {
  if (!links) return text.replace(/(?<= \()\S*[0-9a-f]{32}\S*(?=\))/g, (href) => findPage(href) ?? href);
  return links
    .map((link) => ({ text: link.text, href: findPage(link.href) ?? link.href }))
    .filter(({ href }) => isSafeLink(href))
    .reduce((shown, link) => shown.replace(link.text, () => cellText([link])), text);
}

const textColumn = (setting: ColumnSetting): TypedColumn => ({
  type: 'text',
  config: {},
  read: (cell) => toRichText(withAddresses(cell, setting)),
});

/** Where somebody wrote "No", a blank was not answered yet, and a box without a tick would say "No" there too. */
const checkbox: Reader = (cells, setting, isNamed) => {
  if (!cells.every(({ text }) => text === 'Yes' || text === 'No')) return null;
  const saysNo = cells.some(({ text }) => text === 'No');
  if (saysNo && setting.hasBlanks && !isNamed) return choices('select')(cells, setting, true);
  return { type: 'checkbox', config: {}, read: ({ text }) => text === 'Yes' };
};

/** A leading zero is part of a code, and a number would lose it. */
const NUMBER = /^(-?)([$€£¥]?)(0|[1-9]\d*|[1-9]\d{0,2}(?:,\d{3})+)(?:\.(\d+))?(%?)$/;
const EXACT_DIGITS = 15;
const UNIT_FORMATS = new Map(Object.entries({ $: 'dollar', '€': 'euro', '£': 'pound', '¥': 'yen', '%': 'percent' }));

function readNumber(text: string) {
  const [whole, sign, currency, integer = '', decimals = '', percent] = NUMBER.exec(text) ?? [];
  const digits = integer.replaceAll(',', '');
  const value = Number(`${sign}${digits}.${decimals}`);
  const isExact = digits.length + decimals.length <= EXACT_DIGITS || String(value) === text;
  if (!whole || !isExact || (currency && percent) || digits.length > EXACT_DIGITS) return null;
  return { value, unit: currency || percent || '', decimals, hasCommas: digits !== integer };
}

/** Chapters 1.1 and 1.10 would be one number. Zeros that the column adds, as in "12.50, 8", take nothing away. */
const number: Reader = (cells, _setting, isNamed) => {
  const numbers = cells.flatMap(({ text }) => readNumber(text) ?? []);
  const unit = numbers[0]?.unit ?? '';
  if (numbers.length < cells.length || numbers.some((read) => read.unit !== unit)) return null;
  const fractions = numbers.map(({ decimals }) => decimals).filter(Boolean);
  const lengths = new Set(fractions.map(({ length }) => length));
  const hasZeros = fractions.some((decimals) => decimals.endsWith('0'));
  if (!isNamed && hasZeros && lengths.size > 1) return null;
  const format =
    UNIT_FORMATS.get(unit) ?? (numbers.some(({ hasCommas }) => hasCommas) ? 'number_with_commas' : 'number');
  // On their own, prices show cents where there are some, and other numbers the decimals that they need.
  const isPrice = unit !== '' && unit !== '%';
  const isShownWhole = isPrice ? fractions.every((decimals) => /^(?!00)\d\d$/.test(decimals)) : !hasZeros;
  const precision = Math.min(6, Math.max(0, ...lengths));
  const config = isShownWhole ? { format } : { format, precision };
  return { type: 'number', config, read: ({ text }) => readNumber(text)?.value };
};

const date: Reader = (cells, { zone }) => {
  const order = findDayOrder(cells.map(({ text }) => text));
  const read = ({ text }: Cell) => readDate(text, order, zone);
  let hasTime = false;
  for (const cell of cells) {
    const value = read(cell);
    if (!value) return null;
    hasTime ||= !isBareDay(value.start);
  }
  return { type: 'date', config: { include_time: hasTime }, read };
};

/** The importer gives such a value to the row itself, as the time when it was made or edited. */
const rowTime =
  (type: 'created_time' | 'last_edited_time'): Reader =>
  (cells, setting) => {
    const column = date(cells, setting, true);
    return column?.config.include_time ? { ...column, type } : column;
  };

const OPTION_COLORS = ['blue', 'green', 'orange', 'purple', 'pink', 'yellow', 'red', 'brown', 'gray'];
const MAX_OPTIONS = 60;
const MAX_OPTION_LENGTH = 40;

/** Unnamed, a column is one of choices only when its values are few, short and come again. */
function looksLikeChoices(names: readonly string[]): boolean {
  const distinct = new Set(names);
  const isShort = (name: string) => name.length <= MAX_OPTION_LENGTH && !/\n|[.!?]$/.test(name);
  return distinct.size <= MAX_OPTIONS && names.length >= distinct.size * 1.5 && [...distinct].every(isShort);
}

/** Codes, numbers and dates that could not be read as such are no choices, however often they come again. */
const isFigure = ({ text }: Cell) => /^(?=.*\d)[\d\p{P}\p{S}\s]+$|\b\d{1,2}[,.]? .*\b\d{4}\b/u.test(text);

const choices =
  (type: 'select' | 'status' | 'multi_select'): Reader =>
  (cells, _setting, isNamed) => {
    const isMany = type === 'multi_select';
    const namesOf = ({ text, options }: Cell) =>
      (options?.map(({ name }) => name) ?? (isMany ? text.split(', ') : [text])).filter((name) => name !== '');
    const names = cells.flatMap(namesOf);
    const hasSeveral = cells.some((cell) => namesOf(cell).length > 1 || cell.text.includes(', '));
    const isMarked = cells.every(({ options }) => options);
    if (!isNamed && (hasSeveral !== isMany || !(isMarked || looksLikeChoices(names)))) return null;
    const isSame = (cell: Cell) => [...new Set(namesOf(cell))].join(', ') === cell.text;
    if (!isNamed && !isMarked && !cells.every(isSame)) return null;
    if (!isNamed && !isMarked && cells.filter(isFigure).length > cells.length / 2) return null;
    if (!isMany && cells.some((cell) => namesOf(cell).length > 1)) return null;

    const colors = new Map(
      cells.flatMap(({ options = [] }) => options.map(({ name, color }) => [name, color] as const)),
    );
    const options = [...new Set(names)].map((name, index) => {
      const color = colors.get(name) ?? OPTION_COLORS[index % OPTION_COLORS.length] ?? '';
      return { id: `option_${index + 1}`, name, color: OPTION_COLORS.includes(color) ? color : 'default' };
    });
    const ids = new Map(options.map(({ name, id }) => [name, id]));
    const read = (cell: Cell) => [...new Set(namesOf(cell))].map((name) => ids.get(name));
    return { type, config: { options }, read: isMany ? read : (cell) => read(cell)[0] };
  };

/** The people of another workspace have no account here, so they are known by name alone. */
const people: Reader = (cells, _setting, isNamed) =>
  isNamed || cells.every((cell) => cell.people)
    ? {
        type: 'people',
        config: {},
        read: (cell) => (cell.people ?? cell.text.split(', ')).map((name) => ({ id: name, name })),
      }
    : null;

const files: Reader = (cells, { findFile }, isNamed) => {
  let hasOwnFile = false;
  const read = ({ text, links, folder }: Cell) =>
    (links?.map(({ href }) => href) ?? text.split(', ')).map((href) => {
      const file = findFile(href, folder);
      hasOwnFile ||= file !== null;
      if (file) return { ...file, source: 'file' };
      return /^https?:\/\/\S+$/.test(href) ? { name: href, url: href, source: 'external' } : { name: href, url: null };
    });
  const isFile = ({ name, url }: { name: string; url: string | null }) => url !== null || /^\S+\.\w{2,5}$/.test(name);
  const fits = cells.every((cell) => read(cell).every(isFile));
  return (isNamed || hasOwnFile) && fits ? { type: 'files', config: {}, read } : null;
};

const url = matching('url', /^https?:\/\/\S+$/);
const email = matching('email', /^[^\s@,]+@[^\s@,]+\.[^\s@,]+$/);

const NAMED_TYPES = new Map<string | undefined, Reader>(
  Object.entries({
    text: () => null,
    number,
    checkbox,
    date,
    url,
    email,
    phone_number: matching('phone_number', /./),
    select: choices('select'),
    status: choices('status'),
    multi_select: choices('multi_select'),
    person: people,
    created_by: people,
    last_edited_by: people,
    created_time: rowTime('created_time'),
    last_edited_time: rowTime('last_edited_time'),
    file: files,
  }),
);

const GUESSES = [checkbox, number, date, files, url, email, people, choices('select'), choices('multi_select')];

export function typeColumn(namedType: string | undefined, cells: readonly Cell[], setting: ColumnSetting): TypedColumn {
  const named = NAMED_TYPES.get(namedType);
  if (named) return named(cells, setting, true) ?? textColumn(setting);
  for (const guess of cells.length > 0 ? GUESSES : []) {
    const column = guess(cells, setting, false);
    if (column) return column;
  }
  return textColumn(setting);
}
