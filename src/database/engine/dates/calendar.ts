import type { TimeContext, Zone } from '../../../shared/databaseTypes';

export const MS_PER_DAY = 86_400_000;
const MS_PER_MINUTE = 60_000;

/** The reader's calendar where the code runs on their own device. On the server it would be that of a stranger. */
export const ON_DEVICE: TimeContext = { zone: 'local' };

const offsetFormats = new Map<string, Intl.DateTimeFormat>();

/** The zone that a stored name means: "local" is the device's, and an unknown name counts as UTC. */
export function zoneNamed(name: string): Zone {
  if (name === 'local' || name === 'UTC') return name;
  try {
    offsetFormat(name);
    return { name };
  } catch {
    return 'UTC';
  }
}

function offsetFormat(timeZone: string): Intl.DateTimeFormat {
  const key = timeZone.toLowerCase();
  const format = offsetFormats.get(key) ?? new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'longOffset' });
  offsetFormats.set(key, format);
  return format;
}

/** The offset of each zone in the UTC days that were asked for; null for a day on which its clocks change. */
const dayOffsets = new Map<string, Map<number, number | null>>();
const MAX_CACHED_ZONES = 20;
const MAX_DAY_OFFSETS = 20_000;

/** How far the clocks of a named zone are ahead of UTC at an instant, in milliseconds. Asking Intl for each row is slow. */
function namedOffset(instant: number, name: string): number {
  let offsets = dayOffsets.get(name);
  if (!offsets || offsets.size >= MAX_DAY_OFFSETS) {
    if (dayOffsets.size >= MAX_CACHED_ZONES) dayOffsets.clear();
    offsets = new Map();
    dayOffsets.set(name, offsets);
  }
  const day = Math.floor(instant / MS_PER_DAY);
  let offset = offsets.get(day);
  if (offset === undefined) {
    const first = lookUpOffset(day * MS_PER_DAY, name);
    offset = first === lookUpOffset((day + 1) * MS_PER_DAY - 1, name) ? first : null;
    offsets.set(day, offset);
  }
  return offset ?? lookUpOffset(instant, name);
}

function lookUpOffset(instant: number, name: string): number {
  if (Number.isNaN(new Date(instant).getTime())) return Number.NaN;
  const [, sign, hours = 0, minutes = 0] = /GMT([+-])(\d+):(\d+)/.exec(offsetFormat(name).format(instant)) ?? [];
  return (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) * MS_PER_MINUTE;
}

/** What clock and calendar of the zone show at an instant, as the instant at which those of UTC show the same. */
export function toWallTime(instant: number, zone: Zone): number {
  if (zone === 'UTC') return instant;
  if (typeof zone === 'object') return instant + namedOffset(instant, zone.name);
  const offset = zone === 'local' ? new Date(instant).getTimezoneOffset() : zone;
  return instant - offset * MS_PER_MINUTE;
}

/** The first instant at which the zone shows the wall time; a time that a clock change skips moves on by that change. */
export function fromWallTime(wallTime: number, zone: Zone): number {
  if (zone === 'UTC') return wallTime;
  if (typeof zone === 'object') {
    // The offsets on both sides of a possible clock change; the earlier one wins unless only the later one fits.
    const before = wallTime - namedOffset(wallTime - MS_PER_DAY, zone.name);
    const after = wallTime - namedOffset(wallTime + MS_PER_DAY, zone.name);
    return toWallTime(before, zone) !== wallTime && toWallTime(after, zone) === wallTime ? after : before;
  }
  if (zone !== 'local') return wallTime + zone * MS_PER_MINUTE;
  const wall = new Date(wallTime);
  const local = new Date(2000, 0, 1);
  // Two steps, because the constructor takes the years 0 to 99 for those of the twentieth century.
  local.setFullYear(wall.getUTCFullYear(), wall.getUTCMonth(), wall.getUTCDate());
  return local.setHours(wall.getUTCHours(), wall.getUTCMinutes(), wall.getUTCSeconds(), wall.getUTCMilliseconds());
}

