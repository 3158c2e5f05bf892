import type { NumberFormat, SchemaProperty } from '../../../shared/databaseTypes';
import { memoizeByText } from '../../../shared/objects';
import { decimalSignIn, normalizeNumberConfig } from '../values/format';
import { type DecimalSign, decimalSignOf, findDecimalSign, readWrittenNumber } from '../values/numberText';
import { toNumberValue } from '../values/plainValues';
import type { Language } from './csvDates';

/** "1.250" and "12,000", which are thousands or have three decimals. */
const AMBIGUOUS = /^\D*[1-9]\d{0,2}([.,])\d{3}\D*$/;

/** "€2,000", as the screens show it. Files with decimal commas put the currency behind the number, or a blank between. */
const ENGLISH_PRICE = /^[\s(+-]*\p{Sc}-?\d/u;

/** Prices in these are written with a comma between thousands. In euros, "€1,789" can also be the price of a liter. */
const ENGLISH_CURRENCY = /[$£¥]/;

/** What is written with a comma between thousands in every country. Euros and shares are not. */
const ENGLISH_FORMATS: readonly NumberFormat[] = ['number_with_commas', 'dollar', 'pound', 'yen'];

const POINT = 46;
const BLANK = 32;

/** Whether a number means the same in every column. Most do, so this must stay cheap. */
const isPlain = (text: string): boolean =>
  text.charCodeAt(text.length - 4) !== POINT && text.charCodeAt(text.length - 1) !== BLANK;

/** Tells the decimal sign of each number column of a file: where one holds no hint, the others show it if they agree. */
function shownSignsOf(
  columns: readonly string[],
  textsOf: (column: string) => readonly string[],
): (column: string) => DecimalSign | undefined {
  const ownSign = memoizeByText((column) => findDecimalSign(textsOf(column)));
  return memoizeByText((column) => {
    const own = ownSign(column);
    const shown = new Set((own === 'unknown' ? columns.map(ownSign) : [own]).filter((sign) => sign !== 'unknown'));
    return shown.size === 1 ? [...shown][0] : undefined;
  });
}

/** What begins the decimals in the numbers of one column. */
export interface ColumnSigns {
  signOf: (text: string) => DecimalSign;
  /** The sign that the file shows. Without one it was assumed. */
  shown: DecimalSign | undefined;
}

/**
 * Tells where decimals begin in a file. The first hint decides:
 * - The other numbers of the column, then those of the other columns. English prices follow only one another.
 * - The mark of the file, which comes with a point.
 * - A comma between thousands in the English price itself, or in the format of the column.
 * - The semicolons of the file, which come with a comma.
 * - The language, in which a number means what it does when it is typed.
 */
export function compileSignFinder(
  columns: readonly string[],
  textsOf: (column: string) => readonly string[],
  { decimalSign, locale }: Language = {},
): (column: string, property: SchemaProperty) => ColumnSigns {
  const shownByNumbers = shownSignsOf(columns, textsOf);
  const shownByPrices = shownSignsOf(columns, (column) => textsOf(column).filter((text) => ENGLISH_PRICE.test(text)));
  return (column, property) => {
    const shown = shownByNumbers(column) ?? (decimalSign === 'point' ? decimalSign : undefined);
    const sign = shown ?? decimalSign ?? decimalSignOf(locale);
    const ofPrices = (text: string) =>
      shownByPrices(column) ?? decimalSignIn(property, sign, ENGLISH_CURRENCY.test(text) || undefined);
    const { format } = normalizeNumberConfig(property.property_config);
    const ofNumbers = shown ?? decimalSignIn(property, sign, decimalSign && ENGLISH_FORMATS.includes(format));
    return { signOf: (text) => (ENGLISH_PRICE.test(text) ? ofPrices(text) : ofNumbers), shown };
  };
}

/** Reads numbers as exports hold them and as spreadsheets write them. */
export function compileNumberTextReader(findSigns: () => ColumnSigns): (text: string) => number | undefined {
  let signs: ColumnSigns | undefined;
  return (text) => {
    const own = toNumberValue(text) ?? undefined;
    if (own === undefined ? text === '' : isPlain(text)) return own;
    signs ??= findSigns();
    return readWrittenNumber(text, signs.signOf(text)) ?? undefined;
  };
}

/** Tells how a column's numbers were read if nothing shows whether "1.250" and "1,250" are thousands. */
export function describeAssumedSigns(
  column: string,
  texts: readonly string[],
  { signOf, shown }: ColumnSigns,
): string[] {
  const examples = new Map<string, string>();
  for (const text of texts) {
    const mark = AMBIGUOUS.exec(text)?.[1];
    const sign = signOf(text);
    // Where points begin the decimals, a comma has one meaning.
    if (!mark || sign === shown || (mark === ',' && sign === 'point')) continue;
    const number = readWrittenNumber(text, sign);
    if (number === null || (shown && number === readWrittenNumber(text, shown))) continue;
    const reading = Math.abs(number) >= 1000 ? 'as thousands' : `with a decimal ${mark === ',' ? 'comma' : 'point'}`;
    if (!examples.has(reading)) examples.set(reading, text);
  }
  return [...examples].map(([reading, example]) => `Numbers in ${column}, such as ${example}, were read ${reading}`);
}
