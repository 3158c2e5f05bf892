/** Browsers drop such characters, but first delete the selected number that they were typed over. An amount may follow "€". */
const NO_PART_OF_A_NUMBER = /^[^\p{Nd}\p{Sc}.,\u066B+\-\u2212e\n]+$/iu;

/** Several cells, or a date. Browsers would write the digits of all its numbers as one. */
const SEVERAL_NUMBERS = /\p{Nd}[\p{Zs}.,\u066B+\-\u2212e'’]*[^\p{Nd}\p{Zs}.,\u066B+\-\u2212e'’][^\p{Nd}]*\p{Nd}/iu;

/** A date or a version. Only before a comma can several dots part the thousands. */
const SEVERAL_DOTS = /\p{Nd}\.\p{Nd}+\.(?!.*,)/u;

/** Bookkeepers write a negative amount so, of which browsers would keep the digits alone. */
const IN_BRACKETS = /\(\P{L}*\p{Nd}/u;

/** Whether a typed or pasted text cannot be meant as a number. */
export const isNoNumber = (text: string): boolean =>
  [NO_PART_OF_A_NUMBER, SEVERAL_NUMBERS, SEVERAL_DOTS, IN_BRACKETS].some((pattern) => pattern.test(text));

/** Writes "1.234,50" as "1234.50". Three digits after a lone comma are thousands, but none follow a zero. */
export function withDecimalPoint(text: string): string {
  const number = text.replace(/[^\d.,e+-]/gi, '');
  const [, before = '', behind = ''] = /^(.*),(.*)$/.exec(number) ?? [];
  const isThousands = /^\d{3}$/.test(behind) && /^[+-]?[1-9][\d,]*$/.test(before);
  if (!number.includes(',') || isThousands || behind.includes('.')) return number.replaceAll(',', '');
  return `${before.replace(/[.,]/g, '')}.${behind}`;
}
