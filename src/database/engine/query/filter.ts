import type {
  DatabaseRow,
  FilterNode,
  FilterRule,
  FilterTree,
  SchemaProperty,
  TimeContext,
} from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { compileAccessor } from '../values/values';
import { compileCondition, VALUELESS_FILTER_CONDITIONS } from './conditions';

function isTree(node: FilterNode): node is FilterTree {
  return 'filters' in node;
}

/** A filter in any stored form as a tree; a list means that all its rules must hold. */
export function normalizeFilterTree(value: unknown): FilterTree {
  const node = Array.isArray(value) ? normalizeNode({ filters: value }) : normalizeNode(value);
  if (!node) return { operator: 'and', filters: [] };
  return isTree(node) ? node : { operator: 'and', filters: [node] };
}

function normalizeNode(value: unknown): FilterNode | null {
  if (Array.isArray(value)) return normalizeNode({ filters: value });
  if (!isRecord(value)) return null;
  const id = value.id ? { id: String(value.id) } : {};
  if (Array.isArray(value.filters)) {
    return {
      ...id,
      operator: String(value.operator).toLowerCase() === 'or' ? 'or' : 'and',
      filters: value.filters.map(normalizeNode).filter((node) => node !== null),
    };
  }
  if (!value.property) return null;
  return {
    ...id,
    property: String(value.property),
    condition: value.condition ? String(value.condition) : 'equals',
    value: value.value,
  };
}

/** Whether a node is a rule that can be applied: a half-written one must not hide rows. */
export function isCompleteFilterRule(node: unknown): node is FilterRule {
  if (!isRecord(node) || Array.isArray(node.filters) || !node.property || !node.condition) return false;
  return isOneOf(VALUELESS_FILTER_CONDITIONS, node.condition) || isGiven(node.value);
}

function isGiven(value: unknown): boolean {
  if (value === null || value === undefined) return false;
  if (typeof value === 'string') return value.trim() !== '';
  if (Array.isArray(value)) return value.length > 0;
  if (value instanceof Date) return !Number.isNaN(value.getTime());
  return isRecord(value) ? Object.values(value).some(isGiven) : true;
}

/** The tree without incomplete rules and empty groups; null when nothing is left. */
export function pruneFilterTree(tree: FilterTree): FilterTree | null {
  const filters = tree.filters
    .map((node) => (isTree(node) ? pruneFilterTree(node) : isCompleteFilterRule(node) ? node : null))
    .filter((node) => node !== null);
  return filters.length > 0 ? { ...tree, filters } : null;
}

/** What a view shows: the database's own filter and then the view's. */
export function mergeViewFilters({
  viewFilter,
  defaultFilter,
}: {
  viewFilter?: unknown;
  defaultFilter?: unknown;
}): FilterTree {
  const view = pruneFilterTree(normalizeFilterTree(viewFilter));
  const base = pruneFilterTree(normalizeFilterTree(defaultFilter));
  if (view && base) return { operator: 'and', filters: [base, view] };
  return view ?? base ?? { operator: 'and', filters: [] };
}

/** The properties that a filter's complete rules read. */
export function filteredPropertyIds(filter: unknown): string[] {
  const idsOf = (node: FilterNode): string[] => (isTree(node) ? node.filters.flatMap(idsOf) : [node.property]);
  const tree = pruneFilterTree(normalizeFilterTree(filter));
  return tree ? idsOf(tree) : [];
}

/** The filter without the rules of one property, and without the groups that then are empty. */
export function withoutPropertyRules(filter: unknown, propertyId: string): FilterTree {
  const strip = (tree: FilterTree): FilterTree => ({
    ...tree,
    filters: tree.filters.flatMap((node) => {
      if (!isTree(node)) return node.property === propertyId ? [] : node;
      const left = strip(node);
      return left.filters.length > 0 ? left : [];
    }),
  });
  return strip(normalizeFilterTree(filter));
}

export type RowTest = (row: DatabaseRow) => boolean;

/** Prepares a stored filter once for many rows; null when it lets every row through. */
export function compileFilter(
  filter: unknown,
  schema: readonly SchemaProperty[],
  context: TimeContext,
): RowTest | null {
  const tree = pruneFilterTree(normalizeFilterTree(filter));
  if (!tree) return null;
  const properties = new Map<string, SchemaProperty>();
  for (const property of schema) {
    if (!properties.has(property.property_id)) properties.set(property.property_id, property);
  }

  const compile = (node: FilterNode): RowTest => {
    if (isTree(node)) {
      const tests = node.filters.map(compile);
      const [only] = tests;
      if (only && tests.length === 1) return only;
      return node.operator === 'or'
        ? (row) => tests.some((test) => test(row))
        : (row) => tests.every((test) => test(row));
    }
    const property = properties.get(node.property);
    if (!property) return () => true;
    const read = compileAccessor(property);
    const evaluateFilterCondition = compileCondition(property, node, context);
    return (row) => evaluateFilterCondition(read(row));
  };
  return compile(tree);
}

/** The rows that pass, in their order. */
export function filterRows<Row extends DatabaseRow>(
  rows: Row[],
  filter: unknown,
  schema: readonly SchemaProperty[],
  context: TimeContext,
): Row[] {
  const test = compileFilter(filter, schema, context);
  return test ? rows.filter(test) : rows;
}
