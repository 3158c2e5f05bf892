/*
 * Decides which color rule applies to a row or a cell and names the classes and CSS variables for
 * it. Stored rules first pass through normalizeColorRules, which gives them one shape and drops
 * those without effect. The style functions then take the first match in order. Compiled filters
 * are remembered by rule object, so the normalized list should be kept: normalizing again creates
 * new objects, whose filters are compiled anew.
 */
import type { ConditionalColorRule, DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { ON_DEVICE, wallMidnight } from '../dates/calendar';
import { compileFilter, normalizeFilterTree, type RowTest } from '../query/filter';
import { OPTION_COLOR_NAMES } from '../values/presentation';

export type ColorRuleTarget = ConditionalColorRule['target'];

/** What a colored row or cell adds to its element. */
export interface ColorRuleStyle {
  className: string;
  style: Record<`--${string}`, string>;
}

/** The rules of a view that can color something, in their order. */
export function normalizeColorRules(stored: unknown, schema: readonly SchemaProperty[]): ConditionalColorRule[] {
  if (!Array.isArray(stored)) return [];
  // Inactive rules are dropped only after numbering, so a rule without an id is named by its
  // stored position: the second stays color-rule-2 when the first is disabled.
  return stored.map((rule, index) => normalizeColorRule(rule, index, schema)).filter(isActive);
}

function isActive({ enabled, color, filter, target, target_property_id }: ConditionalColorRule): boolean {
  return enabled && color !== 'default' && filter !== null && (target === 'row' || target_property_id !== '');
}

function normalizeColorRule(value: unknown, index: number, schema: readonly SchemaProperty[]): ConditionalColorRule {
  // Anything but an object becomes a rule with the default color and no filter, which isActive
  // then drops.
  const stored = isRecord(value) ? value : {};
  const target = stored.target === 'cell' ? 'cell' : 'row';
  const wanted = stored.target_property_id || stored.targetPropertyId;
  // A cell rule whose property is not in the schema ends with an empty id and is dropped as well.
  const property = target === 'cell' && schema.find((candidate) => candidate.property_id === wanted);
  return {
    id: stored.id ? String(stored.id) : `color-rule-${index + 1}`,
    name: stored.name ? String(stored.name) : `Rule ${index + 1}`,
    enabled: stored.enabled !== false,
    target,
    target_property_id: property ? property.property_id : '',
    color: isOneOf(OPTION_COLOR_NAMES, stored.color) ? stored.color : 'default',
    filter: readFilter(stored.filter || stored.query),
  };
}

/**
 * Accepts a tree with a list of filters, or a single condition, which becomes a list of
 * conditions. Anything else gives null, and the rule is dropped.
 */
function readFilter(filter: unknown): ConditionalColorRule['filter'] {
  if (!isRecord(filter)) return null;
  const tree = normalizeFilterTree(filter);
  if (Array.isArray(filter.filters)) return tree;
  return filter.property && filter.condition ? tree.filters.filter((node) => 'property' in node) : null;
}

interface CompiledRule {
  schema: readonly SchemaProperty[];
  /** Compiled rules expire, because relative dates such as "today" change. */
  day: number;
  test: RowTest;
}

/**
 * Entries go away with their rules. The key is the object itself, so a filter changed in place
 * would keep its old test; replace the rule instead.
 */
const compiledRules = new WeakMap<ConditionalColorRule, CompiledRule>();

export function rowMatchesColorRule(
  row: DatabaseRow | null | undefined,
  rule: ConditionalColorRule,
  schema: readonly SchemaProperty[],
): boolean {
  if (!row || !rule.filter) return false;
  const day = wallMidnight(Date.now(), 'local');
  let compiled = compiledRules.get(rule);
  // Without an entry the first comparison is already true, so the day is read only from an
  // existing one. The schema is compared by identity: an equal copy compiles again.
  if (compiled?.schema !== schema || compiled.day !== day) {
    // When the filter compiles to nothing, the rule matches every row.
    compiled = { schema, day, test: compileFilter(rule.filter, schema, ON_DEVICE) ?? (() => true) };
    compiledRules.set(rule, compiled);
  }
  return compiled.test(row);
}

export function getColorRuleStyle(
  rule: Pick<ConditionalColorRule, 'color'> | null | undefined,
  target: ColorRuleTarget,
): ColorRuleStyle {
  if (!rule?.color || rule.color === 'default') return { className: '', style: {} };
  const name = `notion-db-color-rule-${target}`;
  // For a row and the color red, the classes end in -row and -row-red. The variables depend on the
  // color alone, so the stylesheet needs an accent and a background for each color name.
  return {
    className: `${name} ${name}-${rule.color}`,
    style: {
      '--notion-db-color-rule-accent': `var(--notion-db-color-rule-${rule.color}-accent)`,
      '--notion-db-color-rule-background': `var(--notion-db-color-rule-${rule.color}-background)`,
    },
  };
}

/** The style of the first row rule that the row matches. */
export function getRowColorRuleStyle(
  row: DatabaseRow,
  rules: readonly ConditionalColorRule[],
  schema: readonly SchemaProperty[],
): ColorRuleStyle {
  const rule = rules.find((candidate) => candidate.target === 'row' && rowMatchesColorRule(row, candidate, schema));
  return getColorRuleStyle(rule, 'row');
}

/** The style of the first rule for the cell's property that the row matches. */
export function getCellColorRuleStyle(
  row: DatabaseRow,
  property: Pick<SchemaProperty, 'property_id'>,
  rules: readonly ConditionalColorRule[],
  schema: readonly SchemaProperty[],
): ColorRuleStyle {
  // Target and property are compared first, so filters run only for rules of this column. With no
  // match the style is empty.
  const rule = rules.find(
    (candidate) =>
      candidate.target === 'cell' &&
      candidate.target_property_id === property.property_id &&
      rowMatchesColorRule(row, candidate, schema),
  );
  return getColorRuleStyle(rule, 'cell');
}
