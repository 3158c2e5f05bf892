import { AutomationError, requireProperty } from '../../../src/database/engine/rows/configuredValues';
import { parseFormBoolean } from '../../../src/database/engine/values/plainValues';
import { kindOf } from '../../../src/database/engine/values/propertyTypes';
import type { DatabaseAutomation } from '../../../src/shared/automationRecords';
import type { FilterTree, SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import { lookupTable } from '../../../src/shared/objects';

/** The filter condition for each automation condition: with a value, and with a blank one. */
const CONDITIONS = lookupTable<string, [string, string]>({
  equals: ['equals', 'is_empty'],
  does_not_equal: ['not_equals', 'is_not_empty'],
  contains: ['contains', 'is_not_empty'],
  is_empty: ['is_empty', 'is_empty'],
  is_not_empty: ['is_not_empty', 'is_not_empty'],
});

/** The conditions as a filter. A filter skips rules that it cannot apply; here that would edit every row, so they fail. */
export function conditionFilter({ conditions }: DatabaseAutomation, schema: readonly SchemaProperty[]): FilterTree {
  const filters = conditions.rules.map(asRecord).map((rule) => {
    const { property_id: property, property_type: type } = requireProperty(schema, rule.property);
    const names = CONDITIONS[String(rule.condition)];
    if (!names) throw new AutomationError(`The condition "${rule.condition}" is not known`);
    const value = String(rule.value ?? '').trim();
    const condition = names[value === '' ? 1 : 0];
    if (kindOf(type) !== 'checkbox') return { property, condition, value };
    const isAboutEmptiness = condition.startsWith('is_');
    return isAboutEmptiness
      ? { property, condition: 'equals', value: condition === 'is_not_empty' }
      : { property, condition, value: parseFormBoolean(value) };
  });
  return { operator: conditions.operator === 'or' ? 'or' : 'and', filters };
}
