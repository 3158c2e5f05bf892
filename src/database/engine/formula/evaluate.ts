import type {
  DatabaseRow,
  FormulaNode,
  FormulaValue,
  SchemaProperty,
  TimeContext,
} from '../../../shared/databaseTypes';
import { lookupTable } from '../../../shared/objects';
import { measureOf } from '../values/propertyTypes';
import { isComputedProperty } from '../values/values';
import { areEqual, compareValues, toBoolean, toNumber, toText } from './convert';
import { compileDateTest } from './dateParts';
import { type FindProperty, findEarlierNames, isQuoted, namedProperty } from './earlierNames';
import { addDays, daysBetween, FORMULA_FUNCTIONS, finite, IMPLEMENTATIONS, joinTexts } from './functions';
import { compileNamedOperand, type FormulaContext } from './operands';
import { parse } from './parse';
import { FormulaError, readFormula } from './tokenize';

type Run<Scope> = (scope: Scope) => FormulaValue;

interface Environment<Scope> {
  /** How to read the property of that name or id; undefined when there is none. */
  reference: (name: string) => Run<Scope> | undefined;
  /** The property itself, where the schema is known. */
  property?: FindProperty;
  /** Whether a part of the formula gives a date, also where a row lacks it. */
  givesDate?: (node: FormulaNode) => boolean;
  /** What quoted texts mean that call an option by an earlier name, by their places. */
  optionNames?: ReadonlyMap<number | undefined, string>;
  time: TimeContext;
}

/**
 * Works a formula out for one row after another: reads the text once and, from each row, only the properties it names.
 * Throws a `FormulaError` at once for a text that cannot be read, and for a row whose values do not fit.
 */
export function compileFormula(
  expression: string,
  schema: readonly SchemaProperty[],
  context: FormulaContext,
): (row: DatabaseRow) => FormulaValue {
  const compileText = (text: string): Run<DatabaseRow> => {
    const root = parse(readFormula(text, reference));
    const optionNames = findEarlierNames(root, property);
    return compile(root, { reference, property, givesDate, optionNames, time: context });
  };
  const property = propertyFinder(schema);
  const givesDate = compileDateTest(property);
  const reference = referenceTo(
    byNameAndId(schema, (one) =>
      one.property_type === 'formula' && isComputedProperty(one)
        ? nestedFormula(one, compileText)
        : compileNamedOperand(one, context),
    ),
  );
  return compileText(expression);
}

export const expressionOf = ({ property_config }: SchemaProperty): string => String(property_config.expression ?? '');

function byNameAndId<Entry>(schema: readonly SchemaProperty[], toEntry: (property: SchemaProperty) => Entry) {
  const entries = new Map<string, Entry>();
  for (const property of schema) {
    const entry = toEntry(property);
    entries.set(property.property_name, entry).set(property.property_id, entry);
  }
  return entries;
}

/** Reads another formula property by evaluating it, once per row however often it is named. */
function nestedFormula(property: SchemaProperty, compileText: (text: string) => Run<DatabaseRow>): Run<DatabaseRow> {
  let run: Run<DatabaseRow> | undefined;
  let last: { row: DatabaseRow; value: FormulaValue } | undefined;
  let isRunning = false;
  return (row) => {
    if (last?.row === row) return last.value;
    if (isRunning) throw new FormulaError(`Circular reference: "${property.property_name}" depends on itself`);
    isRunning = true;
    try {
      run ??= compileText(expressionOf(property));
      const value = run(row);
      last = { row, value };
      return value;
    } finally {
      isRunning = false;
    }
  };
}

/** Finds the property that a name or id in a formula stands for. */
export const propertyFinder = (schema: readonly SchemaProperty[]) =>
  referenceTo(byNameAndId(schema, (property) => property));

/** The relations and rollups that a formula may read, directly or through other formulas. */
export function findLinkedInputs(expression: string, schema: readonly SchemaProperty[]): SchemaProperty[] {
  const find = propertyFinder(schema);
  const named = (text: string): SchemaProperty[] => {
    try {
      return readFormula(text, find).flatMap(({ value }) => find(String(value)) ?? []);
    } catch {
      // Evaluating the formula reports the syntax error.
      return [];
    }
  };
  const inputs = new Set(named(expression));
  for (const input of inputs) {
    if (input.property_type === 'formula') for (const next of named(expressionOf(input))) inputs.add(next);
  }
  return [...inputs].filter((input) => input.property_type !== 'formula' && isComputedProperty(input));
}