/** The wall time of the midnight that begins the instant's day. */
export function wallMidnight(instant: number, zone: Zone): number {
  return Math.floor(toWallTime(instant, zone) / MS_PER_DAY) * MS_PER_DAY;
}

/** The wall time of a calendar day; days and months beyond their range roll over. */
export function wallDay(year: number, month: number, day: number): number {
  return new Date(0).setUTCFullYear(year, month - 1, day);
}

/** "2024-05-01" for any wall time of that day. */
export function dayKeyOf(wallTime: number): string {
  const wall = new Date(wallTime);
  const year = String(wall.getUTCFullYear()).padStart(4, '0');
  return `${year}-${twoDigits(wall.getUTCMonth() + 1)}-${twoDigits(wall.getUTCDate())}`;
}

export function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}

const BARE_DAY = /^(\d{4})-(\d{2})-(\d{2})$/;

/** Whether a text names a calendar day without a time: it means that day wherever it is read. */
export function isBareDay(value: unknown): value is string {
  return typeof value === 'string' && BARE_DAY.test(value.trim());
}

/** A year or month alone, which the platform would read as a day of UTC. */
const BARE_MONTH = /^\d{4}(?:-\d{2})?$/;
const NAMED_ZONE = /(?:z|(?:gmt|utc)(?:[+-]\d{1,4})?|:\d{2}(?:\.\d+)?\s?[+-]\d{2}(?::?\d{2})?)(?:\s*\(.*\))?$/i;

/** Some programs write out the name of the zone. Longer texts only take time. */
export const LONGEST_DATE = 200;

/** The last days of months that may lack them. The platform would take February 30 for a day in March. */
const LATE_DAY = /^\s*(\d{4})-(02|0[469]|11)-(29|3\d)/;
const WRITTEN_LATE_DAY = /^(?:\D*|\d\d?\/)(29|3[01])\D+\d{4}\b/;

function namesNoDay(text: string): boolean {
  const stored = LATE_DAY.exec(text);
  if (stored) {
    const [year = 0, month = 0, day = 0] = stored.slice(1).map(Number);
    return new Date(wallDay(year, month, day)).getUTCDate() !== day;
  }
  const written = WRITTEN_LATE_DAY.exec(text);
  return written !== null && new Date(`${written[0]} UTC`).getUTCDate() !== Number(written[1]);
}

/** The instant that a stored date means, in milliseconds; NaN when it means none. */
export function readInstant(value: unknown, zone: Zone): number {
  if (value instanceof Date) return value.getTime();
  if (typeof value === 'number') return new Date(value).getTime();
  if (typeof value !== 'string' || value.length > LONGEST_DATE) return Number.NaN;
  // Instants as the product writes them, by far the most common form. Only a month's last days may not exist.
  const isInstant = value.length === 24 && value.endsWith('Z');
  if (isInstant && value.charAt(10) === 'T' && value.charAt(8) < '2') return Date.parse(value);
  if (namesNoDay(value)) return Number.NaN;
  if (isInstant) return Date.parse(value);
  const text = value.trim();
  const day = BARE_DAY.exec(text);
  if (day) {
    const month = Number(day[2]);
    if (month < 1 || month > 12 || Number(day[3]) < 1 || Number(day[3]) > 31) return Number.NaN;
    return fromWallTime(wallDay(Number(day[1]), month, Number(day[3])), zone);
  }
  const parsed = Date.parse(text);
  if (Number.isNaN(parsed) || NAMED_ZONE.test(text)) return parsed;
  if (BARE_MONTH.test(text)) return fromWallTime(parsed, zone);
  // A time without a zone was read in the device's.
  return zone === 'local' ? parsed : fromWallTime(toWallTime(parsed, 'local'), zone);
}
