/*
 * Defines which conditions and values a filter rule can have for each type of property, and fits
 * rules to them. A property type leads to a value kind, and `BY_KIND` gives that kind its control
 * and its list of conditions. `normalizeFilterQuery` turns a stored filter into an editable tree
 * and passes only rules that cannot stand as they are to `normalizeFilterRule`, which the editors
 * also use after a change. These functions return new rules and trees and do not modify those they
 * are given.
 */
import type {
  DatabaseRow,
  FilterCondition,
  FilterNode,
  FilterRule,
  FilterTree,
  PropertyType,
  SchemaProperty,
} from '../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../shared/objects';
import { RELATIVE_DATE_CONDITIONS, VALUELESS_FILTER_CONDITIONS } from '../engine/query/conditions';
import { isCompleteFilterRule } from '../engine/query/filter';
import { kindOf, type ValueKind } from '../engine/values/propertyTypes';
import { compileRawAccessor, findOption, getPropertyOptions } from '../engine/values/values';

/**
 * `value` is what a rule stores, and `label` is only shown.
 */
export interface Choice {
  value: string;
  label: string;
}

/**
 * The type demands a label for each condition, so this table also serves as the list of known
 * conditions at run time.
 */
const LABELS: Record<FilterCondition, string> = {
  equals: 'Equals',
  not_equals: 'Does not equal',
  contains: 'Contains',
  not_contains: 'Does not contain',
  contains_any: 'Contains any of',
  contains_all: 'Contains all of',
  contains_none: 'Contains none of',
  starts_with: 'Starts with',
  ends_with: 'Ends with',
  greater_than: 'Greater than',
  less_than: 'Less than',
  greater_than_or_equal: 'Greater than or equal to',
  less_than_or_equal: 'Less than or equal to',
  before: 'Before',
  after: 'After',
  on_or_before: 'On or before',
  on_or_after: 'On or after',
  is_empty: 'Is empty',
  is_not_empty: 'Is not empty',
  today: 'Is today',
  yesterday: 'Is yesterday',
  tomorrow: 'Is tomorrow',
  past_week: 'Is within the past week',
  next_week: 'Is within the next week',
  past_month: 'Is within the past month',
  next_month: 'Is within the next month',
};

/**
 * `hasOwn` keeps inherited names such as 'toString' from passing as conditions, which `in` would
 * let through.
 */
const isKnownCondition = (condition: string): condition is FilterCondition => Object.hasOwn(LABELS, condition);

const labeled = (...conditions: FilterCondition[]): Choice[] =>
  conditions.map((value) => ({ value, label: LABELS[value] }));

/**
 * The order within these lists matters beyond display: the first entry of the list for a type
 * replaces a condition that the type does not offer.
 */
const EQUALITY = labeled('equals', 'not_equals');
const EMPTINESS = labeled('is_empty', 'is_not_empty');
const TEXT = [...EQUALITY, ...labeled('contains', 'not_contains', 'starts_with', 'ends_with'), ...EMPTINESS];
const OPTION = [...EQUALITY, ...labeled('contains', 'not_contains'), ...EMPTINESS];
const LIST = [...labeled('contains_any', 'contains_all', 'contains_none'), ...EMPTINESS];
/**
 * The relative dates come first, so a date rule with an unsuitable condition turns into one that
 * needs no value.
 */
const DATE = [
  ...labeled(...RELATIVE_DATE_CONDITIONS, 'equals', 'before', 'after', 'on_or_before', 'on_or_after'),
  ...EMPTINESS,
];

/**
 * 'none' appears in no entry of `BY_KIND`, because it follows from the condition and not from the
 * type.
 */
export type FilterValueKind = 'none' | 'checkbox' | 'multi-option' | 'option' | 'date' | 'number' | 'text';

/**
 * Pairs each kind with its control and its conditions. The kind `author` is listed as 'text', but
 * `FilterValueEditor` shows a select when the property holds user ids.
 */
const BY_KIND: Record<ValueKind, [FilterValueKind, Choice[]]> = {
  text: ['text', TEXT],
  url: ['text', TEXT],
  contact: ['text', TEXT],
  place: ['text', TEXT],
  number: [
    'number',
    [...EQUALITY, ...labeled('greater_than', 'less_than', 'greater_than_or_equal', 'less_than_or_equal'), ...EMPTINESS],
  ],
  option: ['option', OPTION],
  options: ['multi-option', LIST],
  people: ['multi-option', LIST],
  date: ['date', DATE],
  time: ['date', DATE],
  checkbox: [
    'checkbox',
    [
      { value: 'equals', label: 'Is' },
      { value: 'not_equals', label: 'Is not' },
    ],
  ],
  id: ['text', EQUALITY],
  button: ['text', EQUALITY],
  author: ['text', EQUALITY],
  files: ['text', EQUALITY],
  result: ['text', EQUALITY],
  links: ['text', EQUALITY],
};

