/*
 * Builds the filter conditions behind color rules, both for a new rule and for showing a stored
 * one. Both ways start from conditionOn, which picks a condition and a value that suit the
 * property's type.
 */
import type { FilterRule, JsonRecord, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { normalizeFilterTree } from '../../engine/query/filter';
import { conditionsOfRule, defaultFilterValue, getFilterConditions } from '../../filters';

function defaultCondition(property: SchemaProperty | undefined): string {
  const offered = getFilterConditions(property?.property_type).map(({ value }) => value);
  return offered.includes('is_not_empty') ? 'is_not_empty' : (offered[0] ?? 'equals');
}

/**
 * The default condition also steps in when undefined is passed explicitly. shownCondition relies
 * on this when the property's type does not know the stored condition.
 */
export function conditionOn(property: SchemaProperty | undefined, condition = defaultCondition(property)): FilterRule {
  return { property: property?.property_id ?? '', condition, value: defaultFilterValue(property, condition) };
}

export const createColorRule = (properties: readonly SchemaProperty[]): JsonRecord => ({
  id: `color-rule-${Date.now()}`,
  name: 'Color rule',
  enabled: true,
  target: 'row',
  target_property_id: '',
  color: 'blue',
  filter: conditionOn(properties[0]),
});

/** The one condition that the editor shows of a stored rule: the first, fitted to a property that still exists. */
export function shownCondition(
  rule: JsonRecord,
  properties: readonly SchemaProperty[],
): { condition: FilterRule; property: SchemaProperty | undefined } {
  const first = asRecord(normalizeFilterTree(rule.filter ?? rule.query).filters[0]);
  // A rule whose property no longer exists falls back to the first one, and its condition is then
  // looked up for that property's type.
  const property = properties.find(({ property_id }) => property_id === first.property) ?? properties[0];
  const known = conditionsOfRule(property?.property_type, String(first.condition));
  const offered = known.find(({ value }) => value === first.condition);
  const condition = conditionOn(property, offered?.value);
  // Only a null or missing value gives way to the default; a stored 0 or false is kept.
  return { condition: { ...condition, value: first.value ?? condition.value }, property };
}
