/*
 * Supplies what a property type picker shows: a description for most types and a list of grouped
 * options. The options follow the groups and order of getPropertyTypeGroups, with icons and names
 * from PROPERTY_TYPE_CONFIGS. A property's current type is added when the groups lack it, so the
 * picker can show it as selected.
 */
import type { NativeOption } from '../../../kit';
import type { KnownPropertyType, PropertyType } from '../../../shared/databaseTypes';
import { lookupTable } from '../../../shared/objects';
import { getPropertyTypeGroups } from '../../engine/values/presentation';
import { PROPERTY_TYPE_CONFIGS } from '../../engine/values/propertyTypes';

/**
 * The key type makes the compiler ask for a text for each known type except the three excluded
 * ones, so a newly added type needs an entry here or an exclusion.
 */
export const TYPE_DESCRIPTIONS = lookupTable<Exclude<KnownPropertyType, 'rich_text' | 'button' | 'status'>, string>({
  title: 'The title of the page. Every database has exactly one title property.',
  text: 'Plain text with basic formatting options.',
  number: 'Numbers with optional formatting (currency, percentage, etc.).',
  checkbox: 'A simple checkbox for true/false values.',
  unique_id: 'Automatically generate a readable ID for every database row.',
  place: 'Store a place name, address, and optional coordinates.',
  date: 'A date, with optional time.',
  url: 'A web address that becomes a clickable link.',
  email: 'An email address that becomes a clickable link.',
  phone_number: 'A phone number.',
  select: 'Choose one option from a predefined list.',
  multi_select: 'Choose multiple options from a predefined list.',
  people: 'Reference to users in your workspace.',
  files: 'Upload files and images.',
  formula: 'Calculate values based on other properties in the database.',
  relation: 'Connect this database to another database.',
  rollup: 'Show a property from a related database, with optional calculations.',
  created_time: 'The date and time when the page was created.',
  created_by: 'The person who created the page.',
  last_edited_time: 'The date and time when the page was last edited.',
  last_edited_by: 'The person who last edited the page.',
});

/**
 * A type without a config entry is labelled with its raw name, so an unknown stored type still
 * gives a readable option.
 */
function toOption(type: PropertyType, group?: string): NativeOption {
  const entry = PROPERTY_TYPE_CONFIGS[type];
  return { value: type, label: entry ? `${entry.icon} ${entry.name}` : type, group };
}

/** The types on offer. A stored type that is not among them, such as rich text, is listed so that it can be kept. */
export function getTypeOptions(storedType: PropertyType = 'text'): NativeOption[] {
  const offered = getPropertyTypeGroups({ includeTitle: true }).flatMap(({ label, items }) =>
    items.map(({ type }) => toOption(type, label)),
  );
  // The added option comes first and has no group. Called without a stored type, the check is made
  // for text.
  return offered.some(({ value }) => value === storedType) ? offered : [toOption(storedType), ...offered];
}
