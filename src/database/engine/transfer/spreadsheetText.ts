/*
 * A spreadsheet runs a field that is a formula, unless an apostrophe comes first. Reading the file takes that away. A text
 * that has apostrophes of its own before a sign gets one more, so that exactly one can be taken away.
 */
const GUARDED = /^'+(?:[\t\r]|\s*[=+\-@])/;

/**
 * What formulas have that do more than calculate. After a plus, a minus or an "@", everything else is a number, a phone
 * number, a remark or a mention.
 */
const EFFECTS = {
  // "SUM(1)", and "IMAGE ("http://...")", but not "- milk (2 l)".
  functions: String.raw`\p{L}[\d._]*(?:\(|\s+\([^)]*["(&])`,
  // "+A1" and "-A:C", but not "- A4 paper".
  cells: String.raw`[-+*/^&=<>@(){},;:]\s*[a-z]{1,3}(?:\$?\d+|:\$?[a-z]{1,3})\s*(?:[-+*/^&=<>(){},;:%]|$)`,
  fixedCells: String.raw`\$[a-z]`,
  cellsElsewhere: String.raw`![\w$']`,
  commands: String.raw`\|`,
};
const FORMULA = new RegExp(String.raw`^\s*(?:=|(?=[+\-@])[^]*?(?:${Object.values(EFFECTS).join('|')}))`, 'iu');

export const escapeFormula = (text: string): string => (FORMULA.test(text) || GUARDED.test(text) ? `'${text}` : text);

export const unescapeFormula = (field: string): string =>
  field[0] === "'" && GUARDED.test(field) ? field.slice(1) : field;