/**
 * The arrays returned are shared by all callers and must not be modified.
 */
export const getFilterConditions = (type: PropertyType | undefined): Choice[] =>
  type === undefined ? EQUALITY : BY_KIND[kindOf(type)][1];

/** The same with that of a rule which was made when its property had another type. It still decides what is shown. */
export function conditionsOfRule(type: PropertyType | undefined, condition: string): Choice[] {
  const offered = getFilterConditions(type);
  if (!isKnownCondition(condition) || offered.some(({ value }) => value === condition)) return offered;
  // Builds a new array instead of adding to the shared one. For a text property and
  // `greater_than`, "Greater than" comes first, followed by the usual text conditions, so the
  // select can show the rule's real condition.
  return [...labeled(condition), ...offered];
}

export function getFilterValueKind(property: SchemaProperty | undefined, condition: string): FilterValueKind {
  // The condition is checked before the type: a date rule has no value with `today`, but has a
  // date with `equals`.
  if (!property || isOneOf(VALUELESS_FILTER_CONDITIONS, condition)) return 'none';
  return BY_KIND[kindOf(property.property_type)][0];
}

export const propertyOptions = (properties: readonly SchemaProperty[]): Choice[] =>
  properties.map(({ property_id, property_name }) => ({ value: property_id, label: property_name || 'Untitled' }));

/**
 * `||` skips empty texts as well as missing ones, so an option with a blank name goes by its value
 * or else its id.
 */
const optionName = (option: Record<string, unknown>) => String(option.name || option.value || option.id || '');
const toTrimmedText = (value: unknown) => String(value || '').trim();

const personName = (person: unknown) =>
  toTrimmedText(isRecord(person) ? person.name || person.email || person.id : person);

/** The names that a rule's value stands for. The engine also accepts an option's id, and a deleted option keeps its name. */
export function chosenNames(property: SchemaProperty, value: unknown): string[] {
  const options = getPropertyOptions(property);
  const entries: unknown[] = Array.isArray(value) ? value : [value];
  // An entry is first looked up as an option, so with an option `o2` named Done, 'o2' gives
  // 'Done'. A deleted 'Gone' matches none and passes through `personName` as its own text. A
  // single value is treated as a list of one, and entries without any text are dropped.
  return entries.map((entry) => optionName(findOption(options, entry) ?? {}) || personName(entry)).filter(Boolean);
}

/** The names that a new value can be chosen from: the property's options, or the people in the rows. */
export function getFilterValueOptions(property: SchemaProperty, rows: readonly DatabaseRow[] = []): string[] {
  // People are read from the raw cells, and rows whose cell is not a list are skipped. Without
  // rows, a people property therefore offers nobody.
  const names =
    kindOf(property.property_type) === 'people'
      ? rows.map(compileRawAccessor(property)).filter(Array.isArray).flat().map(personName)
      : getPropertyOptions(property).map(optionName);
  return [...new Set(names)].filter(Boolean);
}

/**
 * The value that a fresh rule starts with. A multi-option rule starts with an empty list, which
 * `normalizeFilterRule` then fills with the first choice, since that function has the rows to find
 * people in.
 */
export function defaultFilterValue(property: SchemaProperty | undefined, condition: string): unknown {
  const kind = getFilterValueKind(property, condition);
  if (kind === 'checkbox') return 'true';
  if (kind === 'option' && property) return getFilterValueOptions(property)[0] ?? '';
  return kind === 'multi-option' ? [] : '';
}

/** A number or date field would look empty with any other text, which would go on filtering unseen. */
function isShowable(value: unknown, kind: FilterValueKind): boolean {
  // Lists and missing values are ruled out before any parsing. An empty text passes for a number
  // because `Number('')` is 0, and for a date it fails, but the caller then puts '' in its place
  // anyway.
  if (Array.isArray(value) || value === null || value === undefined) return false;
  if (typeof value !== 'string') return true;
  if (kind === 'number') return !Number.isNaN(Number(value));
  return kind !== 'date' || !Number.isNaN(Date.parse(value));
}

