import type { KnownPropertyType, OptionColorName, PropertyType, SelectOption } from '../../../shared/databaseTypes';
import { lookupTable } from '../../../shared/objects';
import { KNOWN_TYPES, PROPERTY_TYPE_CONFIGS, type PropertyTypeConfig, SYSTEM_TYPES } from './propertyTypes';

/** The icon of a type where only text fits, as in a native list of choices. */
export function getPropertyHeaderIcon(type: PropertyType): string {
  return (type !== 'rich_text' && PROPERTY_TYPE_CONFIGS[type]?.icon) || 'Aa';
}

const NEW_NAMES = lookupTable<string, string>(
  Object.fromEntries(
    KNOWN_TYPES.map((type) => {
      const { name, newName = name } = PROPERTY_TYPE_CONFIGS[type];
      return [type, newName];
    }),
  ),
);

/** The name that a newly added property of each type gets. */
export const getDefaultPropertyNames = (): typeof NEW_NAMES => NEW_NAMES;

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

const GROUPS = Object.entries({
  basic: 'Basic',
  select: 'Select',
  'people-files': 'People & files',
  advanced: 'Advanced',
  system: 'System',
} satisfies Record<NonNullable<PropertyTypeConfig['group']>, string>);

/** Times and authors stand in an order of their own. */
const IN_MENU_ORDER = [...new Set([...SYSTEM_TYPES, ...KNOWN_TYPES])];

/** The groups of the property type picker. */
export function getPropertyTypeGroups({ includeTitle = false } = {}): PropertyTypeGroup[] {
  const groups = GROUPS.map(([id, label]) => {
    const types = IN_MENU_ORDER.filter((type) => PROPERTY_TYPE_CONFIGS[type].group === id);
    const items = types.map((type) => ({ icon: getPropertyHeaderIcon(type), label: NEW_NAMES[type] ?? type, type }));
    return { id, label, items };
  });
  if (includeTitle) groups[0]?.items.unshift({ icon: 'Aa', label: 'Title', type: 'title' });
  return groups;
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
