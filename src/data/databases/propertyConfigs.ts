/*
 * Decides whether the settings of a property may be saved, and supplies the colors to choose from.
 * A table gives each property type a list of checks, and every check pairs a message with a test
 * that returns true when the settings are fine. The validator looks up the type, runs its tests on
 * the settings and hands back the messages of those that failed, so callers get reasons instead of
 * an exception.
 */
import { DATE_FORMATS, REMINDER_OFFSETS, TIME_ZONE_MODES } from '../../database/engine/dates/dates';
import { BUTTON_ACTIONS, BUTTON_COLORS } from '../../database/engine/rows/buttons';
import { NUMBER_FORMATS } from '../../database/engine/values/format';
import type { TypeWithSettings } from '../../database/engine/values/propertyTypes';
import { isPlainRecord } from '../../shared/json';
import { lookupTable } from '../../shared/objects';
import type { JsonRecord } from '../../shared/records';

export interface PropertyColor {
  name: string;
  value: string;
  color: string;
}

const COLORS: readonly PropertyColor[] = [
  { name: 'Default', value: 'default', color: 'var(--color-default, #37352f)' },
  { name: 'Gray', value: 'gray', color: 'var(--color-gray, #9b9a97)' },
  { name: 'Brown', value: 'brown', color: 'var(--color-brown, #64473a)' },
  { name: 'Orange', value: 'orange', color: 'var(--color-orange, #d9730d)' },
  { name: 'Yellow', value: 'yellow', color: 'var(--color-yellow, #dfab01)' },
  { name: 'Green', value: 'green', color: 'var(--color-green, #0f7b6c)' },
  { name: 'Blue', value: 'blue', color: 'var(--color-blue, #0b6e99)' },
  { name: 'Purple', value: 'purple', color: 'var(--color-purple, #6940a5)' },
  { name: 'Pink', value: 'pink', color: 'var(--color-pink, #ad1a72)' },
  { name: 'Red', value: 'red', color: 'var(--color-red, #e03e3e)' },
];

/**
 * The array is new on each call, so a caller may sort or extend it; the color records inside are
 * shared and must not be changed.
 */
export const getPropertyColors = (): PropertyColor[] => [...COLORS];

/**
 * The test may rely on getting a plain record, since the validator turns away anything else first.
 */
type Check = [message: string, isValid: (config: JsonRecord) => boolean];

/**
 * Only `undefined` counts as left out: a precision of null goes on to the integer test and fails
 * there.
 */
const absent = (value: unknown) => value === undefined;
/**
 * Every falsy value passes, so a format of null or '' is no error.
 */
const oneOf = (values: readonly unknown[], value: unknown) => !value || values.includes(value);
const isText = (value: unknown) => typeof value === 'string' && value.trim() !== '';
const isOptionalBoolean = (value: unknown) => absent(value) || typeof value === 'boolean';
/**
 * `Number.isInteger` converts nothing, so the text '5' fails, as do 0 and 1.5.
 */
const isOptionalCount = (value: unknown) => absent(value) || (Number.isInteger(value) && Number(value) > 0);

/**
 * A missing or malformed action reads as an empty record without a type, and then both action
 * checks of a button pass.
 */
const actionOf = (config: JsonRecord): JsonRecord => (isPlainRecord(config.action) ? config.action : {});

const OPTIONS: Check[] = [['Options must be an array', ({ options }) => !options || Array.isArray(options)]];

/**
 * An empty list means that the type accepts any settings.
 */
const CHECKS = lookupTable<TypeWithSettings, readonly Check[]>({
  created_time: [],
  last_edited_time: [],
  formula: [],
  rollup: [],
  relation: [
    [
      'Select a related database before saving this relation.',
      ({ imported_static, database_id }) => imported_static === true || isText(database_id),
    ],
  ],
  select: OPTIONS,
  multi_select: OPTIONS,
  status: OPTIONS,
  number: [
    ['Invalid number format', ({ format }) => oneOf(NUMBER_FORMATS, format)],
    [
      'Number precision must be an integer from 0 to 6',
      ({ precision }) =>
        absent(precision) || (Number.isInteger(precision) && Number(precision) >= 0 && Number(precision) <= 6),
    ],
    [
      'Number progress max must be greater than 0',
      ({ progress_max }) => absent(progress_max) || (Number.isFinite(progress_max) && Number(progress_max) > 0),
    ],
  ],
  date: [
    ['Invalid date format', ({ date_format }) => oneOf(DATE_FORMATS, date_format)],
    ['Date include time must be true or false', ({ include_time }) => isOptionalBoolean(include_time)],
    ['Invalid date timezone', ({ timezone }) => oneOf(TIME_ZONE_MODES, timezone)],
    ['Invalid date reminder', ({ reminder }) => oneOf(REMINDER_OFFSETS, reminder)],
  ],
  button: [
    ['Button label is required', ({ label }) => isText(label)],
    ['Invalid button color', ({ color }) => oneOf(BUTTON_COLORS, color)],
    ['Invalid button action', (config) => oneOf(Object.values(BUTTON_ACTIONS), actionOf(config).type)],
    [
      'Button set property action requires a target property',
      (config) => actionOf(config).type !== 'set_property' || Boolean(actionOf(config).target_property_id),
    ],
  ],
  unique_id: [
    ['Unique ID prefix must be text', ({ prefix }) => absent(prefix) || typeof prefix === 'string'],
    ['Unique ID start number must be a positive integer', ({ start_number }) => isOptionalCount(start_number)],
    ['Unique ID next number must be a positive integer', ({ next_number }) => isOptionalCount(next_number)],
  ],
  place: [
    [
      'Place default country must be text',
      ({ default_country }) => absent(default_country) || typeof default_country === 'string',
    ],
    [
      'Place coordinate storage must be true or false',
      ({ include_coordinates }) => isOptionalBoolean(include_coordinates),
    ],
  ],
});

/** Whether a property may be saved with these settings, and every reason why not. */
export function validatePropertyConfig(type: string, config: unknown): { valid: boolean; errors: string[] } {
  // A type without an entry is treated like one with an empty list: it is valid whatever its
  // settings are.
  const checks = CHECKS[type] ?? [];
  // The shape matters only where there are checks: null is refused for a number but accepted for a
  // rollup.
  if (checks.length > 0 && !isPlainRecord(config)) return { valid: false, errors: ['Invalid configuration format'] };
  // All checks run, so { precision: 7, progress_max: 0 } yields both messages, in the order of the
  // table.
  const errors = checks.filter(([, isValid]) => isPlainRecord(config) && !isValid(config)).map(([message]) => message);
  return { valid: errors.length === 0, errors };
}
