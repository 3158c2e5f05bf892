import type { FormulaNode, FormulaValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { findOptionByName, normalizeSelectOptions } from '../values/options';
import { holdsTime, isChoice, kindOf } from '../values/propertyTypes';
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
import { FormulaError, type FormulaToken, readFormula } from './tokenize';

/** The samples show of what kind a value is, which is the same in every zone. */
const TIME: TimeContext = { zone: 'UTC' };

export const quoteName = (name: string): string => `"${name.replace(/["\\]/g, '\\$&')}"`;

const PLAIN_NAME = /^[A-Za-z_]\w*$/;

/** What formulas call properties and options by. */
const namesIn = (schema: readonly SchemaProperty[]): Array<readonly [string, string]> =>
  schema.flatMap((property) => [
    [property.property_id, property.property_name] as const,
    ...optionsOf(property).map(({ id, name }) => [`${property.property_id} ${id}`, name] as const),
  ]);

/** Whether a property or an option that was there before is called otherwise now. */
export function hasRenames(before: readonly SchemaProperty[], after: readonly SchemaProperty[]): boolean {
  const names = new Map(namesIn(after));
  return namesIn(before).some(([key, name]) => names.has(key) && names.get(key) !== name);
}

/**
 * Rewrites formulas so that they read the same properties, and look for the same options, after some have changed their
 * names. Fixed texts stay, also those that spell a name, and so does a formula that cannot be read.
 */
export function followRenames(
  before: readonly SchemaProperty[],
  after: readonly SchemaProperty[],
): (expression: string) => string {
  const [findBefore, findAfter] = [propertyFinder(before), propertyFinder(after)];
  const samples = sampleOperands(before);
  const laterOf = ({ property_id }: SchemaProperty) => after.find((one) => one.property_id === property_id);

  const renamedProperty = (written: string, type: FormulaToken['type']): string | undefined => {
    const old = findBefore(written);
    const property = old && laterOf(old);
    if (!property) return undefined;
    const isNameUnaffected = property.property_name === old.property_name || written !== old.property_name;
    if (isNameUnaffected && findAfter(written) === property) return undefined;
    // Of two properties with one name, the name reaches only one.
    const name = findAfter(property.property_name) === property ? property.property_name : property.property_id;
    const bare = PLAIN_NAME.test(name) ? name : `prop(${quoteName(name)})`;
    return type === 'STRING' ? quoteName(name) : bare;
  };
  const renamedOption = (written: string, old: SchemaProperty): string | undefined => {
    const option = findOptionByName(optionsOf(old), written);
    const later = option && optionsOf(laterOf(old)).find(({ id }) => id === option.id);
    return later && later.name !== option.name ? quoteName(later.name) : undefined;
  };

  const rewrite = (expression: string): string => {
    const tokens = readFormula(expression, findBefore);
    const root = parse(tokens);
    const places = new Set(findReferences(root, findBefore, samples));
    const choices = findChoices(root, ({ at, ...node }) => {
      const name = node.type === 'PropertyReference' ? node.name : node.type === 'Literal' ? String(node.value) : '';
      return places.has(at) ? findBefore(name) : undefined;
    });
    return tokens.reduceRight((text, { type, value, at = 0, end }) => {
      const choice = choices.get(at);
      const written = String(value);
      const renamed = places.has(at) ? renamedProperty(written, type) : choice && renamedOption(written, choice);
      return renamed === undefined ? text : text.slice(0, at) + renamed + text.slice(end);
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

const optionsOf = (property: SchemaProperty | undefined) =>
  property && isChoice(property.property_type) ? normalizeSelectOptions(property.property_config.options) : [];

/** The places of quoted texts that are compared with the options of a property, as in `Stage = "Done"`. */
function findChoices(
  root: FormulaNode,
  propertyAt: (node: FormulaNode) => SchemaProperty | undefined,
): Map<number, SchemaProperty> {
  const choices = new Map<number, SchemaProperty>();
  /** `compared` is the property that the node's own value is compared with. */
  function visit(node: FormulaNode, compared?: SchemaProperty): void {
    switch (node.type) {
      case 'Literal':
        if (compared && isQuoted(node)) choices.set(node.at ?? 0, compared);
        break;
      case 'PropertyReference':
        break;
      case 'UnaryExpression':
        visit(node.operand);
        break;
      case 'BinaryExpression': {
        const sides = isComparison(node.operator) ? [node.left, node.right].map(choiceIn) : [];
        visit(node.left, sides[1]);
        visit(node.right, sides[0]);
        break;
      }
      case 'FunctionCall': {
        const name = node.name.toLowerCase();
        const [first] = node.arguments;
        const list = name === 'contains' && first ? choiceIn(first) : undefined;
        node.arguments.forEach((argument, index) => {
          visit(argument, name === 'if' && index > 0 ? compared : index > 0 ? list : undefined);
        });
      }
    }
  }
  /** `Stage`, `"Stage"` or `prop("Stage")`. */
  function choiceIn(node: FormulaNode): SchemaProperty | undefined {
    if (node.type === 'FunctionCall') {
      const [name] = node.arguments;
      return node.name.toLowerCase() === 'prop' && name ? choiceIn(name) : undefined;
    }
    const property = propertyAt(node);
    return property && isChoice(property.property_type) ? property : undefined;
  }
  visit(root);
  return choices;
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
