import type { JsonRecord, KnownPropertyType, PropertyType, RollupFunctionId } from '../../../shared/databaseTypes';
import { lookupTable } from '../../../shared/objects';

export const PROPERTY_TYPES = {
  TITLE: 'title',
  TEXT: 'text',
  RICH_TEXT: 'rich_text',
  NUMBER: 'number',
  CHECKBOX: 'checkbox',
  BUTTON: 'button',
  UNIQUE_ID: 'unique_id',
  PLACE: 'place',
  SELECT: 'select',
  MULTI_SELECT: 'multi_select',
  STATUS: 'status',
  DATE: 'date',
  CREATED_TIME: 'created_time',
  LAST_EDITED_TIME: 'last_edited_time',
  PEOPLE: 'people',
  CREATED_BY: 'created_by',
  LAST_EDITED_BY: 'last_edited_by',
  FILES: 'files',
  URL: 'url',
  EMAIL: 'email',
  PHONE: 'phone_number',
  PHONE_NUMBER: 'phone_number',
  FORMULA: 'formula',
  RELATION: 'relation',
  ROLLUP: 'rollup',
} as const;

/** Names that older schemas carry. */
export const PROPERTY_TYPE_ALIASES = lookupTable<'link' | 'phone', KnownPropertyType>({
  link: PROPERTY_TYPES.URL,
  phone: PROPERTY_TYPES.PHONE_NUMBER,
});

export function normalizePropertyType(type: PropertyType): PropertyType {
  return PROPERTY_TYPE_ALIASES[type] ?? type;
}

export interface PropertyTypeConfig extends JsonRecord {
  name: string;
  icon: string;
  /** The type has settings of its own. */
  hasOptions: boolean;
  /** The system produces the value; the type of such a property cannot be changed. */
  isComputed: boolean;
}

function entry(name: string, icon: string, flags = '', defaults: JsonRecord = {}): PropertyTypeConfig {
  return { name, icon, hasOptions: flags.includes('options'), isComputed: flags.includes('computed'), ...defaults };
}

const choice = () => ({ options: [], defaultColor: 'var(--property-default-color, #e1e5e9)' });

/** Each type's name, icon, behavior and the settings that a new property of it starts with. */
export const PROPERTY_TYPE_CONFIGS = lookupTable<KnownPropertyType, PropertyTypeConfig>({
  title: entry('Title', 'Aa'),
  text: entry('Text', 'Aa'),
  rich_text: entry('Rich text', '📝'),
  number: entry('Number', '#', 'options', { format: 'number' }),
  checkbox: entry('Checkbox', '☑️'),
  button: entry('Button', '◉', 'options', { label: 'Button', color: 'blue', action: { type: 'mark_clicked' } }),
  unique_id: entry('Unique ID', 'ID', 'options computed', { prefix: '', start_number: 1, next_number: 1 }),
  place: entry('Place', '📍', 'options', { default_country: '', include_coordinates: true }),
  select: entry('Select', '🏷️', 'options', choice()),
  multi_select: entry('Multi-select', '🏷️', 'options', choice()),
  status: entry('Status', '🏷️', 'options', choice()),
  date: entry('Date', '📅', 'options', { includeTime: false, dateFormat: 'MM/DD/YYYY', timeFormat: '12' }),
  created_time: entry('Created time', '📅', 'options computed'),
  last_edited_time: entry('Last edited time', '📅', 'options computed'),
  people: entry('Person', '👤'),
  created_by: entry('Created by', '👤', 'computed'),
  last_edited_by: entry('Last edited by', '👤', 'computed'),
  files: entry('Files & media', '📎'),
  url: entry('URL', '🔗'),
  email: entry('Email', '📧'),
  phone_number: entry('Phone number', '📞'),
  formula: entry('Formula', 'ƒx', 'options computed', { expression: '', returnType: 'text' }),
  relation: entry('Relation', '↔️', 'options', { database_id: null, property_id: null, type: 'many_to_many' }),
  rollup: entry('Rollup', '🔄', 'options computed', {
    relation_property_id: null,
    rollup_property_id: null,
    function: 'count_all',
  }),
});

export interface RollupFunction {
  name: string;
  description: string;
  returnType: 'number' | 'date' | 'text' | 'array';
  category: 'count' | 'percentage' | 'numeric' | 'date' | 'display';
  /** Left out when the function takes values of any type. */
  supportedTypes?: KnownPropertyType[];
}

function rollup(
  name: string,
  description: string,
  returnType: RollupFunction['returnType'],
  category: RollupFunction['category'],
  supportedTypes?: KnownPropertyType[],
): RollupFunction {
  return { name, description, returnType, category, ...(supportedTypes && { supportedTypes }) };
}

const checkbox: KnownPropertyType[] = ['checkbox'];
const number: KnownPropertyType[] = ['number'];
const numberOrDate: KnownPropertyType[] = ['number', 'date'];
const times: KnownPropertyType[] = ['date', 'created_time', 'last_edited_time'];

/** What a rollup property can make of the related values, in the order of the picker. */
export const ROLLUP_FUNCTIONS = lookupTable<RollupFunctionId, RollupFunction>({
  count_all: rollup('Count all', 'Count all values including empty ones', 'number', 'count'),
  count_values: rollup('Count values', 'Count non-empty values only', 'number', 'count'),
  count_unique_values: rollup('Count unique values', 'Count unique non-empty values', 'number', 'count'),
  count_empty: rollup('Count empty', 'Count empty values', 'number', 'count'),
  count_not_empty: rollup('Count not empty', 'Count non-empty values', 'number', 'count'),
  percent_empty: rollup('Percent empty', 'Percentage of empty values', 'number', 'percentage'),
  percent_not_empty: rollup('Percent not empty', 'Percentage of non-empty values', 'number', 'percentage'),
  count_checked: rollup('Count checked', 'Count checked checkbox values', 'number', 'count', checkbox),
  count_unchecked: rollup('Count unchecked', 'Count unchecked checkbox values', 'number', 'count', checkbox),
  percent_checked: rollup('Percent checked', 'Percentage of checked checkbox values', 'number', 'percentage', checkbox),
  percent_unchecked: rollup(
    'Percent unchecked',
    'Percentage of unchecked checkbox values',
    'number',
    'percentage',
    checkbox,
  ),
  sum: rollup('Sum', 'Sum of all numeric values', 'number', 'numeric', number),
  average: rollup('Average', 'Average of all numeric values', 'number', 'numeric', number),
  median: rollup('Median', 'Median of all numeric values', 'number', 'numeric', number),
  min: rollup('Min', 'Minimum value', 'number', 'numeric', numberOrDate),
  max: rollup('Max', 'Maximum value', 'number', 'numeric', numberOrDate),
  range: rollup('Range', 'Difference between max and min values', 'number', 'numeric', number),
  earliest_date: rollup('Earliest date', 'Earliest date across related values', 'date', 'date', times),
  latest_date: rollup('Latest date', 'Latest date across related values', 'date', 'date', times),
  date_range: rollup('Date range', 'Date range from earliest to latest related values', 'text', 'date', times),
  show_original: rollup('Show original', 'Show all original values', 'array', 'display'),
  show_unique: rollup('Show unique', 'Show unique values only', 'array', 'display'),
});
