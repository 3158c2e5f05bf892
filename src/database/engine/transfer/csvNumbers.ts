import type { PropertyValue } from '../../../shared/databaseTypes';
import { findDecimalSign, readDecimalComma, readNumberText } from '../values/numberText';

/** "1.250" and "12.000", which are thousands where the comma begins the decimals. */
const AMBIGUOUS_POINT = /^\D*[1-9]\d{0,2}\.\d{3}\D*$/;

const POINT = 46;
const BLANK = 32;

/** Whether a number means the same in every column. Most do, so this must stay cheap. */
const isPlain = (text: string): boolean =>
  text.charCodeAt(text.length - 4) !== POINT && text.charCodeAt(text.length - 1) !== BLANK;

/** Reads numbers as exports hold them and as spreadsheets write them. `texts` gives the whole column. */
export function compileNumberTextReader(
  readOwn: (text: string) => PropertyValue,
  texts: () => readonly string[],
): (text: string) => PropertyValue {
  let sign: ReturnType<typeof findDecimalSign> | undefined;
  return (text) => {
    const own = readOwn(text);
    if (own === undefined ? text === '' : isPlain(text)) return own;
    sign ??= findDecimalSign(texts());
    return (sign === 'comma' ? readDecimalComma(text) : null) ?? own ?? readNumberText(text) ?? undefined;
  };
}

/** Tells how a column's numbers were read if nothing in it shows whether its points begin decimals or part thousands. */
export function describeAssumedPoint(column: string, texts: readonly string[]): string | null {
  const example = texts.find((text) => AMBIGUOUS_POINT.test(text));
  if (example === undefined || findDecimalSign(texts) !== 'unknown') return null;
  return `Numbers in ${column}, such as ${example}, were read with a decimal point`;
}
