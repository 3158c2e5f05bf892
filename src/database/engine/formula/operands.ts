/*
 * Turns the stored values of a row into what formulas calculate with: text, number, boolean, date,
 * list or null. `compileOperand` chooses a reader once per property by its kind, and the returned
 * function then runs for each row. Most readers end in `normalizePropertyValue`, which goes by the
 * type, or in `plainValue`, which goes by the form of the value. `compileNamedOperand` wraps such
 * a reader to replace user ids by names.
 */
import type { FormulaValue, PropertyType, SchemaProperty, TimeContext, Zone } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { fromWallTime, wallMidnight } from '../dates/calendar';
import { compileDateReader, normalizeDateConfig, toStartDate, UtcDate, zoneOfConfig } from '../dates/dates';
import { kindOf } from '../values/propertyTypes';
import { extractTextFromRichText } from '../values/text';
import {
  type Accessor,
  compileAccessor,
  compileRawAccessor,
  formatPlaceValue,
  formatUniqueIdValue,
  getComputedValue,
  toNumberValue,
} from '../values/values';
import { FormulaError } from './tokenize';

export interface FormulaContext extends TimeContext {
  /** What a user is called; without it, the id stands for the user. */
  userName?: (userId: string) => string;
}

/** The plain value that formulas work with, from a stored value alone; options that are stored as ids need the schema. */
export function normalizePropertyValue(value: unknown, type: PropertyType, { zone }: TimeContext): FormulaValue {
  // A missing value is null for every type here, even a checkbox. `compileOperand` reads
  // checkboxes without this function, so there a missing one is false.
  if (value === null || value === undefined) return null;
  switch (type) {
    case 'title':
    case 'text':
      return Array.isArray(value) ? extractTextFromRichText(value) : textOf(value);
    case 'number':
      return toNumberValue(value);
    case 'checkbox':
      return Boolean(value);
    case 'unique_id':
      return formatUniqueIdValue(value);
    case 'place':
      return formatPlaceValue(value);
    case 'select':
      return firstText(value, 'name', 'id');
    case 'multi_select':
      return listOf(value, 'name', 'id');
    case 'people':
      return listOf(value, 'name', 'email', 'id');
    case 'files':
      return listOf(value, 'name', 'url');
    case 'date':
      return toStartDate(value, zone);
    case 'url':
    case 'email':
    case 'phone_number':
      return textOf(value).trim();
    default:
      return plainValue(value, zone);
  }
}

function textOf(value: unknown): string {
  // Anything falsy gives an empty text, so a stored 0 or false does not show up as text.
  return value ? extractTextFromRichText(value) : '';
}

function firstText(value: unknown, ...keys: string[]): string | null {
  // The keys are tried in order and empty ones are skipped: with an empty name and the id "a1" the
  // result is "a1". A value that is no record, such as a bare id, gives null.
  const found = isRecord(value) ? keys.map((key) => value[key]).find(Boolean) : null;
  return found ? String(found) : null;
}

function listOf(value: unknown, ...keys: string[]): FormulaValue[] {
  if (!Array.isArray(value)) return [];
  // Elements without a usable key are dropped, so the list can be shorter than the stored one.
  return value.map((element) => firstText(element, ...keys)).filter((text) => text !== null);
}

/** A value of a type without rules of its own: what is no plain value already is read as text. */
function plainValue(value: unknown, zone: Zone): FormulaValue {
  if (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') return value;
  if (value instanceof Date || value === null) return value;
  // Of a date range only the start is used. A date marked as UTC becomes a UtcDate, which carries
  // that zone along.
  if (isRecord(value) && value.start) {
    const date = toStartDate(value, zone);
    return date && value.timezone === 'UTC' ? new UtcDate(date) : date;
  }
  if (Array.isArray(value)) return value.map((element) => plainValue(element, zone));
  return firstText(value, 'name', 'title') ?? extractTextFromRichText(value);
}

/** Reads one property of a row for formulas, in whatever form it is stored. */
export function compileOperand(
  property: SchemaProperty,
  time: TimeContext,
): (row: Parameters<Accessor>[0]) => FormulaValue {
  const raw = compileRawAccessor(property);
  const typed = compileAccessor(property);
  const type = property.property_type;
  switch (kindOf(type)) {
    case 'number':
      return (row) => toNumberValue(raw(row));
    case 'checkbox':
      return (row) => Boolean(typed(row));
    case 'text':
      return (row) => normalizePropertyValue(raw(row), 'text', time);
    case 'button':
    case 'author':
      // An empty text, 0 or false from these properties also counts as empty.
      return (row) => plainValue(typed(row), time.zone) || null;
    case 'option':
      // Every type of this kind is read by the rule for select, whatever its own type is.
      return (row) => normalizePropertyValue(typed(row), 'select', time);
    case 'options':
    case 'people':
    case 'files':
      return (row) => normalizePropertyValue(typed(row), type, time);
    case 'date': {
      const toDate = compileDateOperand(property, time);
      return (row) => toDate(typed(row));
    }
    case 'time':
      return (row) => toStartDate(typed(row), time.zone);
    case 'result':
    case 'links':
      return (row) => {
        // A failed computation is raised again here, so a formula that reads it fails as well
        // instead of working with a leftover value.
        const error = getComputedValue(row, property)?.error;
        if (error) throw new FormulaError(error);
        const value = typed(row);
        // Only the empty text becomes null; 0 and false are real results and must stay.
        return value === '' ? null : plainValue(value, time.zone);
      };
    case 'url':
    case 'contact':
    case 'id':
    case 'place':
      return (row) => normalizePropertyValue(raw(row), type, time);
  }
}

/** The same with the names of users where the property holds their ids. */
export function compileNamedOperand(
  property: SchemaProperty,
  context: FormulaContext,
): (row: Parameters<Accessor>[0]) => FormulaValue {
  const read = compileOperand(property, context);
  const { userName } = context;
  const type = property.property_type;
  const isAuthor = kindOf(type) === 'author';
  // Without a way to look up names, or for a type that cannot hold user ids here, the plain reader
  // is returned and rows cost nothing extra.
  if (!userName || !(isAuthor || type === 'rollup')) return read;
  const withNames = (value: FormulaValue): FormulaValue => {
    if (Array.isArray(value)) return value.map(withNames);
    return typeof value === 'string' ? userName(value) : value;
  };
  return (row) => {
    const value = read(row);
    // An author always holds ids. Whether a rollup does is known only from its computed value, so
    // this is asked per row.
    return isAuthor || getComputedValue(row, property)?.hasUserIds ? withNames(value) : value;
  };
}

/** A date that is shown without its time is that calendar day, so that it equals today() on its day. */
export function compileDateOperand(property: SchemaProperty, time: TimeContext): (value: unknown) => Date | null {
  const config = normalizeDateConfig(property.property_config);
  const read = compileDateReader(property, time);
  const shownIn = zoneOfConfig(config, time);
  return (value) => {
    const instant = read(value);
    // The reader reports a missing or unreadable date as NaN.
    if (Number.isNaN(instant)) return null;
    if (config.include_time) return shownIn === 'UTC' ? new UtcDate(instant) : new Date(instant);
    // The day is taken in the zone in which the property is shown, and its midnight is then placed
    // in the zone of the context. For 1 May 23:00 UTC, shown in UTC, and a context two hours
    // ahead, the day stays 1 May and the result is 30 April 22:00 UTC. Taking the day in the
    // context's zone would give 2 May.
    return new Date(fromWallTime(wallMidnight(instant, shownIn), time.zone));
  };
}
