import type { KnownPropertyType, PropertyType } from '../../../shared/databaseTypes';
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
} as const satisfies { [Type in KnownPropertyType as Uppercase<Type>]: Type } & Record<'PHONE', 'phone_number'>;

/** Names that older schemas carry. */
export const PROPERTY_TYPE_ALIASES = lookupTable<'link' | 'phone', KnownPropertyType>({
  link: PROPERTY_TYPES.URL,
  phone: PROPERTY_TYPES.PHONE_NUMBER,
});

export function normalizePropertyType(type: PropertyType): PropertyType {
  return PROPERTY_TYPE_ALIASES[type] ?? type;
}

/**
 * What the values of a type are. Reading, filtering, sorting, grouping and computing go by this, so that a type whose
 * values are like those of another one needs no rules of its own.
 */
export type ValueKind =
  | 'text'
  | 'number'
  | 'checkbox'
  | 'button'
  | 'id'
  | 'place'
  | 'option'
  | 'options'
  | 'date'
  /** When its row was made or edited, and by whom. */
  | 'time'
  | 'author'
  | 'people'
  | 'files'
  | 'url'
  | 'contact'
  /** What is computed from other values. */
  | 'result'
  | 'links';

/** What the properties of a type are and can do. */
export interface PropertyTypeConfig {
  name: string;
  /** How a new one is called, where that is not the name of the type. */
  newName?: string;
  icon: string;
  holds: ValueKind;
  /** Where the menus offer it. */
  group: 'basic' | 'select' | 'people-files' | 'advanced' | 'system' | null;
  /** The type has settings of its own. */
  hasOptions: boolean;
  /** The system produces the value; the type of such a property cannot be changed. */
  isComputed: boolean;
}

const PLAIN = { group: 'basic', hasOptions: false, isComputed: false } as const;
const WITH_SETTINGS = { ...PLAIN, hasOptions: true } as const;
const CHOICE = { ...WITH_SETTINGS, group: 'select', icon: '🏷️' } as const;
const RESULT = { group: 'advanced', holds: 'result', hasOptions: true, isComputed: true } as const;
const TIME = { group: 'system', holds: 'time', icon: '📅', hasOptions: true, isComputed: true } as const;
const AUTHOR = { group: 'system', holds: 'author', icon: '👤', hasOptions: false, isComputed: true } as const;

const ENTRIES = {
  title: { ...PLAIN, group: null, name: 'Title', newName: 'Name', icon: 'Aa', holds: 'text' },
  text: { ...PLAIN, name: 'Text', icon: 'Aa', holds: 'text' },
  /** From older schemas. */
  rich_text: { ...PLAIN, group: null, name: 'Rich text', icon: '📝', holds: 'text' },
  number: { ...WITH_SETTINGS, name: 'Number', icon: '#', holds: 'number' },
  checkbox: { ...PLAIN, name: 'Checkbox', icon: '☑️', holds: 'checkbox' },
  button: { ...WITH_SETTINGS, name: 'Button', icon: '◉', holds: 'button' },
  unique_id: { ...WITH_SETTINGS, isComputed: true, name: 'Unique ID', icon: 'ID', holds: 'id' },
  place: { ...WITH_SETTINGS, name: 'Place', icon: '📍', holds: 'place' },
  select: { ...CHOICE, name: 'Select', holds: 'option' },
  multi_select: { ...CHOICE, name: 'Multi-select', holds: 'options' },
  status: { ...CHOICE, name: 'Status', holds: 'option' },
  date: { ...WITH_SETTINGS, name: 'Date', icon: '📅', holds: 'date' },
  created_time: { ...TIME, name: 'Created time' },
  last_edited_time: { ...TIME, name: 'Last edited time' },
  people: { ...PLAIN, group: 'people-files', name: 'Person', icon: '👤', holds: 'people' },
  created_by: { ...AUTHOR, name: 'Created by' },
  last_edited_by: { ...AUTHOR, name: 'Last edited by' },
  files: { ...PLAIN, group: 'people-files', name: 'Files & media', icon: '📎', holds: 'files' },
  url: { ...PLAIN, name: 'URL', icon: '🔗', holds: 'url' },
  email: { ...PLAIN, name: 'Email', icon: '📧', holds: 'contact' },
  phone_number: { ...PLAIN, name: 'Phone number', newName: 'Phone', icon: '📞', holds: 'contact' },
  formula: { ...RESULT, name: 'Formula', icon: 'ƒx' },
  relation: { ...WITH_SETTINGS, group: 'advanced', name: 'Relation', icon: '↔️', holds: 'links' },
  rollup: { ...RESULT, name: 'Rollup', icon: '🔄' },
} satisfies Record<KnownPropertyType, PropertyTypeConfig>;

export const PROPERTY_TYPE_CONFIGS = lookupTable<KnownPropertyType, PropertyTypeConfig>(ENTRIES);

/** The types that have settings. */
export type TypeWithSettings = {
  [Type in KnownPropertyType]: (typeof ENTRIES)[Type]['hasOptions'] extends true ? Type : never;
}[KnownPropertyType];

export const KNOWN_TYPES: readonly KnownPropertyType[] = [...new Set(Object.values(PROPERTY_TYPES))];

/** What every row tells of itself, in the order of columns and menus. */
export const SYSTEM_TYPES = ['created_time', 'created_by', 'last_edited_time', 'last_edited_by'] as const;

/** What the values of a type are; those of an unknown type are read as texts. */
export const kindOf = (type: PropertyType): ValueKind => PROPERTY_TYPE_CONFIGS[type]?.holds ?? 'text';

/** The types whose values are of one of these kinds. */
export const typesHolding = (...kinds: ValueKind[]): KnownPropertyType[] =>
  KNOWN_TYPES.filter((type) => kinds.includes(kindOf(type)));

/** What the values of each kind are compared and calculated as. */
const MEASURES = {
  text: 'text',
  url: 'text',
  contact: 'text',
  id: 'text',
  place: 'text',
  number: 'number',
  checkbox: 'checkbox',
  date: 'date',
  time: 'date',
  option: 'name',
  options: 'name',
  author: 'name',
  people: 'name',
  files: 'name',
  button: 'name',
  result: 'computed',
  links: 'computed',
} as const satisfies Record<ValueKind, string>;
type Measure = (typeof MEASURES)[ValueKind];

export const measureOf = (type: PropertyType): Measure => MEASURES[kindOf(type)];
const typesMeasuredAs = (measure: Measure) => KNOWN_TYPES.filter((type) => measureOf(type) === measure);
export const NUMBER_TYPES = typesMeasuredAs('number');
export const CHECKBOX_TYPES = typesMeasuredAs('checkbox');
export const DATE_TYPES = typesMeasuredAs('date');

/** A value is chosen from the options in the property's settings. */
export const isChoice = (type: PropertyType): boolean => ['option', 'options'].includes(kindOf(type));
export const holdsTime = (type: PropertyType): boolean => measureOf(type) === 'date';
/** A value is edited as one text. */
export const isTyped = (type: PropertyType): boolean => ['text', 'number', 'url', 'contact'].includes(kindOf(type));
/** Such a property means nothing until its settings are chosen. */
export const needsSettings = (type: PropertyType): boolean => ['result', 'links'].includes(kindOf(type));