/** Finds a property by its exact name, else by the name in any letter case. */
function referenceTo<Entry>(readers: ReadonlyMap<string, Entry>): (name: string) => Entry | undefined {
  const anyCase = new Map([...readers].reverse().map(([name, reader]) => [name.toLowerCase(), reader]));
  return (name) => readers.get(name) ?? anyCase.get(name.toLowerCase());
}

/** The operands of one row, by the names of its properties. */
interface Operands {
  properties: Record<string, FormulaValue>;
  reference?: Environment<Operands>['reference'];
}

/** Reads the names once for many formulas. A value may still change, but no name may come. */
export const withReference = (properties: Operands['properties']): Operands => ({
  properties,
  reference: referenceIn({ properties }),
});

function referenceIn({ properties, reference }: Operands): Environment<Operands>['reference'] {
  if (reference) return reference;
  const reader = (name: string): Run<Operands> => {
    return (scope) => scope.properties[name] ?? null;
  };
  return referenceTo(new Map(Object.keys(properties).map((name) => [name, reader(name)])));
}

export function evaluate(node: FormulaNode, context: Operands, time: TimeContext): FormulaValue {
  return compile(node, { reference: referenceIn(context), time })(context);
}

export function evaluateExpression(expression: string, context: Operands, time: TimeContext): FormulaValue {
  try {
    return evaluate(parse(readFormula(expression, referenceIn(context))), context, time);
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    throw new Error(`Expression evaluation failed: ${message}`, { cause: error });
  }
}

/** What these words mean unless a property is called so. */
export const CONSTANTS = lookupTable<string, boolean>({ true: true, false: false });

function compile<Scope>(node: FormulaNode, environment: Environment<Scope>): Run<Scope> {
  const { reference } = environment;
  switch (node.type) {
    case 'Literal': {
      const value = environment.optionNames?.get(node.at) ?? node.value;
      return () => value;
    }
    case 'PropertyReference': {
      const constant = CONSTANTS[node.name.toLowerCase()] ?? null;
      return reference(node.name) ?? (() => constant);
    }
    case 'UnaryExpression': {
      const operand = compileOperandOf(node.operand, environment);
      if (node.operator === '!') return (scope) => !toBoolean(operand(scope));
      return (scope) => 0 - toNumber(operand(scope), node.at);
    }
    case 'BinaryExpression':
      return compileBinary(node, environment);
    case 'FunctionCall':
      return compileCall(node, environment);
    default:
      throw unknownNode(node);
  }
}

function unknownNode({ type }: { type: string }): FormulaError {
  return new FormulaError(`Unknown node type: ${type}`);
}

/** The property that a quoted text names. */
function quotedReference<Scope>(node: FormulaNode, environment: Environment<Scope>): Run<Scope> | undefined {
  return isQuoted(node) ? environment.reference(node.value) : undefined;
}

/** Where a fixed text would make no sense, the quoted name of a property reads as the property. */
function compileOperandOf<Scope>(node: FormulaNode, environment: Environment<Scope>): Run<Scope> {
  return quotedReference(node, environment) ?? compile(node, environment);
}

type Binary = Extract<FormulaNode, { type: 'BinaryExpression' }>;

