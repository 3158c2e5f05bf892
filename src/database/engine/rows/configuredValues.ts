import type { DatabaseRow, PropertyValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { isBareDay } from '../dates/calendar';
import { normalizeDateConfig, readStart, toStartDate, zoneOfConfig } from '../dates/dates';
import { moveDateTo } from '../layouts/days';
import type { readTypedList } from '../transfer/typedLists';
import { compileValueReader, getWritableProperties } from '../values/formValues';
import { isOptionId, normalizeSelectOptions } from '../values/options';
import { isChoice, kindOf } from '../values/propertyTypes';
import { findOption, getPropertyOptions, getPropertyValue, isEmptyValue } from '../values/values';

/*
 * What buttons and automations set. Their settings are older than the rows, the columns and the options that they meet:
 * what names nothing any more is an error, as storing it would empty the cell.
 */

/** A fault in an automation or a button that its owner can correct. The message has no final period: others add to it. */
export class AutomationError extends Error {}

export function requireProperty(schema: readonly SchemaProperty[], id: unknown): SchemaProperty {
  const property = schema.find(({ property_id }) => property_id === id);
  if (!property) throw new AutomationError('A property that this uses no longer exists');
  return property;
}

/** How a text is read that may name several people or options. */
type ReadList = (property: SchemaProperty, typed: PropertyValue) => ReturnType<typeof readTypedList>;

/**
 * The value to store for a configured one; null clears the cell. Only lists have to be waited for. `row` is the one whose
 * value changes, where there is one.
 */
export function toConfiguredValue(
  property: SchemaProperty,
  configured: PropertyValue,
  time: TimeContext,
  readList: ReadList,
  row?: DatabaseRow,
): PropertyValue | Promise<PropertyValue> {
  const { property_name: name, property_type: type, property_config: config } = property;
  if (getWritableProperties([property]).length === 0) throw new AutomationError(`"${name}" cannot be edited`);
  const kind = kindOf(type);
  // Older settings may hold the id of an option though their property has none any more. It stands for the name.
  const known = isChoice(type) ? [] : normalizeSelectOptions(config.kept_options);
  const value = known.find(({ id }) => id === configured)?.name ?? configured;
  if (isEmptyValue(value)) return compileValueReader(property, time)(value) ?? null;

  if (kind === 'options' || kind === 'people') {
    return readList(property, value).then((entries) => {
      if (kind === 'options') for (const entry of entries) requireOption(property, entry);
      return entries;
    });
  }
  if (kind === 'option') return requireOption(property, value);
  const stored = compileValueReader(property, time)(value);
  if (stored === undefined) throw new AutomationError(`"${value}" is not a value for "${name}"`);
  if (kind !== 'date' || !row || typeof stored !== 'string') return stored;
  const zone = zoneOfConfig(normalizeDateConfig(config), time);
  const before = getPropertyValue(row, property);
  // A day without a time leaves the time as it is, where there is one.
  const keepsTime = isBareDay(value) && !isBareDay(readStart(before)) && toStartDate(before, zone) !== null;
  return moveDateTo(before, keepsTime ? value : stored, zone);
}

/** A name alone could be taken for the id of a deleted option, so the id is stored. */
function requireOption(property: SchemaProperty, value: PropertyValue): PropertyValue {
  if (typeof value === 'object') return value;
  const option = findOption(getPropertyOptions(property), value);
  if (option) return option.id ?? option.name;
  const name = property.property_name;
  throw new AutomationError(
    isOptionId(value, property.property_type)
      ? `The option of "${name}" that this sets was deleted`
      : `"${value}" is not an option of "${name}"`,
  );
}
