import type { FormulaNode, SchemaProperty } from '../../../shared/databaseTypes';
import { compileTextOptionFinder, findOptionByName } from '../values/options';
import { isChoice, kindOf } from '../values/propertyTypes';
import { getPropertyOptions } from '../values/values';

export type FindProperty = (name: string) => SchemaProperty | undefined;

type QuotedText = Extract<FormulaNode, { type: 'Literal' }> & { value: string };

export const isQuoted = (node: FormulaNode | undefined): node is QuotedText =>
  node?.type === 'Literal' && typeof node.value === 'string';

/** The property that a part of a formula consists of: Start, "Start" or prop("Start"). */
export function namedProperty(node: FormulaNode | undefined, find: FindProperty): SchemaProperty | undefined {
  if (isQuoted(node)) return find(node.value);
  if (node?.type === 'PropertyReference') return find(node.name);
  const isCall = node?.type === 'FunctionCall' && node.name.toLowerCase() === 'prop';
  return isCall ? namedProperty(node.arguments[0], find) : undefined;
}

/**
 * The quoted texts that call an option by an earlier name, as filters may do, by their places and with its present name.
 * Only where a text can mean nothing but a whole option: a part of a name could also be that of another one.
 */
export function findEarlierNames(root: FormulaNode, find: FindProperty): ReadonlyMap<number | undefined, string> {
  const names = new Map<number | undefined, string>();
  const compare = (text: FormulaNode | undefined, property: SchemaProperty | undefined) => {
    if (!isQuoted(text) || !property || !isChoice(property.property_type)) return;
    const option = compileTextOptionFinder(getPropertyOptions(property))(text.value);
    if (option && !findOptionByName([option], text.value)) names.set(text.at, String(option.name));
  };
  const visit = (node: FormulaNode): void => {
    switch (node.type) {
      case 'UnaryExpression':
        visit(node.operand);
        break;
      case 'BinaryExpression':
        if (['=', '!='].includes(node.operator)) {
          compare(node.left, namedProperty(node.right, find));
          compare(node.right, namedProperty(node.left, find));
        }
        visit(node.left);
        visit(node.right);
        break;
      case 'FunctionCall': {
        const [list, entry] = node.arguments;
        const property = isQuoted(list) ? undefined : namedProperty(list, find);
        const isInList =
          node.name.toLowerCase() === 'contains' && property && kindOf(property.property_type) === 'options';
        if (isInList) compare(entry, property);
        node.arguments.forEach(visit);
      }
    }
  };
  visit(root);
  return names;
}
