import type { FormulaNode, SchemaProperty, SelectOption } from '../../../shared/databaseTypes';
import { ROLLUP_FUNCTIONS } from '../rollup/catalog';
import { findOptionByName, normalizeSelectOptions } from '../values/options';
import { isChoice } from '../values/propertyTypes';
import { findEarlierNames, isQuoted } from './earlierNames';
import { expressionOf, isComparison, propertyFinder } from './evaluate';
import { compileFormulaReader, type FormulaReading, findPassedOn } from './references';
import { FormulaError, type FormulaToken } from './tokenize';

/** The properties of databases whose rollups read each other, by database. */
export type Schemas = ReadonlyMap<string | undefined, readonly SchemaProperty[]>;

export const quoteName = (name: string): string => `"${name.replace(/["\\]/g, '\\$&')}"`;

/** What a formula has to call a property: of two with one name, the name reaches only one. */
export const reachingName = (property: SchemaProperty, find: (name: string) => SchemaProperty | undefined): string =>
  find(property.property_name) === property ? property.property_name : property.property_id;

const PLAIN_NAME = /^[A-Za-z_]\w*$/;

/** A property goes on naming its options while it has another type. */
const optionsOf = (property: SchemaProperty | undefined): SelectOption[] =>
  normalizeSelectOptions(property?.property_config.options ?? property?.property_config.kept_options);

/** What formulas and settings call properties and options by. */
const namesIn = (schema: readonly SchemaProperty[]): Array<readonly [string, string]> =>
  schema.flatMap((property) => [
    [property.property_id, property.property_name] as const,
    // Settings call an option by its id, too, as long as its property is a choice.
    [`${property.property_id} `, String(isChoice(property.property_type))] as const,
    ...optionsOf(property).map(({ id, name }) => [`${property.property_id} ${id}`, name] as const),
  ]);

/** Whether a property or an option that was there before is called otherwise now. */
export function hasRenames(before: readonly SchemaProperty[], after: readonly SchemaProperty[]): boolean {
  const names = new Map(namesIn(after));
  return namesIn(before).some(([key, name]) => names.has(key) && names.get(key) !== name);
}

/** The result, or else what stands for a formula that cannot be read. Its own cells show what is wrong with it. */
export function ifReadable<Result>(read: () => Result, otherwise: Result): Result {
  try {
    return read();
  } catch (error) {
    if (error instanceof FormulaError) return otherwise;
    throw error;
  }
}

/**
 * Finds the properties whose options a property's value can name: itself, or those that a rollup or a formula shows, however
 * many others pass them on.
 */
function compileChoiceFinder(schemas: Schemas): (property: SchemaProperty) => readonly SchemaProperty[] {
  const known = new Map<SchemaProperty, readonly SchemaProperty[]>();
  const readers = new Map([...schemas].map(([id, schema]) => [id, compileFormulaReader(schema)]));

  function passedTo(property: SchemaProperty): SchemaProperty[] {
    const { database_id, property_type: type, property_config: config } = property;
    if (type === 'formula') {
      const read = readers.get(database_id);
      const reading = read && ifReadable(() => read(expressionOf(property)), undefined);
      return reading ? findPassedOn(reading.root, reading) : [];
    }
    if (type !== 'rollup' || ROLLUP_FUNCTIONS[String(config.function)]?.category !== 'display') return [];
    const find = (id: unknown, wanted: unknown) =>
      schemas.get(String(id ?? ''))?.find(({ property_id }) => property_id === wanted);
    const relation = find(database_id, config.relation_property_id);
    const shown = find(relation?.property_config.database_id, config.rollup_property_id);
    return shown ? [shown] : [];
  }

  return function choicesOf(property): readonly SchemaProperty[] {
    if (isChoice(property.property_type)) return [property];
    const found = known.get(property);
    if (found) return found;
    // One that depends on itself shows nothing.
    known.set(property, []);
    const choices = [...new Set(passedTo(property).flatMap(choicesOf))];
    known.set(property, choices);
    return choices;
  };
}

/** Prepares something once for each key. */
function memoize<Key, Result>(prepare: (key: Key) => Result): (key: Key) => Result {
  const known = new Map<Key, { result: Result }>();
  return (key) => {
    const found = known.get(key) ?? { result: prepare(key) };
    known.set(key, found);
    return found.result;
  };
}

