import { type DecimalSign, readWrittenNumber } from './numberText';

/** What Japanese keyboards type, and the dash of copied amounts. */
const toPlainSigns = (text: string): string =>
  text.replace(/[！-～]+/g, (wide) => wide.normalize('NFKC')).replace(/^\s*\u2013/, '-');

/** The digits of a number, whatever its size: "125" for "0.0125" and "1,250". */
const digitsOf = (number: string): string =>
  number
    .replace(/e[-+]?\d+$/i, '')
    .replace(/\D/g, '')
    .replace(/^0+|0+$/g, '');

/**
 * The number that a typed text means: null for an empty one, undefined if it is none or has more digits than are kept.
 * What is stored as a text has decimal points; in a field, the device's language tells what "1.250" means.
 */
export function readTypedNumber(typed: string, sign: DecimalSign = 'point'): number | null | undefined {
  const text = toPlainSigns(typed);
  if (text.trim() === '') return null;
  const number = readWrittenNumber(text.replace(/(?<!\d)(?=,\d)/, '0'), sign);
  return number !== null && digitsOf(String(number)) === digitsOf(text) ? number : undefined;
}
