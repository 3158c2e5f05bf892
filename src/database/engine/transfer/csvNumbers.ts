import type { SchemaProperty } from '../../../shared/databaseTypes';
import { memoizeByText } from '../../../shared/objects';
import { decimalSignIn } from '../values/format';
import { type DecimalSign, decimalSignOf, findDecimalSign, readWrittenNumber } from '../values/numberText';
import { toNumberValue } from '../values/plainValues';
import type { Language } from './csvDates';

/** "1.250" and "12.000", which are thousands where the comma begins the decimals. */
const AMBIGUOUS_POINT = /^\D*[1-9]\d{0,2}\.\d{3}\D*$/;

/** "€2,000", as the screens show it. Files with decimal commas put the currency behind the number, or a blank between. */
const ENGLISH_PRICE = /^-?\p{Sc}-?\d/u;

const POINT = 46;
const BLANK = 32;

/** Whether a number means the same in every column. Most do, so this must stay cheap. */
const isPlain = (text: string): boolean =>
  text.charCodeAt(text.length - 4) !== POINT && text.charCodeAt(text.length - 1) !== BLANK;

/** Tells the decimal sign of each number column of a file: where one holds no hint, the others show it if they agree. */
export function decimalSignsOf(
  columns: readonly string[],
  textsOf: (column: string) => readonly string[],
): (column: string) => DecimalSign {
  const ownSign = memoizeByText((column) => findDecimalSign(textsOf(column)));
  return (column) => {
    if (ownSign(column) !== 'unknown') return ownSign(column);
    const others = new Set(columns.map(ownSign).filter((sign) => sign !== 'unknown'));
    return (others.size === 1 && [...others][0]) || 'unknown';
  };
}

/**
 * Reads numbers as exports hold them and as spreadsheets write them. `findSign` tells the column's decimal sign, and else
 * the form of the file does; where nothing in it tells, a number means what it does when it is typed.
 */
export function compileNumberTextReader(
  property: SchemaProperty,
  findSign: () => DecimalSign,
  { decimalSign, locale }: Language,
): (text: string) => number | undefined {
  let signs: { ofColumn: DecimalSign; ofPrices: DecimalSign } | undefined;
  return (text) => {
    const own = toNumberValue(text) ?? undefined;
    if (own === undefined ? text === '' : isPlain(text)) return own;
    if (!signs) {
      const found = findSign();
      const shown = found === 'unknown' ? decimalSign : found;
      const ofPrices = decimalSignIn(property, shown ?? decimalSignOf(locale));
      signs = { ofColumn: shown ?? ofPrices, ofPrices };
    }
    return readWrittenNumber(text, ENGLISH_PRICE.test(text) ? signs.ofPrices : signs.ofColumn) ?? undefined;
  };
}

/** Tells how a column's numbers were read if nothing shows whether its points begin decimals or part thousands. */
export function describeAssumedPoint(
  column: string,
  texts: readonly string[],
  findSign: (column: string) => DecimalSign,
  { decimalSign, locale }: Language = {},
): string | null {
  const example = texts.find((text) => AMBIGUOUS_POINT.test(text));
  if (example === undefined || findSign(column) !== 'unknown' || decimalSign === 'point') return null;
  const reading = (decimalSign ?? decimalSignOf(locale)) === 'comma' ? 'as thousands' : 'with a decimal point';
  return `Numbers in ${column}, such as ${example}, were read ${reading}`;
}
