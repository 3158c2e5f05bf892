/*
 * Builds the syntax tree from the tokens by precedence climbing. `expression` joins operands by
 * the level of their operators, `operand` handles signs, and `primary` reads literals, references,
 * calls and parentheses, which lead back to `expression`. They share one position, `next`, which
 * only moves forward, so each function must leave it just behind what it has read. Errors carry an
 * offset in the formula.
 */
import type { FormulaNode } from '../../../shared/databaseTypes';
import { FormulaError, type FormulaToken } from './tokenize';

/** From the loosest to the tightest; operators of one level group to the left. */
const LEVELS: Partial<Record<FormulaToken['type'], number>> = {
  OR: 1,
  AND: 2,
  EQUALS: 3,
  NOT_EQUALS: 3,
  LESS_THAN: 4,
  GREATER_THAN: 4,
  LESS_EQUAL: 4,
  GREATER_EQUAL: 4,
  PLUS: 5,
  MINUS: 5,
  MULTIPLY: 6,
  DIVIDE: 6,
  MODULO: 6,
  POWER: 7,
};

/** A nesting limit that prevents stack overflow. */
const MAX_OPEN_PARENTHESES = 100;
/**
 * Limits the height of the tree, which grows without parentheses too: in 1+1+1 each operator adds
 * a level. Code that walks the tree recursively relies on this bound.
 */
const MAX_DEPTH = 1000;

/** The tree of the first complete expression; what follows it is ignored. */
export const parse = (tokens: readonly FormulaToken[]): FormulaNode => parseStart(tokens).root;

/** The same, with the first token that is ignored. */
export function parseStart(tokens: readonly FormulaToken[]): { root: FormulaNode; ignored?: FormulaToken } {
  const depths = new WeakMap<FormulaNode, number>();
  let next = 0;
  let open = 0;

  const made = (node: FormulaNode, ...parts: FormulaNode[]): FormulaNode => {
    // A leaf has depth 1 and a node is one deeper than its deepest part. Parts must therefore be
    // passed to `made` before the node that holds them.
    const depth = 1 + parts.reduce((deepest, part) => Math.max(deepest, depths.get(part) ?? 0), 0);
    if (depth > MAX_DEPTH) throw tooLong(node.at);
    depths.set(node, depth);
    return node;
  };

  const expression = (lowest: number): FormulaNode => {
    let left = operand();
    for (;;) {
      const token = tokens[next];
      const level = token && LEVELS[token.type];
      if (!token || level === undefined || level < lowest) return left;
      next += 1;
      // The right side takes only tighter operators, which groups equal levels to the left. In
      // 8-3-2 it reads just 3, as the next minus has level 5 and 6 is asked for, so the result is
      // (8-3)-2. Powers group the same way.
      const right = expression(level + 1);
      const node: FormulaNode = { type: 'BinaryExpression', operator: String(token.value), left, right, at: token.at };
      left = made(node, left, right);
    }
  };

  // Signs are collected in a loop, so a long run of them does not deepen the call stack. They are
  // applied from the last to the first, the nearest being innermost. They bind tighter than any
  // binary operator: -2 to the power of 2 is 4.
  const operand = (): FormulaNode => {
    const signs: Array<{ operator: '-' | '!'; at?: number }> = [];
    for (let token = tokens[next]; token?.type === 'MINUS' || token?.type === 'NOT'; token = tokens[next]) {
      signs.push({ operator: token.type === 'MINUS' ? '-' : '!', at: token.at });
      next += 1;
    }
    let node = primary();
    for (const { operator, at } of signs.reverse()) {
      node = made({ type: 'UnaryExpression', operator, operand: node, at }, node);
    }
    return node;
  };

  const primary = (): FormulaNode => {
    const token = tokens[next];
    if (!token) throw new FormulaError('Unexpected end of expression', tokens.at(-1)?.end);
    next += 1;
    const at = token.at;
    switch (token.type) {
      case 'NUMBER':
      case 'STRING':
        return made({ type: 'Literal', value: token.value, at });
      case 'IDENTIFIER':
        return made({ type: 'PropertyReference', name: token.value, at });
      case 'FUNCTION': {
        const list = callArguments();
        return made({ type: 'FunctionCall', name: token.value, arguments: list, at }, ...list);
      }
      case 'LPAREN': {
        const inner = nested(at);
        expectClosing("Expected ')'");
        return inner;
      }
      default:
        throw new FormulaError(`Unexpected token: ${token.type}`, at);
    }
  };

  const nested = (at: number | undefined): FormulaNode => {
    open += 1;
    // Counts what is open at the moment, including function arguments, and is checked before going
    // deeper. Neighbors do not add up, because the count drops again after each.
    if (open > MAX_OPEN_PARENTHESES) throw tooLong(at);
    const node = expression(1);
    open -= 1;
    return node;
  };

  const callArguments = (): FormulaNode[] => {
    const list: FormulaNode[] = [];
    // The token after the name is skipped as the opening parenthesis, so a FUNCTION token must be
    // followed by one.
    const opening = tokens[next];
    next += 1;
    if (tokens[next]?.type === 'RPAREN') {
      next += 1;
      return list;
    }
    list.push(nested(opening?.at));
    while (tokens[next]?.type === 'COMMA') {
      next += 1;
      list.push(nested(opening?.at));
    }
    expectClosing("Expected ')' after function arguments");
    return list;
  };

  const expectClosing = (sentence: string): void => {
    const token = tokens[next];
    if (token?.type !== 'RPAREN') throw new FormulaError(sentence, token ? token.at : tokens.at(-1)?.end);
    next += 1;
  };

  // The order of the properties matters: `expression` has to run first, as it moves `next` to the
  // first unread token.
  return { root: expression(1), ignored: tokens[next] };
}

function tooLong(at: number | undefined): FormulaError {
  return new FormulaError('The formula is nested too deeply', at);
}
