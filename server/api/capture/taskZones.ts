/*
 * Reads a time zone that directly follows a time of day, and gives it as a zone name or as an
 * offset in minutes. Abbreviations are tried first, then a place before the word "time", which is
 * looked up among the zones the runtime knows.
 */
import type { Zone } from '../../../src/shared/databaseTypes';
import type { Sentence } from './Sentence';

const PLACES = { eastern: 'new_york', central: 'chicago', mountain: 'denver', pacific: 'los_angeles' };
/** Hours ahead of UTC, or the place whose clocks are meant. */
const ABBREVIATIONS = new Map<string, number | string>(
  Object.entries({
    ET: 'America/New_York',
    CT: 'America/Chicago',
    MT: 'America/Denver',
    PT: 'America/Los_Angeles',
    ...{ UTC: 0, GMT: 0, EST: -5, EDT: -4, CST: -6, CDT: -5, MST: -7, MDT: -6, PST: -8, PDT: -7 },
    ...{ BST: 1, CET: 1, CEST: 2, EET: 2, EEST: 3, IST: 5.5, JST: 9, KST: 9, AEST: 10, AEDT: 11 },
  }),
);
const AFTER_TIME = '(?<=(?:\\d|[ap]\\.?m\\.?|noon) )';
const ABBREVIATION = new RegExp(`${AFTER_TIME}(?:${[...ABBREVIATIONS.keys()].join('|')})\\b`, 'i');
const PLACE = new RegExp(`${AFTER_TIME}([a-z]+(?: [a-z]+)?) time\\b`, 'i');

/** Takes "EST" or "Tokyo time" after a time of day. */
export function takeZone(sentence: Sentence): Zone | null {
  const known = ABBREVIATIONS.get(sentence.take(ABBREVIATION)?.[0].toUpperCase() ?? '');
  if (typeof known === 'string') return { name: known };
  // The offset counts minutes behind UTC: EST (-5) gives 300, IST (5.5) gives -330. The test is
  // against undefined because UTC and GMT are 0.
  if (known !== undefined) return -60 * known;
  // The words are only looked at here and taken once a zone is found, so "5pm lunch time" stays in
  // the sentence.
  const match = PLACE.exec(sentence.text);
  const place = match?.[1]?.toLowerCase().replace(' ', '_');
  if (!match || !place) return null;
  const city = new Map(Object.entries(PLACES)).get(place) ?? place;
  // The slash makes the whole city name count: "york" does not find America/New_York.
  const name = Intl.supportedValuesOf('timeZone').find((zone) => zone.toLowerCase().endsWith(`/${city}`));
  if (!name) return null;
  sentence.takeAt(match.index, match.index + match[0].length);
  return { name };
}