function compileBinary<Scope>(node: Binary, environment: Environment<Scope>): Run<Scope> {
  const { operator, at } = node;
  const { time } = environment;
  if (isComparison(operator)) return compileComparison(node, environment);
  const left = compileOperandOf(node.left, environment);
  const right = compileOperandOf(node.right, environment);
  switch (operator) {
    case '&&':
      return (scope) => toBoolean(left(scope)) && toBoolean(right(scope));
    case '||':
      return (scope) => toBoolean(left(scope)) || toBoolean(right(scope));
    case '+':
    case '-': {
      const combine = operator === '+' ? add : subtract;
      const { givesDate = () => false } = environment;
      const [leftIsDate, rightIsDate] = [givesDate(node.left), givesDate(node.right)];
      return (scope) => {
        const [a, b] = [left(scope), right(scope)];
        // A missing number counts as 0. A missing date is no day, and there is none before it or after it.
        const lacksDate = (leftIsDate && a === null) || (rightIsDate && b === null);
        return lacksDate && !isText(a) && !isText(b) ? null : combine(a, b, time, at);
      };
    }
    case '*':
      return (scope) => finite(toNumber(left(scope), at) * toNumber(right(scope), at), at);
    case '/':
      return (scope) => finite(toNumber(left(scope), at) / divisor(right(scope), at), at);
    case '%':
      return (scope) => {
        const by = divisor(right(scope), at);
        // The remainder has the sign of the divisor, as in a spreadsheet.
        const remainder = toNumber(left(scope), at) % by;
        return finite(remainder !== 0 && remainder < 0 !== by < 0 ? remainder + by : remainder || 0, at);
      };
    case '^':
      return (scope) => finite(toNumber(left(scope), at) ** toNumber(right(scope), at), at);
    default:
      throw new FormulaError(`Unknown operator: ${operator}`, at);
  }
}

function divisor(value: FormulaValue, at: number | undefined): number {
  const number = toNumber(value, at);
  if (number === 0) throw new FormulaError('Division by zero', at);
  return number;
}

/** Adds numbers, moves a date by days, and joins as soon as one side is text. */
function add(left: FormulaValue, right: FormulaValue, time: TimeContext, at: number | undefined): FormulaValue {
  if (typeof left === 'number' && typeof right === 'number') return finite(left + right, at);
  if (isText(left) || isText(right)) return joinTexts([toText(left, time), toText(right, time)], '', at);
  if (left === null) return right;
  if (right === null) return left;
  if (left instanceof Date) return addDays(left, toNumber(right, at), time, at);
  if (right instanceof Date) return addDays(right, toNumber(left, at), time, at);
  return finite(toNumber(left, at) + toNumber(right, at), at);
}

function isText(value: FormulaValue): boolean {
  return typeof value === 'string' || Array.isArray(value);
}

/** Subtracts numbers, moves a date back by days, and gives the days between two dates. */
function subtract(left: FormulaValue, right: FormulaValue, time: TimeContext, at: number | undefined): FormulaValue {
  if (left instanceof Date) {
    if (right instanceof Date) return daysBetween(right, left, time);
    return addDays(left, -toNumber(right, at), time, at);
  }
  return finite(toNumber(left, at) - toNumber(right, at), at);
}

export const isComparison = (operator: string): boolean => ORDERS[operator] !== undefined;

const ORDERS = lookupTable<string, (order: number) => boolean>({
  '=': (order) => order === 0,
  '!=': (order) => order !== 0,
  '<': (order) => order < 0,
  '>': (order) => order > 0,
  '<=': (order) => order <= 0,
  '>=': (order) => order >= 0,
});

/** What a property holds, unless that is text or depends on more than its type. */
function plainKindOf({ property_type: type }: SchemaProperty): 'number' | 'date' | 'checkbox' | undefined {
  const measure = measureOf(type);
  return measure === 'number' || measure === 'date' || measure === 'checkbox' ? measure : undefined;
}

/** Whether quoted texts on either side of a comparison name properties that no text can equal, as in `"Start" < "End"`. */
export function comparesProperties({ left, right }: Binary, find: FindProperty): boolean {
  const [first, second] = [left, right].map((node) => namedProperty(node, find));
  const kind = first && plainKindOf(first);
  return kind !== undefined && second !== undefined && kind === plainKindOf(second);
}

function compileComparison<Scope>(node: Binary, environment: Environment<Scope>): Run<Scope> {
  const { operator } = node;
  const { time, property } = environment;
  const areNamed = property !== undefined && comparesProperties(node, property);
  // Comparing two fixed texts would be pointless, so in `"Status" = "Done"` the first one names the property.
  const named = areNamed || isQuoted(node.right) ? quotedReference(node.left, environment) : undefined;
  const left = named ? { read: named } : compileSide(node.left, environment);
  const right = areNamed ? { read: compileOperandOf(node.right, environment) } : compileSide(node.right, environment);
  if (operator === '=') return (scope) => areEqual(...sides(left, right, scope), time);
  if (operator === '!=') return (scope) => !areEqual(...sides(left, right, scope), time);
  const holds = ORDERS[operator] ?? (() => false);
  return (scope) => {
    const order = compareValues(...sides(left, right, scope), time);
    return order !== undefined && holds(order);
  };
}

