import type { KnownPropertyType, OptionColorName, PropertyType, SelectOption } from '../../../shared/databaseTypes';
import { lookupTable } from '../../../shared/objects';
import { PROPERTY_TYPE_CONFIGS } from './propertyTypes';

const DEFAULT_NAMES = lookupTable<Exclude<KnownPropertyType, 'rich_text'>, string>({
  title: 'Name',
  text: 'Text',
  number: 'Number',
  checkbox: 'Checkbox',
  button: 'Button',
  unique_id: 'Unique ID',
  place: 'Place',
  select: 'Select',
  multi_select: 'Multi-select',
  status: 'Status',
  date: 'Date',
  people: 'Person',
  files: 'Files & media',
  url: 'URL',
  email: 'Email',
  phone_number: 'Phone',
  formula: 'Formula',
  relation: 'Relation',
  rollup: 'Rollup',
  created_time: 'Created time',
  created_by: 'Created by',
  last_edited_time: 'Last edited time',
  last_edited_by: 'Last edited by',
});

/** The icon of a type where only text fits, as in a native list of choices. */
export function getPropertyHeaderIcon(type: PropertyType): string {
  return (type !== 'rich_text' && PROPERTY_TYPE_CONFIGS[type]?.icon) || 'Aa';
}

/** The name that a newly added property of each type gets. */
export function getDefaultPropertyNames(): typeof DEFAULT_NAMES {
  return DEFAULT_NAMES;
}

export interface PropertyTypeItem {
  icon: string;
  label: string;
  type: KnownPropertyType;
}

export interface PropertyTypeGroup {
  id: string;
  label: string;
  items: PropertyTypeItem[];
}

function pickerGroup(id: string, label: string, types: Array<keyof typeof DEFAULT_NAMES & KnownPropertyType>) {
  const items = types.map((type) => ({ icon: getPropertyHeaderIcon(type), label: DEFAULT_NAMES[type] ?? type, type }));
  return { id, label, items };
}

/** The groups of the property type picker. */
export function getPropertyTypeGroups({ includeTitle = false } = {}): PropertyTypeGroup[] {
  const basic = pickerGroup('basic', 'Basic', [
    'text',
    'number',
    'checkbox',
    'button',
    'unique_id',
    'place',
    'date',
    'url',
    'email',
    'phone_number',
  ]);
  if (includeTitle) basic.items.unshift({ icon: 'Aa', label: 'Title', type: 'title' });
  return [
    basic,
    pickerGroup('select', 'Select', ['select', 'multi_select', 'status']),
    pickerGroup('people-files', 'People & files', ['people', 'files']),
    pickerGroup('advanced', 'Advanced', ['formula', 'relation', 'rollup']),
    pickerGroup('system', 'System', ['created_time', 'created_by', 'last_edited_time', 'last_edited_by']),
  ];
}

export interface SuggestedProperty {
  name: string;
  type: KnownPropertyType;
  icon: string;
}

export const SUGGESTED_PROPERTIES: readonly SuggestedProperty[] = [
  { name: 'Due Date', type: 'date', icon: '⏰' },
  { name: 'Status', type: 'status', icon: '📊' },
  { name: 'Tags', type: 'multi_select', icon: '🏷️' },
  { name: 'Progress', type: 'number', icon: '📈' },
  { name: 'Completed', type: 'checkbox', icon: '✅' },
  { name: 'Owner', type: 'people', icon: '👤' },
  { name: 'Category', type: 'select', icon: '📂' },
  { name: 'Department', type: 'select', icon: '🏢' },
  { name: 'Location', type: 'place', icon: '📍' },
  { name: 'Phone', type: 'phone_number', icon: '📞' },
  { name: 'Email', type: 'email', icon: '📧' },
  { name: 'Website', type: 'url', icon: '🌐' },
  { name: 'Notes', type: 'text', icon: '📝' },
  { name: 'Description', type: 'text', icon: '📄' },
  { name: 'Attachments', type: 'files', icon: '📎' },
  { name: 'Action Items', type: 'multi_select', icon: '📋' },
  { name: 'Keywords', type: 'multi_select', icon: '🔍' },
  { name: 'Start Date', type: 'date', icon: '🚀' },
  { name: 'End Date', type: 'date', icon: '🏁' },
  { name: 'Budget', type: 'number', icon: '💰' },
  { name: 'Rating', type: 'number', icon: '⭐' },
  { name: 'Type', type: 'select', icon: '🔖' },
  { name: 'Active', type: 'checkbox', icon: '🟢' },
];

export interface OptionColor {
  name: string;
  value: OptionColorName;
  /** The fill behind an option's label. */
  color: string;
}

/** The colors that an option can carry, in the order of the picker. */
export const OPTION_COLORS: readonly OptionColor[] = [
  { name: 'Default', value: 'default', color: 'var(--color-default, #e9e8e5)' },
  { name: 'Gray', value: 'gray', color: 'var(--color-gray, #e3e2e0)' },
  { name: 'Brown', value: 'brown', color: 'var(--color-brown, #eee0da)' },
  { name: 'Orange', value: 'orange', color: 'var(--color-orange, #fadec9)' },
  { name: 'Yellow', value: 'yellow', color: 'var(--color-yellow, #fdecc8)' },
  { name: 'Green', value: 'green', color: 'var(--color-green, #dbeddb)' },
  { name: 'Blue', value: 'blue', color: 'var(--color-blue, #d3e5ef)' },
  { name: 'Purple', value: 'purple', color: 'var(--color-purple, #e8deee)' },
  { name: 'Pink', value: 'pink', color: 'var(--color-pink, #f5e0e9)' },
  { name: 'Red', value: 'red', color: 'var(--color-red, #ffe2dd)' },
];

export const OPTION_COLOR_NAMES: readonly OptionColorName[] = OPTION_COLORS.map((color) => color.value);

/** The strong form of each color, for text and dots. */
export const OPTION_TEXT_COLORS = lookupTable<OptionColorName, string>({
  default: '#9b9a97',
  gray: '#9b9a97',
  brown: '#9f6b53',
  orange: '#d9730d',
  yellow: '#dfab01',
  green: '#448361',
  blue: '#337ea9',
  purple: '#9065b0',
  pink: '#c14c8a',
  red: '#d44c47',
});

/** What a new status property starts with. */
export const DEFAULT_STATUS_OPTIONS: readonly SelectOption[] = [
  { id: 'status_not_started', name: 'Not started', color: 'gray' },
  { id: 'status_in_progress', name: 'In progress', color: 'blue' },
  { id: 'status_done', name: 'Done', color: 'green' },
];

/** The fill of a stored color name; a name that is none of them is taken as a color itself. */
export function getOptionColor(name = 'default'): string {
  const color = OPTION_COLORS.find((entry) => entry.value === (name || 'default'));
  return color ? color.color : name;
}

/** The key by which option names are compared. */
export function normalizeOptionName(name = ''): string {
  return name.trim().toLowerCase();
}
