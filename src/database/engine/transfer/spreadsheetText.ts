/*
 * A spreadsheet runs a field that is a formula, unless an apostrophe comes first. Reading the file takes that away. A text
 * that has apostrophes of its own before a sign gets one more, so that exactly one can be taken away.
 */
const GUARDED = /^'+(?:[\t\r]|\s*[=+\-@])/;

const FIGURE = String.raw`[.,]?\d+(?:[.,]\d+)*`;
const NAME = String.raw`\p{L}[\p{L}\d._]*`;

/**
 * What a spreadsheet calculates, as there is more than the first sign: "-5-3", "+1-555-0100", "+1-800-HELP" and "--5", but
 * not "-5 %", "+1 555-0100" or "- 2-3 eggs".
 */
const SUM = String.raw`[-+@](?=[^]*[-+*/^&=<>:(])[-+(\s]*${FIGURE}(?:[)%\s]*[-+*/^&=<>:][-+(=>\s]*(?:${FIGURE}|${NAME}))*[)%\s]*$`;

/**
 * What else makes a formula of a text that begins with a plus, a minus or an "@". Everything else is a number, a phone
 * number, a remark or a mention.
 */
const PARTS = {
  // "SUM(1)", and "IMAGE ("http://...")", but not "- milk (2 l)".
  functions: String.raw`\p{L}[\d._]*(?:\(|\s+\([^)]*["(&])`,
  // "+A1" and "-A:C", but not "- A4 paper".
  cells: String.raw`[-+*/^&=<>@(){},;:]\s*[a-z]{1,3}(?:\$?\d+|:\$?[a-z]{1,3})\s*(?:[-+*/^&=<>(){},;:%]|$)`,
  fixedCells: String.raw`\$[a-z]`,
  cellsElsewhere: String.raw`![\w$']`,
  commands: String.raw`\|`,
};
const FORMULA = new RegExp(String.raw`^\s*(?:=|${SUM}|(?=[+\-@])[^]*?(?:${Object.values(PARTS).join('|')}))`, 'iu');

export const escapeFormula = (text: string): string => (FORMULA.test(text) || GUARDED.test(text) ? `'${text}` : text);

export const unescapeFormula = (field: string): string =>
  field[0] === "'" && GUARDED.test(field) ? field.slice(1) : field;
