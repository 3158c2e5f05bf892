import type { ComponentProps } from 'react';
import { parseLinkValue } from '../../../core/links/linkValues';
import { UserInfoService } from '../../../data/users/UserInfoService';
import type { PropertyType, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { nonEmptyText } from '../../../shared/json';
import { isRecord, lookupTable } from '../../../shared/objects';
import { kindOf } from '../../engine/values/propertyTypes';
import { extractTextFromRichText } from '../../engine/values/text';

export const EMPTY = 'Empty';

export const propertyNameOf = (property: SchemaProperty, fallback = ''): string =>
  property.property_name || property.name || fallback;

export const propertyConfigOf = (property: SchemaProperty) => property.property_config ?? property.config ?? {};

/** The address that calls a number; empty when the text holds no digits. Ten digits alone are a North American number. */
export function phoneLinkOf(phone: string): string {
  const digits = phone.replace(/\D/g, '');
  if (!digits) return '';
  if (phone.trim().startsWith('+')) return `tel:+${digits}`;
  return digits.length === 10 ? `tel:+1${digits}` : `tel:${digits}`;
}

/** What a web, mail or telephone address shows, and where it leads; nowhere when it is no safe address. */
export function linkOf(type: 'url' | 'email' | 'phone_number', value: PropertyValue): { text: string; href: string } {
  if (type === 'url') return parseLinkValue(value, { allowProtocolLess: true });
  const text = extractTextFromRichText(value).trim();
  return { text, href: type === 'email' ? text && `mailto:${text}` : phoneLinkOf(text) };
}

/** Whether the values of a property are ids of users: the authors of a row, or those of its related rows. */
export function holdsUserIds({ property_type: type, property_config: config }: SchemaProperty): boolean {
  const isList = config.function === 'show_original' || config.function === 'show_unique';
  return (
    kindOf(type) === 'author' || (type === 'rollup' && isList && kindOf(String(config.rollup_property_id)) === 'author')
  );
}

/** The names for an id of a user or a list of them; any other value as it is. */
export function userNamesOf(value: PropertyValue): PropertyValue {
  if (Array.isArray(value)) return value.map(userNamesOf);
  return value && typeof value === 'string' ? UserInfoService.nameOf(value) : value;
}

const INPUT_TYPES = lookupTable({ url: 'url', email: 'email', phone_number: 'tel' });

/** The field in which a value is typed. */
export const inputPropsOf = (type: PropertyType): ComponentProps<'input'> =>
  kindOf(type) === 'number' ? numberInputProps() : { type: INPUT_TYPES[type] ?? INPUT_TYPES[kindOf(type)] ?? 'text' };

/** The browser's own number field drops what it cannot read and gives the rest. A text stays as it was typed. */
export const numberInputProps = (): ComponentProps<'input'> => ({
  type: 'text',
  role: 'spinbutton',
  autoComplete: 'off',
  // The number keys of an iPhone have no minus sign.
  inputMode: /iphone/i.test(navigator.userAgent) ? 'text' : 'numeric',
});

export const NOT_A_NUMBER = 'Enter a valid number, or clear the field.';

/** How a person is called in a list of people. */
export function personNameOf(person: unknown): string {
  if (!isRecord(person)) return String(person ?? '');
  const name = nonEmptyText(person.name) ?? nonEmptyText(person.email);
  const id = nonEmptyText(person.id) ?? nonEmptyText(person.user_id);
  return name ?? (id ? UserInfoService.nameOf(id) : 'Unknown person');
}
