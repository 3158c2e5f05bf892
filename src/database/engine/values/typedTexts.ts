import type { RowProperties } from '../../../shared/databaseTypes';
import { isPlainRecord } from '../../../shared/json';
import { mergePlainText } from '../../../shared/mergeText';
import type { TextOrigin } from '../../../shared/records';
import { isUntitledTitle } from '../../../shared/titles';
import { extractTextFromRichText, toRichText } from './text';

/** Joining longer texts could hold up the server. */
const LONGEST_JOINED = 5000;

const isOrigin = (value: unknown): value is TextOrigin =>
  isPlainRecord(value) &&
  Array.isArray(value.sent) &&
  [value.from, ...value.sent].every((text) => typeof text === 'string' && text.length <= LONGEST_JOINED);

function joinText(text: string, { from, sent }: TextOrigin, stored: string): string {
  const isStored = (one: string) => one.trim() === stored.trim();
  const isLong = Math.max(text.length, stored.length) > LONGEST_JOINED;
  if (isLong || isUntitledTitle(stored) || [text, from, ...sent].some(isStored)) return text;
  return mergePlainText(from, text, stored);
}

/** Values to be stored. Where somebody else has changed a text since it was typed over, the words of both stay. */
export function joinTypedTexts(values: RowProperties, typedOver: object, stored: RowProperties): RowProperties {
  const joined = { ...values };
  for (const [id, origin] of Object.entries(typedOver)) {
    if (!isOrigin(origin) || values[id] === undefined) continue;
    const typed = extractTextFromRichText(values[id]);
    const text = joinText(typed, origin, extractTextFromRichText(stored[id]));
    if (text !== typed) joined[id] = typeof values[id] === 'string' ? text : toRichText(text);
  }
  return joined;
}