export interface NameFollower {
  /** What a text that names an option beside a property's value has to be now; undefined when it names none. */
  followOption: (written: string, property: SchemaProperty) => string | undefined;
  /**
   * Rewrites a formula of a database so that it reads the same properties and looks for the same options. Fixed texts
   * stay, also those that spell a name, and so does a formula that cannot be read.
   */
  followInFormula: (expression: string, databaseId: string | undefined) => string;
}

/** Follows names after some properties and options have changed theirs. */
export function compileNameFollower(before: Schemas, after: Schemas): NameFollower {
  const choicesOf = compileChoiceFinder(before);
  const laterOf = ({ database_id, property_id }: SchemaProperty) =>
    after.get(database_id)?.find((one) => one.property_id === property_id);

  const followerOf = memoize((choice: SchemaProperty) => {
    const options = optionsOf(choice);
    const names = new Map(optionsOf(laterOf(choice)).map(({ id, name }) => [id, name]));
    return (written: string): string | undefined => {
      const option = findOptionByName(options, written);
      if (!option) return undefined;
      const name = names.get(option.id) ?? option.name;
      return name === option.name ? written : name;
    };
  });
  const followOption: NameFollower['followOption'] = (written, property) => {
    const names = choicesOf(property).flatMap((choice) => followerOf(choice)(written) ?? []);
    return names.find((name) => name !== written) ?? names[0];
  };

  const rewriterOf = memoize((databaseId: string | undefined) => {
    const schema = before.get(databaseId) ?? [];
    const read = compileFormulaReader(schema);
    const findBefore = propertyFinder(schema);
    const findAfter = propertyFinder(after.get(databaseId) ?? []);
    const renamedProperty = (old: SchemaProperty, written: string, type: FormulaToken['type']): string | undefined => {
      const property = laterOf(old);
      if (!property) return undefined;
      const isNameUnaffected = property.property_name === old.property_name || written !== old.property_name;
      if (isNameUnaffected && findAfter(written) === property) return undefined;
      const name = reachingName(property, findAfter);
      const bare = PLAIN_NAME.test(name) ? name : `prop(${quoteName(name)})`;
      return type === 'STRING' ? quoteName(name) : bare;
    };
    return (expression: string): string => {
      const reading = read(expression);
      const choices = findNamedChoices(reading);
      const earlierNames = findEarlierNames(reading.root, findBefore);
      return reading.tokens.reduceRight((text, { type, value, at = 0, end }) => {
        const written = String(value);
        const property = reading.properties.get(at);
        const option = choices
          .get(at)
          ?.map((choice) => followOption(earlierNames.get(at) ?? written, choice))
          .find((name) => name !== undefined && name !== written);
        const renamed = property ? renamedProperty(property, written, type) : option && quoteName(option);
        return renamed === undefined ? text : text.slice(0, at) + renamed + text.slice(end);
      }, expression);
    };
  });
  return {
    followOption,
    followInFormula: (expression, databaseId) => ifReadable(() => rewriterOf(databaseId)(expression), expression),
  };
}

/** The places of the quoted texts that may name an option, as in `Stage = "Done"`, with the properties that they go with. */
function findNamedChoices(reading: FormulaReading): Map<number, readonly SchemaProperty[]> {
  const choices = new Map<number, readonly SchemaProperty[]>();
  const passedOn = (node: FormulaNode | undefined) => (node ? findPassedOn(node, reading) : []);
  /** `beside` are the properties whose values the node's own value is compared with, or takes the place of. */
  function visit(node: FormulaNode, beside: readonly SchemaProperty[] = []): void {
    switch (node.type) {
      case 'Literal':
        if (isQuoted(node) && !reading.properties.has(node.at)) choices.set(node.at ?? 0, beside);
        break;
      case 'PropertyReference':
        break;
      case 'UnaryExpression':
        visit(node.operand);
        break;
      case 'BinaryExpression': {
        const isCompared = isComparison(node.operator);
        visit(node.left, isCompared ? passedOn(node.right) : []);
        visit(node.right, isCompared ? passedOn(node.left) : []);
        break;
      }
      case 'FunctionCall': {
        const name = node.name.toLowerCase();
        const [first, ...others] = node.arguments;
        if (first) visit(first, name === 'upper' || name === 'lower' ? beside : []);
        const named = name === 'if' ? [...beside, ...passedOn(node)] : passedOn(first);
        for (const other of others) visit(other, ['if', 'contains', 'replace'].includes(name) ? named : []);
      }
    }
  }
  visit(reading.root);
  return choices;
}
