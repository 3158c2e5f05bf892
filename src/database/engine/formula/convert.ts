/*
 * Converts formula values to numbers, texts, booleans and dates, and decides how two values order
 * and whether they are equal. The conversions to numbers and dates throw a FormulaError that
 * carries the position they were given, whereas a comparison that makes no sense returns
 * undefined, which areEqual takes as unequal. Lists are settled before single values, and dates
 * before texts, so that a text beside a date is read as a date. Days and clock times depend on a
 * zone, which is why most functions here pass a TimeContext along.
 */
import type { FormulaValue, TimeContext } from '../../../shared/databaseTypes';
import { isBareDay, readInstant, toWallTime, wallMidnight } from '../dates/calendar';
import { MS_PER_DAY, zoneOfResult } from '../dates/dates';
import { withoutNoise } from '../values/figures';
import { compileDateFormat } from '../values/format';
import { toNumberValue } from '../values/values';
import { FormulaError } from './tokenize';

/**
 * 0, false and a text of spaces are not empty, nor is a list that holds just null.
 */
export function isEmpty(value: FormulaValue): boolean {
  return value === null || value === '' || (Array.isArray(value) && value.length === 0);
}

/** An empty value counts as 0, a checked checkbox as 1, a numeric text as its number. */
export function toNumber(value: FormulaValue, at?: number): number {
  if (typeof value === 'number') return value;
  if (typeof value === 'boolean') return value ? 1 : 0;
  if (isEmpty(value)) return 0;
  if (value instanceof Date) throw new FormulaError('A date cannot be used as a number here', at);
  // A list of one stands for its member, so [12] gives 12; a longer or nested list ends in the
  // error below.
  const [single] = Array.isArray(value) && value.length === 1 ? value : [value];
  const number = Array.isArray(single) ? null : toNumberValue(single);
  // No reader's zone is at hand here. UTC affects just the message, and there just dates inside a
  // list, since a single date was turned away above.
  if (number === null) throw new FormulaError(`"${shorten(toText(value, { zone: 'UTC' }))}" is not a number`, at);
  return number;
}

function shorten(text: string): string {
  // 39 characters and the ellipsis make 40 at most; trimming avoids a space before the ellipsis.
  return text.length > 40 ? `${text.slice(0, 39).trimEnd()}…` : text;
}

const showDay = { include_time: false };
const showTime = { include_time: true };

export function toText(value: FormulaValue, time: TimeContext): string {
  if (typeof value === 'string') return value;
  if (value === null) return '';
  if (typeof value === 'number') return String(withoutNoise(value));
  // Members without text are dropped after conversion, so ["a", null, "b"] gives "a, b", while 0
  // stays as "0".
  if (Array.isArray(value))
    return value
      .map((element) => toText(element, time))
      .filter(Boolean)
      .join(', ');
  if (!(value instanceof Date)) return String(value);
  const zone = zoneOfResult(value, time);
  // A date at midnight in its zone is shown as a day without a time.
  const isDay = toWallTime(value.getTime(), zone) % MS_PER_DAY === 0;
  return compileDateFormat(isDay ? showDay : showTime, { zone })(value);
}

export function toBoolean(value: FormulaValue): boolean {
  // Length alone decides, so [false] is true. Among texts, "False" is false but "0" is true.
  if (Array.isArray(value)) return value.length > 0;
  return typeof value === 'string' ? value !== '' && value.toLowerCase() !== 'false' : Boolean(value);
}

/** Null for an empty value; a text without a date in it is a mistake. */
export function toDate(value: FormulaValue, time: TimeContext, at?: number): Date | null {
  if (value instanceof Date) return value;
  if (isEmpty(value)) return null;
  // Booleans and lists are not read at all; NaN sends them to the same error as an unreadable
  // text.
  const instant = typeof value === 'boolean' || Array.isArray(value) ? Number.NaN : readInstant(value, time.zone);
  if (Number.isNaN(instant)) throw new FormulaError(`"${shorten(toText(value, time))}" is not a date`, at);
  return new Date(instant);
}

