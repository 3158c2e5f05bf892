/** A formula that cannot be read or worked out. The message is a sentence for whoever wrote the formula. */
export class FormulaError extends Error {
  override name = 'FormulaError';

  /** `at` is the place in the formula's text, counted from 0; the message counts from 1. */
  constructor(sentence: string, at?: number) {
    super(at === undefined ? sentence : `${sentence} (at character ${at + 1})`);
  }
}

const OPERATORS = {
  '!=': 'NOT_EQUALS',
  '<=': 'LESS_EQUAL',
  '>=': 'GREATER_EQUAL',
  '&&': 'AND',
  '||': 'OR',
  '+': 'PLUS',
  '-': 'MINUS',
  '*': 'MULTIPLY',
  '/': 'DIVIDE',
  '%': 'MODULO',
  '^': 'POWER',
  '=': 'EQUALS',
  '<': 'LESS_THAN',
  '>': 'GREATER_THAN',
  '!': 'NOT',
  '(': 'LPAREN',
  ')': 'RPAREN',
  ',': 'COMMA',
  '.': 'DOT',
} as const;

type OperatorText = keyof typeof OPERATORS;
type Place = { at?: number; end?: number };

/** `at` and `end` bound the token in the formula's text. */
export type FormulaToken =
  | ({ type: 'NUMBER'; value: number } & Place)
  | ({ type: 'STRING' | 'FUNCTION' | 'IDENTIFIER'; value: string } & Place)
  | ({ type: (typeof OPERATORS)[OperatorText]; value: string } & Place);

const NUMBER = /[0-9][0-9.]*/y;
const LEADING_NUMBER = /^[0-9]+(\.[0-9]*)?/;
const NAME = /[A-Za-z_][A-Za-z0-9_]*/y;

export function tokenize(text: string): FormulaToken[] {
  const tokens: FormulaToken[] = [];
  let at = 0;
  const match = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at;
    return pattern.exec(text)?.[0];
  };

  while (at < text.length) {
    const character = text.charAt(at);
    if (character.trim() === '') {
      at += 1;
      continue;
    }
    if (character === '"' || character === "'") {
      const { value, end } = readQuoted(text, at);
      tokens.push({ type: 'STRING', value, at, end });
      at = end;
      continue;
    }
    const digits = match(NUMBER);
    if (digits) {
      const value = Number(LEADING_NUMBER.exec(digits)?.[0]);
      tokens.push({ type: 'NUMBER', value, at, end: at + digits.length });
      at += digits.length;
      continue;
    }
    const name = match(NAME);
    if (name) {
      const end = at + name.length;
      tokens.push({ type: text.charAt(end) === '(' ? 'FUNCTION' : 'IDENTIFIER', value: name, at, end });
      at = end;
      continue;
    }
    const operator = [text.slice(at, at + 2), character].find(isOperator);
    if (!operator) throw unexpectedCharacter(text, at);
    tokens.push({ type: OPERATORS[operator], value: operator, at, end: at + operator.length });
    at += operator.length;
  }
  return tokens;
}

function isOperator(text: string): text is OperatorText {
  return Object.hasOwn(OPERATORS, text);
}

/** A text that is not closed runs to the end; a backslash takes the next character as it is. */
function readQuoted(text: string, start: number): { value: string; end: number } {
  const quote = text.charAt(start);
  let value = '';
  let at = start + 1;
  while (at < text.length && text.charAt(at) !== quote) {
    if (text.charAt(at) === '\\') at += 1;
    value += text.charAt(at);
    at += 1;
  }
  return { value, end: Math.min(at + 1, text.length) };
}

function unexpectedCharacter(text: string, at: number): FormulaError {
  const character = String.fromCodePoint(text.codePointAt(at) ?? 0);
  const hint = /\p{L}/u.test(character) ? '. Write a name with such letters as prop("name")' : '';
  return new FormulaError(`Unexpected character: ${character}${hint}`, at);
}

/** An upper bound on the words in a property name. */
const MAX_NAME_WORDS = 12;

/** The tokens of a formula; words that together are the name of a property, such as Due Date, become one. */
export function readFormula(expression: string, reference: (name: string) => unknown): FormulaToken[] {
  const tokens = tokenize(expression);
  const joined: FormulaToken[] = [];
  for (let first = 0; first < tokens.length; first += 1) {
    const start = tokens[first];
    if (!start) break;
    joined.push(start);
    if (start.type !== 'IDENTIFIER') continue;
    let end = first;
    while (end - first < MAX_NAME_WORDS && isWord(tokens[end + 1])) end += 1;
    for (; end > first; end -= 1) {
      const name = expression.slice(start.at, tokens[end]?.end).replace(/\s+/g, ' ');
      if (!reference(name)) continue;
      joined[joined.length - 1] = { ...start, value: name, end: tokens[end]?.end };
      first = end;
    }
  }
  return joined;
}

function isWord(token: FormulaToken | undefined): boolean {
  return token?.type === 'IDENTIFIER' || token?.type === 'NUMBER';
}