function normalizeValue(value: unknown, kind: FilterValueKind, property: SchemaProperty, rows: readonly DatabaseRow[]) {
  if (kind === 'none') return '';
  // Only false and 'false' stay false, so a leftover such as 'abc' becomes 'true'.
  if (kind === 'checkbox') return value === 'false' || value === false ? 'false' : 'true';
  if (kind !== 'option' && kind !== 'multi-option') return isShowable(value, kind) ? value : '';

  const choices = getFilterValueOptions(property, rows);
  // A rule such as "contains none of Anna" hides every row that names her.
  const isChoice = (name: string) => kindOf(property.property_type) === 'people' || choices.includes(name);
  // A multi-option rule keeps names only from a list. With the options Open and Done, the single
  // text 'Done' gives ['Open'], while ['Gone', 'Done'] gives ['Done'].
  const kept = kind === 'option' || Array.isArray(value) ? chosenNames(property, value).filter(isChoice) : [];
  if (kind === 'option') return kept[0] ?? choices[0] ?? '';
  // Falls back to a list of at most one name, which is empty when there is nothing to choose from.
  return kept.length > 0 ? kept : choices.slice(0, 1);
}

/** Fits a rule's condition and value to its property. */
export function normalizeFilterRule(
  rule: FilterRule,
  property: SchemaProperty | undefined,
  rows: readonly DatabaseRow[] = [],
): FilterRule {
  const offered = getFilterConditions(property?.property_type);
  // The condition is settled before the value, because the value's kind depends on it: once
  // `contains` on a date has become `today`, the value has to be ''.
  const condition = (offered.find(({ value }) => value === rule.condition) ?? offered[0])?.value ?? 'equals';
  return {
    ...rule,
    property: property?.property_id ?? rule.property,
    condition,
    value: property ? normalizeValue(rule.value, getFilterValueKind(property, condition), property, rows) : '',
  };
}

/** The editable tree of a stored filter. Every node gets an id; a rule on a deleted property moves to the first one. */
export function normalizeFilterQuery(
  stored: unknown,
  properties: readonly SchemaProperty[],
  rows: readonly DatabaseRow[],
  makeId: () => string,
): FilterTree {
  // A group asks for its id before its children are converted, so with a counting `makeId` the
  // numbers follow the tree from the top down. `FilterPopover` relies on that order staying the
  // same between runs.
  const idOf = (node: Record<string, unknown>) => (node.id ? String(node.id) : makeId());
  // Any operator other than "or", in upper or lower case, becomes 'and', also a missing one.
  // Entries that are not objects are dropped.
  const toGroup = (group: Record<string, unknown>): FilterTree => ({
    id: idOf(group),
    operator: String(group.operator).toLowerCase() === 'or' ? 'or' : 'and',
    filters: (Array.isArray(group.filters) ? group.filters : []).filter(isRecord).map(toNode),
  });
  const toNode = (node: Record<string, unknown>): FilterNode => {
    if (Array.isArray(node.filters)) return toGroup(node);
    // `??` keeps a value of 0 or false, which `||` would turn into ''.
    const rule = {
      id: idOf(node),
      property: String(node.property ?? ''),
      condition: String(node.condition || 'equals'),
      value: node.value ?? '',
    };
    // The rows are filtered by a rule as it is, also when its option was deleted or its property got another type.
    const isStored = properties.some(({ property_id }) => property_id === rule.property);
    // With no properties at all, `properties[0]` is undefined, and the rule keeps the property it
    // names but loses its value.
    return isStored && isKnownCondition(rule.condition) ? rule : normalizeFilterRule(rule, properties[0], rows);
  };
  // A bare list becomes the content of an 'and' group. Anything without a list of filters, such as
  // null, opens as an empty group.
  if (Array.isArray(stored)) return toGroup({ filters: stored });
  return toGroup(isRecord(stored) && Array.isArray(stored.filters) ? stored : {});
}

/** The number of complete rules in a tree or a list, at any depth. */
export function countFilterRules(filter: unknown): number {
  // A node without a list of children is counted as a rule, which adds 1 if it is complete and 0
  // if not. An empty group adds 0, and so does null.
  const children: unknown = isRecord(filter) ? filter.filters : filter;
  if (!Array.isArray(children)) return Number(isCompleteFilterRule(filter));
  return children.reduce((count: number, child) => count + countFilterRules(child), 0);
}
