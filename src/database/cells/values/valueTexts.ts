import type { DateConfig, SchemaProperty } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { normalizeDateConfig } from '../../engine/dates/dates';

export const EMPTY = 'Empty';

export const propertyNameOf = (property: SchemaProperty, fallback = ''): string =>
  property.property_name || property.name || fallback;

export const propertyConfigOf = (property: SchemaProperty) => property.property_config ?? property.config ?? {};

/** How a date property's values are shown and edited. A due date always has a time. */
export function dateConfigOf(property: SchemaProperty): DateConfig {
  const config = normalizeDateConfig(propertyConfigOf(property));
  const isDue = [property.property_id, propertyNameOf(property)].some((name) => name.trim().toLowerCase() === 'due');
  return isDue ? { ...config, include_time: true } : config;
}

/** The address that calls a number; empty when the text holds no digits. Ten digits alone are a North American number. */
export function phoneLinkOf(phone: string): string {
  const digits = phone.replace(/\D/g, '');
  if (!digits) return '';
  if (phone.trim().startsWith('+')) return `tel:+${digits}`;
  return digits.length === 10 ? `tel:+1${digits}` : `tel:${digits}`;
}

/** How a person is called in a list of people. */
export function personNameOf(person: unknown): string {
  if (!isRecord(person)) return String(person ?? '');
  const name = [person.name, person.email, person.id, person.user_id].find((text) => typeof text === 'string' && text);
  return name ? String(name) : 'Unknown person';
}
