import type { PlaceConfig, PlaceValue, PropertyValue } from '../../../shared/databaseTypes';
import { trimmedText } from '../../../shared/json';
import { isRecord } from '../../../shared/objects';

/* Numbers, ticks, unique ids and places in the forms in which they are stored. */

/** The number in a number, a numeric text or a record's `number`, `value` or `amount`; null when there is none. */
export function toNumberValue(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  const content = isRecord(value) ? (value.number ?? value.value ?? value.amount) : value;
  if (content === null || content === undefined || typeof content === 'object') return null;
  if (typeof content === 'string' && content.trim() === '') return null;
  const number = Number(content);
  return Number.isFinite(number) ? number : null;
}

/** Rules, and values from older clients, hold a tick as the text "true". */
export function isChecked(value: unknown): boolean {
  return value === true || value === 'true';
}

const wordsOf = (words: string): ReadonlySet<string> => new Set(words.split(/\s+/));

/* What people and spreadsheets write, in the languages in which dates are read. */
const YES = wordsOf(`true yes y 1 checked on x ✓ ✔ ☑ ja j wahr oui vrai sí si verdadero sim verdadeiro sì vero waar
  sant sand sann kyllä tosi да истина`);
const NO = wordsOf(`false no n 0 unchecked off nein falsch non faux falso não nao nee onwaar nej falskt falsk nei usann
  ei epätosi нет ложь`);

/** Whether a typed or imported word means a tick; undefined for one that means neither yes nor no. */
export function parseFormBoolean(value: unknown): boolean | undefined {
  if (typeof value !== 'string') return Boolean(value);
  const word = value.trim().toLowerCase().normalize();
  if (YES.has(word)) return true;
  return word === '' || NO.has(word) ? false : undefined;
}

/** A whole number of at least 1, also from its text. */
export function toPositiveInteger(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() === '' ? Number.NaN : Number(value);
  return Number.isInteger(number) && number >= 1 ? number : null;
}

/** The number of a unique id, also of one stored as a text such as "TASK-12". */
export function getUniqueIdNumber(value: unknown): number | null {
  if (isRecord(value)) return toPositiveInteger(value.number);
  if (typeof value === 'string') return toPositiveInteger(/(?<!\d)\d+(?=\s*$)/.exec(value)?.[0]);
  return toPositiveInteger(value);
}

export function formatUniqueIdValue(value: unknown): string {
  if (typeof value === 'string') return value;
  if (!isRecord(value)) return '';
  if (typeof value.display === 'string' && value.display.trim() !== '') return value.display.trim();
  return `${typeof value.prefix === 'string' ? value.prefix : ''}${getUniqueIdNumber(value) ?? ''}`;
}

export function getDefaultPlaceConfig(): PlaceConfig {
  return { default_country: '', include_coordinates: true };
}

export function normalizePlaceConfig(config: unknown): PlaceConfig {
  const stored = isRecord(config) ? config : {};
  return {
    default_country: trimmedText(stored.default_country),
    include_coordinates: typeof stored.include_coordinates === 'boolean' ? stored.include_coordinates : true,
  };
}

export function normalizePlaceValue(value: unknown): PlaceValue {
  const stored = isRecord(value) ? value : { address: value };
  return {
    type: 'place',
    name: trimmedText(stored.name),
    address: trimmedText(stored.address || stored.value),
    latitude: toCoordinate(stored.latitude),
    longitude: toCoordinate(stored.longitude),
    map_url: trimmedText(stored.map_url || stored.url),
  };
}

function toCoordinate(value: unknown): number | null {
  return isRecord(value) ? null : toNumberValue(value);
}

/** Whether a typed value reads as nothing. False and 0 are values. */
export function isEmptyValue(value: PropertyValue): boolean {
  if (value === null || value === undefined || value === '') return true;
  if (Array.isArray(value)) return value.length === 0;
  if (!isRecord(value)) return false;
  if (value.type === 'place') return formatPlaceValue(value) === '';
  if ('start' in value) return !value.start;
  // The names of all keys would be a list for every row.
  for (const key in value) if (Object.hasOwn(value, key)) return false;
  return true;
}

export function formatPlaceValue(value: unknown): string {
  const { name, address, latitude, longitude } = normalizePlaceValue(value);
  if (name || address) return name === address ? name : [name, address].filter(Boolean).join(', ');
  return latitude === null || longitude === null ? '' : `${latitude}, ${longitude}`;
}