interface Side<Scope> {
  read: Run<Scope>;
  /** For a quoted text that also names a property: what to read when the other side is no text. */
  property?: Run<Scope>;
}

/** Quoted text stays text, whatever it names, unless it is compared with something that no text can equal. */
function compileSide<Scope>(node: FormulaNode, environment: Environment<Scope>): Side<Scope> {
  return { read: compile(node, environment), property: quotedReference(node, environment) };
}

function sides<Scope>(left: Side<Scope>, right: Side<Scope>, scope: Scope): [FormulaValue, FormulaValue] {
  const a = left.read(scope);
  const b = right.read(scope);
  if (left.property && isNonText(b)) return [left.property(scope), b];
  if (right.property && isNonText(a)) return [a, right.property(scope)];
  return [a, b];
}

export function isNonText(value: FormulaValue): boolean {
  return typeof value === 'number' || typeof value === 'boolean' || value instanceof Date;
}

type FunctionCall = Extract<FormulaNode, { type: 'FunctionCall' }>;

function compileCall<Scope>(node: FunctionCall, environment: Environment<Scope>): Run<Scope> {
  const { at } = node;
  const name = node.name.toLowerCase();
  if (name === 'prop') return compilePropertyCall(node, environment);
  const implementation = IMPLEMENTATIONS[name];
  const args = implementation?.args ?? FORMULA_FUNCTIONS[name]?.args;
  if (!args) throw new FormulaError(`Unknown function: ${node.name}`, at);
  checkArguments(node, args);

  const { time } = environment;
  const given = node.arguments;
  if (!implementation) {
    if (name === 'if') return compileCondition(given, environment);
    const conditions = given.map((argument) => compileOperandOf(argument, environment));
    if (name === 'and') return (scope) => conditions.every((condition) => toBoolean(condition(scope)));
    return (scope) => conditions.some((condition) => toBoolean(condition(scope)));
  }
  const { run, texts = [] } = implementation;
  const values = given.map((argument, index) =>
    texts === 'all' || texts.includes(index) ? compile(argument, environment) : compileOperandOf(argument, environment),
  );
  const call = { time, at };
  return (scope) =>
    run(
      values.map((value) => value(scope)),
      call,
    );
}

function compileCondition<Scope>(given: FormulaNode[], environment: Environment<Scope>): Run<Scope> {
  const [test, whenTrue, whenFalse] = given;
  if (!test || !whenTrue) return () => null;
  const condition = compileOperandOf(test, environment);
  const yes = compile(whenTrue, environment);
  const no = whenFalse ? compile(whenFalse, environment) : () => null;
  return (scope) => (toBoolean(condition(scope)) ? yes(scope) : no(scope));
}

/** `prop("Due Date")` reaches a property whose name is no single word. */
function compilePropertyCall<Scope>(node: FunctionCall, environment: Environment<Scope>): Run<Scope> {
  const [name] = node.arguments;
  if (node.arguments.length !== 1 || name?.type !== 'Literal') {
    throw new FormulaError('prop needs the name of a property in quotes', node.at);
  }
  const reader = environment.reference(String(name.value));
  if (!reader) throw new FormulaError(`There is no property called "${name.value}"`, name.at);
  return reader;
}

function checkArguments(node: FunctionCall, args: readonly string[]): void {
  const least = args.filter((arg) => !arg.startsWith('...') && !arg.endsWith('?')).length;
  const most = args.some((arg) => arg.startsWith('...')) ? Number.POSITIVE_INFINITY : args.length;
  const count = node.arguments.length;
  if (count >= least && count <= most) return;
  throw new FormulaError(`${node.name} is written ${node.name}(${args.join(', ')})`, node.at);
}
