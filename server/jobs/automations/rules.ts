import { type FindPeople, readTypedList } from '../../../src/database/engine/transfer/typedLists';
import { compileValueReader, getWritableProperties } from '../../../src/database/engine/values/formValues';
import { isOptionId } from '../../../src/database/engine/values/options';
import { parseFormBoolean } from '../../../src/database/engine/values/plainValues';
import { kindOf } from '../../../src/database/engine/values/propertyTypes';
import { findNamedOption } from '../../../src/database/engine/values/values';
import type { DatabaseAutomation } from '../../../src/shared/automationRecords';
import type { FilterTree, PropertyValue, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import { lookupTable } from '../../../src/shared/objects';

/** A fault in an automation that its owner can correct. The message has no final period: the run history adds to it. */
export class AutomationError extends Error {}

function requireProperty(schema: readonly SchemaProperty[], id: unknown): SchemaProperty {
  const property = schema.find(({ property_id }) => property_id === id);
  if (!property) throw new AutomationError('A property that this automation uses no longer exists');
  return property;
}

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

/** The value to store for a text typed into the builder; null clears the cell. */
export async function toStoredValue(
  schema: readonly SchemaProperty[],
  propertyId: string,
  value: PropertyValue,
  time: TimeContext,
  findPeople: FindPeople,
): Promise<PropertyValue> {
  const property = requireProperty(schema, propertyId);
  const { property_name: name, property_type: type } = property;
  if (getWritableProperties([property]).length === 0) throw new AutomationError(`"${name}" cannot be edited`);
  const stored = compileValueReader(property, time)(value);
  if (value === null || value === '') return stored ?? null;
  const kind = kindOf(type);
  if (kind === 'option') {
    const option = findNamedOption(property, value);
    if (!option && isOptionId(value, type)) {
      throw new AutomationError(`The option of "${name}" that this automation sets was deleted`);
    }
    if (!option) throw new AutomationError(`"${value}" is not an option of "${name}"`);
    return option.id ?? option.name;
  }
  if (kind === 'options' || kind === 'people') {
    const entries = await readTypedList(property, value, findPeople);
    const unknown = entries.find((entry) => typeof entry === 'string' && !findNamedOption(property, entry));
    if (kind === 'options' && unknown) throw new AutomationError(`"${unknown}" is not an option of "${name}"`);
    return entries;
  }
  if (stored === undefined) throw new AutomationError(`"${value}" is not a value for "${name}"`);
  return stored;
}
