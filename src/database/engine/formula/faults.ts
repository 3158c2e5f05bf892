import type { SchemaProperty } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { CONSTANTS, compileFormula, propertyFinder } from './evaluate';
import { parseStart } from './parse';
import { readFormula } from './tokenize';

const NUMBER = /^\d+(\.\d*)?$/;

/**
 * What of a formula is not understood, as a sentence for its author; empty when all of it is. A stored formula goes on
 * giving what the rest of it says.
 */
export function findFormulaFault(expression: string, schema: readonly SchemaProperty[]): string {
  const find = propertyFinder(schema);
  try {
    compileFormula(expression, schema, { zone: 'UTC' });
    const tokens = readFormula(expression, find);
    const { ignored } = parseStart(tokens);
    for (const token of tokens.slice(0, ignored && tokens.indexOf(ignored))) {
      const [text, name] = [expression.slice(token.at, token.end), String(token.value)];
      if (token.type === 'NUMBER' && !NUMBER.test(text)) return `"${text}" is not a number. Write it as 1234.5.`;
      const isKnown = find(name) || CONSTANTS[name.toLowerCase()] !== undefined;
      if (token.type === 'IDENTIFIER' && !isKnown) return `There is no property called "${name}".`;
    }
    const rest = ignored ? expression.slice(ignored.at).trim() : '';
    const hint = /^,\s*\d/.test(rest) ? ' Write decimals with a point, as in 1.5.' : '';
    return rest && `"${rest}" was not understood.${hint}`;
  } catch (error) {
    return `${errorText(error, 'The formula cannot be read')}.`;
  }
}
