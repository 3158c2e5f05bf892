import { toNumberValue } from './plainValues';

const CURRENCY = String.raw`\p{Sc}|CHF|EUR|GBP|USD`;
const UNIT_BEFORE = new RegExp(String.raw`^([-+]?)(?:${CURRENCY})\s*`, 'u');
const UNIT_BEHIND = new RegExp(`(?:${CURRENCY}|%)$`, 'u');
const WITH_POINT = /^[-+]?(?:\d+|[1-9]\d{0,2}([,'’\p{Zs}])\d{3}(?:\1\d{3})*)(?:\.\d+)?$/u;
const WITH_COMMA = /^[-+]?(?:\d+|[1-9]\d{0,2}([.'’\p{Zs}])\d{3}(?:\1\d{3})*)(?:,\d+)?$/u;

/** Most numbers are whole or as ambiguous as "1,250". Passing over them here is much faster. */
const WITHOUT_HINT = /^\D*(?:\d+|[1-9]\d{0,2}[.,]\d{3})\D*$/;

/** Bookkeeping writes "(1,250.00)" and "1,250.00-" for less than nothing. But "2-" is a grade, and "1990-" a beginning. */
const NEGATIVE = /^\((?![-+])(.*)\)$|^(?![-+])(.*\d[.,]\d.*)-$/;

const withoutUnit = (text: string): string => text.replace(UNIT_BEFORE, '$1').replace(UNIT_BEHIND, '').trim();
const toAmount = (text: string): string =>
  withoutUnit(text.trim().replace('\u2212', '-')).replace(
    NEGATIVE,
    (_, inside?: string, before = '') => `-${withoutUnit(inside ?? before)}`,
  );
const fromDecimalComma = (amount: string): number => Number(amount.replace(/[^\d,-]/g, '').replace(',', '.'));

/**
 * The number that people and spreadsheets write as "1,234.50", "1.234,50 €" or "60%"; null for any other text. Three
 * digits after a lone comma are thousands.
 */
export function readNumberText(text: string): number | null {
  const amount = toAmount(text);
  if (WITH_POINT.test(amount)) return Number(amount.replace(/[^\d.-]/g, ''));
  // Dots alone can also stand in an address or a version.
  return amount.includes(',') && WITH_COMMA.test(amount) ? fromDecimalComma(amount) : null;
}

/** The same among numbers with a decimal comma, where "1.250" is a thousand and more, and "1,250" is not. */
export function readDecimalComma(text: string): number | null {
  const amount = toAmount(text);
  return WITH_COMMA.test(amount) ? fromDecimalComma(amount) : null;
}

/** With "both", a comma begins the decimals, but parts the thousands in "1,250". */
export type DecimalSign = 'comma' | 'point' | 'both' | 'unknown';

const COMMA_THOUSAND = /^\D*[1-9]\d{0,2},\d{3}\D*$/;

const beginsWithComma = (text: string, sign: DecimalSign): boolean =>
  sign === 'comma' || (sign === 'both' && !COMMA_THOUSAND.test(text));

/** The number that a text means: "1.250" and "1,250" have two readings, and `sign` tells where the decimals begin. */
export const readWrittenNumber = (text: string, sign: DecimalSign): number | null =>
  (beginsWithComma(text, sign) ? readDecimalComma(text) : null) ?? toNumberValue(text) ?? readNumberText(text);

/** Writes "1.5" with the sign that begins decimals, so that `readWrittenNumber` gives the same number. */
export function withDecimalSign(number: string, sign: DecimalSign): string {
  const text = sign === 'comma' || sign === 'both' ? number.replace('.', ',') : number;
  return text === number || beginsWithComma(text, sign) ? text : `${text}0`;
}

/** What follows a number: the unit in "12 kg". */
const WORDS_BEHIND = /\s*\p{L}\D*$/u;

/**
 * Reads the amounts in texts that nobody has checked, such as "1.250,00 €" or "12 kg"; null for those that are none. What
 * "1.250" means shows in the other texts.
 */
export function compileAmountReader(texts: Iterable<string>): (text: string) => number | null {
  const sign = findDecimalSign([...texts].map((text) => text.replace(WORDS_BEHIND, '')));
  return (text) => readWrittenNumber(text, sign) ?? readWrittenNumber(text.replace(WORDS_BEHIND, ''), sign);
}

/** The sign with which the device's language, or another one, begins decimals. */
export const decimalSignOf = (locale?: string): DecimalSign =>
  new Intl.NumberFormat(locale).format(0.5).includes(',') ? 'comma' : 'point';

/** Which sign begins the decimals in a column: what "1.250" means shows only in the other values. */
export function findDecimalSign(texts: readonly string[]): DecimalSign {
  for (const text of texts) {
    if (WITHOUT_HINT.test(text)) continue;
    const amount = toAmount(text);
    const isPoint = WITH_POINT.test(amount);
    if (isPoint !== WITH_COMMA.test(amount)) return isPoint ? 'point' : 'comma';
  }
  return 'unknown';
}
