/*
 * A spreadsheet runs a field that starts like a formula, unless an apostrophe comes first. A text that starts with
 * apostrophes of its own before such a sign gets one more, so that reading the file can take exactly one away.
 */
const FORMULA_START = /^'*(?:[\t\r]|\s*[=+\-@])/;
const NUMBER = /^[+-]?\d+(?:\.\d+)?(?:e[+-]?\d+)?$/;

export const escapeFormula = (text: string): string =>
  FORMULA_START.test(text) && !NUMBER.test(text) ? `'${text}` : text;

export const unescapeFormula = (field: string): string =>
  field[0] === "'" && FORMULA_START.test(field) ? field.slice(1) : field;