/**
 * Ignores case but not accents: "a" equals "A" and differs from "á". The fixed locale keeps the
 * order the same on every device.
 */
const collator = new Intl.Collator('en-US', { sensitivity: 'accent' });

/**
 * Which of two values comes first; undefined when they cannot be compared. Letter case makes no difference, and an empty
 * value counts as 0, "" or unchecked beside one of those.
 */
export function compareValues(left: FormulaValue, right: FormulaValue, time: TimeContext): number | undefined {
  if (typeof left === 'number' && typeof right === 'number') return compareNumbers(left, right);
  if (Array.isArray(left) || Array.isArray(right)) return isEmpty(left) && isEmpty(right) ? 0 : undefined;
  if (left instanceof Date) return compareDate(left, right, time);
  // compareDate wants the date first, so the sides are swapped and the sign turned back.
  if (right instanceof Date) return reversed(compareDate(right, left, time));
  if (typeof left === 'string') return typeof right === 'string' ? compareTexts(left, right) : compareText(left, right);
  if (typeof right === 'string') return reversed(compareText(right, left));
  // Left are mixes of numbers, booleans and null, where null and false become 0 and true becomes
  // 1.
  return compareNumbers(Number(left), Number(right));
}

function reversed(order: number | undefined): number | undefined {
  // Negating undefined would give NaN and lose the sign that the values cannot be compared.
  return order === undefined ? undefined : -order;
}

function compareNumbers(left: number, right: number): number {
  const difference = left - right;
  // The tolerance grows with the operands: 0.1 + 0.2 and 0.3 differ by about 6e-17, within the
  // 2.7e-16 allowed, and so are equal. Beside 0 it stays smaller than the other number, so a tiny
  // value is not taken for 0.
  const noise = 4 * Number.EPSILON * Math.max(Math.abs(left), Math.abs(right));
  return Math.abs(difference) <= noise ? 0 : difference;
}

function compareTexts(left: string, right: string): number {
  return left === right ? 0 : collator.compare(left, right);
}

function compareDate(date: Date, other: FormulaValue, time: TimeContext): number | undefined {
  if (other instanceof Date) return date.getTime() - other.getTime();
  if (typeof other !== 'string') return undefined;
  const zone = zoneOfResult(date, time);
  const instant = readInstant(other, zone);
  if (Number.isNaN(instant)) return undefined;
  // Beside a bare day, whole days are compared: 15:00 on 1 May equals "2024-05-01" and is not
  // later. A text with a time is compared to the instant.
  return isBareDay(other) ? wallMidnight(date.getTime(), zone) - wallMidnight(instant, zone) : date.getTime() - instant;
}

function compareText(text: string, other: number | boolean | null): number | undefined {
  // Beside a day, an empty value is a date that nobody gave.
  if (other === null) return isBareDay(text) ? undefined : compareTexts(text, '');
  const word = text.trim().toLowerCase();
  if (typeof other === 'boolean')
    return isEmpty(word) || word === 'false' ? -Number(other) : word === 'true' ? 1 - Number(other) : undefined;
  const number = toNumberValue(text);
  return number === null ? undefined : compareNumbers(number, other);
}

/** A list equals another with the same members, and a single value that is one of them. */
export function areEqual(left: FormulaValue, right: FormulaValue, time: TimeContext): boolean {
  if (Array.isArray(left) && Array.isArray(right)) {
    // Order does not matter, so [1, 2] equals [2, 1]. The list goes first so that each element is
    // looked up among its members.
    return left.length === right.length && left.every((element) => areEqual(right, element, time));
  }
  if (Array.isArray(left) && !isEmpty(right)) return left.some((element) => areEqual(element, right, time));
  if (Array.isArray(right) && !isEmpty(left)) return areEqual(right, left, time);
  // An empty value gets here even beside a list, so an empty list equals null or "".
  return compareValues(left, right, time) === 0;
}
