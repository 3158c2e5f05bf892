import type { FormulaNode, FormulaValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { measureOf } from '../values/propertyTypes';
import { isQuoted } from './earlierNames';
import {
  comparesProperties,
  evaluate,
  evaluateExpression,
  expressionOf,
  isComparison,
  isNonText,
  propertyFinder,
  withReference,
} from './evaluate';
import { IMPLEMENTATIONS } from './functions';
import { parse } from './parse';
import { type FormulaToken, readFormula } from './tokenize';

/** The samples show of what kind a value is, which is the same in every zone. */
const TIME: TimeContext = { zone: 'UTC' };

/** What a formula says, besides its results. */
export interface FormulaReading {
  tokens: FormulaToken[];
  root: FormulaNode;
  /** The properties that it reads, by the places where it names them. */
  properties: ReadonlyMap<number | undefined, SchemaProperty>;
}

/** Reads the formulas of a database. Throws a `FormulaError` for one that cannot be read. */
export function compileFormulaReader(schema: readonly SchemaProperty[]): (expression: string) => FormulaReading {
  const find = propertyFinder(schema);
  let samples: ReturnType<typeof sampleOperands> | undefined;
  return (expression) => {
    const tokens = readFormula(expression, find);
    const root = parse(tokens);
    samples ??= sampleOperands(schema);
    const places = new Set(findReferences(root, find, samples));
    const named = tokens.flatMap(({ at, value }) => {
      const property = places.has(at) ? find(String(value)) : undefined;
      return property ? [[at, property] as const] : [];
    });
    return { tokens, root, properties: new Map(named) };
  };
}

/** The functions whose result still says what they were given. */
const PASSING = ['prop', 'upper', 'lower', 'trim', 'concat', 'substring', 'replace', 'format', 'tostring'];

/** The properties whose values are still to be seen in the value of a part of a formula. */
export function findPassedOn(node: FormulaNode, { properties }: Pick<FormulaReading, 'properties'>): SchemaProperty[] {
  const inAll = (parts: readonly FormulaNode[]) => parts.flatMap((part) => findPassedOn(part, { properties }));
  switch (node.type) {
    case 'Literal':
    case 'PropertyReference':
      return [properties.get(node.at) ?? []].flat();
    case 'UnaryExpression':
      return [];
    case 'BinaryExpression':
      return node.operator === '+' ? inAll([node.left, node.right]) : [];
    case 'FunctionCall': {
      const name = node.name.toLowerCase();
      if (name === 'if') return inAll(node.arguments.slice(1));
      return PASSING.includes(name) ? inAll(node.arguments) : [];
    }
  }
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
  const measure = measureOf(type);
  if (measure === 'checkbox') return true;
  if (measure === 'date') return new Date(0);
  if (type === 'rollup') return /^(show_|date_range)/.test(String(config.function)) ? 'text' : 1;
  return measure === 'number' || type === 'formula' ? 1 : 'text';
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
