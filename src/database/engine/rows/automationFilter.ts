import type { DatabaseAutomation } from '../../../shared/automationRecords';
import type { FilterTree, SchemaProperty } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { lookupTable } from '../../../shared/objects';
import { mergeViewFilters } from '../query/filter';
import { parseFormBoolean } from '../values/plainValues';
import { kindOf } from '../values/propertyTypes';
import { AutomationError, requireProperty } from './configuredValues';

/** The filter condition for each automation condition: with a value, and with a blank one. */
const CONDITIONS = lookupTable<string, [string, string]>({
  equals: ['equals', 'is_empty'],
  does_not_equal: ['not_equals', 'is_not_empty'],
  contains: ['contains', 'is_not_empty'],
  is_empty: ['is_empty', 'is_empty'],
  is_not_empty: ['is_not_empty', 'is_not_empty'],
});

/** The rows that an automation is about: those of its view, if it is limited to one, that meet its conditions. */
export const automationFilter = (
  automation: Pick<DatabaseAutomation, 'conditions'>,
  schema: readonly SchemaProperty[],
  viewFilter: unknown,
): FilterTree => mergeViewFilters({ viewFilter, defaultFilter: conditionFilter(automation, schema) });

/** The conditions as a filter. A filter skips rules that it cannot apply; here that would edit every row, so they fail. */
function conditionFilter(
  { conditions }: Pick<DatabaseAutomation, 'conditions'>,
  schema: readonly SchemaProperty[],
): FilterTree {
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
