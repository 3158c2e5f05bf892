import { dequal } from 'dequal';
import type { RowProperties } from '../../../shared/databaseTypes';
import { isPlainRecord } from '../../../shared/json';
import { findOrigin, mergePlainText } from '../../../shared/mergeText';
import { MOST_SENT, type TextOrigin } from '../../../shared/records';
import { isUntitledTitle } from '../../../shared/titles';
import { extractTextFromRichText, toRichText } from './text';

/** Joining longer texts could hold up the server, and so could joining many at once. */
const LONGEST_JOINED = 5000;
const MOST_JOINED_TOGETHER = 10_000;

/** How many characters may still be joined. Whoever joins the texts of several rows keeps one for all of them. */
export const roomForTexts = () => ({ characters: MOST_JOINED_TOGETHER });

const isOrigin = (value: unknown): value is TextOrigin =>
  isPlainRecord(value) &&
  Array.isArray(value.sent) &&
  value.sent.length <= MOST_SENT &&
  [value.from, ...value.sent].every((text) => typeof text === 'string' && text.length <= LONGEST_JOINED);

/**
 * The versions to be laid together where somebody else has changed a text since it was typed over: what both were made
 * from, what was typed, and what is stored. Nothing where that is too much.
 */
export function findVersions(
  origin: unknown,
  value: unknown,
  storedValue: unknown,
  room: ReturnType<typeof roomForTexts>,
): [common: string, typed: string, current: string] | undefined {
  if (!isOrigin(origin) || value === undefined) return;
  const typed = extractTextFromRichText(value);
  const isUnchanged = origin.stored !== undefined && dequal(origin.stored, storedValue);
  const current = isUnchanged ? origin.from : extractTextFromRichText(storedValue);
  const length = Math.max(typed.length, origin.from.length, current.length);
  if (length > Math.min(LONGEST_JOINED, room.characters) || isUntitledTitle(current)) return;
  if ([typed, origin.from].some((known) => known.trim() === current.trim())) return;
  room.characters -= length * (1 + origin.sent.length);
  // Browsers repeat a request by themselves when the connection closes without an answer, so it may be stored already.
  return [findOrigin(origin.from, [...origin.sent, typed], current), typed, current];
}

/** Values to be stored. Where somebody else has changed a text since it was typed over, the words of both stay. */
export function joinTypedTexts(
  values: RowProperties,
  typedOver: object,
  stored: RowProperties,
  room = roomForTexts(),
): RowProperties {
  const joined = { ...values };
  for (const [id, origin] of Object.entries(typedOver)) {
    const versions = findVersions(origin, values[id], stored[id], room);
    if (!versions) continue;
    const text = mergePlainText(...versions);
    if (text !== versions[1]) joined[id] = typeof values[id] === 'string' ? text : toRichText(text);
  }
  return joined;
}
