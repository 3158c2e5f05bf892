import type { FormulaNode, FormulaValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { holdsTime, kindOf } from '../values/propertyTypes';
import {
  comparesProperties,
  evaluate,
  evaluateExpression,
  expressionOf,
  isComparison,
  isNonText,
  isQuoted,
  propertyFinder,
  withReference,
} from './evaluate';
import { IMPLEMENTATIONS } from './functions';
import { parse } from './parse';
import { FormulaError, readFormula } from './tokenize';

/** The samples show of what kind a value is, which is the same in every zone. */
const TIME: TimeContext = { zone: 'UTC' };

export const quoteName = (name: string): string => `"${name.replace(/["\\]/g, '\\$&')}"`;

const PLAIN_NAME = /^[A-Za-z_]\w*$/;

/**
 * Rewrites formulas so that they read the same properties after some have changed their names. Fixed texts stay,
 * also those that spell a name, and so does a formula that cannot be read.
 */
export function followRenames(
  before: readonly SchemaProperty[],
  after: readonly SchemaProperty[],
): (expression: string) => string {
  const [findBefore, findAfter] = [propertyFinder(before), propertyFinder(after)];
  const samples = sampleOperands(before);
  const rewrite = (expression: string): string => {
    const tokens = readFormula(expression, findBefore);
    const places = new Set(findReferences(parse(tokens), findBefore, samples));
    return tokens.reduceRight((text, { type, value, at, end }) => {
      const written = String(value);
      const old = places.has(at) ? findBefore(written) : undefined;
      const property = old && after.find(({ property_id }) => property_id === old.property_id);
      if (!property) return text;
      const isNameUnaffected = property.property_name === old.property_name || written !== old.property_name;
      if (isNameUnaffected && findAfter(written) === property) return text;
      // Of two properties with one name, the name reaches only one.
      const name = findAfter(property.property_name) === property ? property.property_name : property.property_id;
      const bare = PLAIN_NAME.test(name) ? name : `prop(${quoteName(name)})`;
      return text.slice(0, at) + (type === 'STRING' ? quoteName(name) : bare) + text.slice(end);
    }, expression);
  };
  return (expression) => {
    try {
      return rewrite(expression);
    } catch (error) {
      if (error instanceof FormulaError) return expression;
      throw error;
    }
  };
}

/** Where the words and quoted texts start that evaluation reads as properties. */
function findReferences(
  root: FormulaNode,
  find: (name: string) => SchemaProperty | undefined,
  samples: Parameters<typeof evaluate>[1],
): Array<number | undefined> {
  const isNonTextSide = (node: FormulaNode): boolean => {
    try {
      return isNonText(evaluate(node, samples, TIME));
    } catch {
      // What fails on the samples is arithmetic, such as a division by zero.
      return true;
    }
  };

  function visit(node: FormulaNode, isOperand: boolean): Array<number | undefined> {
    switch (node.type) {
      case 'Literal':
        return isOperand && isQuoted(node) ? [node.at] : [];
      case 'PropertyReference':
        return [node.at];
      case 'UnaryExpression':
        return visit(node.operand, true);
      case 'BinaryExpression': {
        const { left, right } = node;
        if (!isComparison(node.operator) || comparesProperties(node, find))
          return [...visit(left, true), ...visit(right, true)];
        const leftName = left.type === 'Literal' && isQuoted(left) && isQuoted(right) ? String(left.value) : '';
        const leftSide: FormulaNode = find(leftName) ? { type: 'PropertyReference', name: leftName } : left;
        return [
          ...visit(left, isQuoted(left) && (isQuoted(right) || isNonTextSide(right))),
          ...visit(right, isQuoted(right) && isNonTextSide(leftSide)),
        ];
      }
      case 'FunctionCall': {
        const name = node.name.toLowerCase();
        const texts = name === 'if' ? [1, 2] : (IMPLEMENTATIONS[name]?.texts ?? []);
        return node.arguments.flatMap((argument, index) => visit(argument, texts !== 'all' && !texts.includes(index)));
      }
    }
  }
  return visit(root, false);
}

function sampleOf({ property_type: type, property_config: config }: SchemaProperty): FormulaValue {
  if (kindOf(type) === 'checkbox') return true;
  if (holdsTime(type)) return new Date(0);
  if (type === 'rollup') return /^(show_|date_range)/.test(String(config.function)) ? 'text' : 1;
  return kindOf(type) === 'number' || type === 'formula' ? 1 : 'text';
}

/** A value of the right kind for each property: what a quoted text is compared with decides whether it is a name. */
function sampleOperands(schema: readonly SchemaProperty[]): Parameters<typeof evaluate>[1] {
  const properties: Record<string, FormulaValue> = Object.create(null);
  const put = ({ property_id, property_name }: SchemaProperty, value: FormulaValue) => {
    properties[property_name] = value;
    properties[property_id] = value;
  };
  for (const property of schema) put(property, sampleOf(property));
  const samples = withReference(properties);
  for (const formula of schema.filter(({ property_type }) => property_type === 'formula')) {
    try {
      put(formula, evaluateExpression(expressionOf(formula), samples, TIME));
    } catch {
      // It keeps counting as a number; its own cells show what is wrong with it.
    }
  }
  return samples;
}
