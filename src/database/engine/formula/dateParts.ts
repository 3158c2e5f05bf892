import type { FormulaNode, SchemaProperty } from '../../../shared/databaseTypes';
import { holdsTime } from '../values/propertyTypes';
import { parse } from './parse';
import { readFormula } from './tokenize';

type Find = (name: string) => SchemaProperty | undefined;

const DATE_FUNCTIONS = ['now', 'today', 'todate', 'dateadd'];
const DATE_ROLLUPS = ['earliest_date', 'latest_date'];

/** Tells which parts of a formula give a date, whether or not a row has one. */
export function compileDateTest(find: Find): (node: FormulaNode) => boolean {
  const known = new Map<SchemaProperty, boolean>();
  /** A long sum would else be looked through once for each of its signs. */
  const sums = new WeakMap<FormulaNode, boolean>();

  function isDateProperty(property: SchemaProperty | undefined): boolean {
    if (!property) return false;
    const { property_type: type, property_config: config } = property;
    if (type === 'rollup') return DATE_ROLLUPS.includes(String(config.function));
    if (type !== 'formula') return holdsTime(type);
    const result = known.get(property);
    if (result !== undefined) return result;
    // One that depends on itself has no result.
    known.set(property, false);
    const isDate = givesDateOf(String(config.expression ?? ''));
    known.set(property, isDate);
    return isDate;
  }

  function givesDateOf(expression: string): boolean {
    try {
      return givesDate(parse(readFormula(expression, find)));
    } catch {
      // Its own cells show what is wrong with it.
      return false;
    }
  }

  function givesDate(node: FormulaNode): boolean {
    switch (node.type) {
      case 'PropertyReference':
        return isDateProperty(find(node.name));
      case 'Literal':
        return typeof node.value === 'string' && isDateProperty(find(node.value));
      case 'UnaryExpression':
        return false;
      case 'BinaryExpression': {
        // Two dates have a distance in days.
        const isDate =
          sums.get(node) ?? (['+', '-'].includes(node.operator) && givesDate(node.left) !== givesDate(node.right));
        sums.set(node, isDate);
        return isDate;
      }
      case 'FunctionCall': {
        const name = node.name.toLowerCase();
        if (name === 'if') return node.arguments.slice(1).some(givesDate);
        if (['prop', 'min', 'max'].includes(name)) return node.arguments.some(givesDate);
        return DATE_FUNCTIONS.includes(name);
      }
    }
  }
  return givesDate;
}
