import { dequal } from 'dequal';
import type { PropertyValue, RowProperties } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { mergeText } from '../../../shared/mergeText';
import { isEmptyValue } from './plainValues';
import { findVersions, roomForTexts } from './typedTexts';

const isSameValue = (one: PropertyValue, other: PropertyValue) =>
  dequal(one, other) || (isEmptyValue(one) && isEmptyValue(other));

/** What a row or page holds, and how long ago it was changed last. */
export interface StoredValues {
  values: RowProperties;
  changedMsAgo: number;
}

/**
 * The ids of values that waited on their device while somebody else changed the same ones: the later change stays. Texts
 * and lists are laid together instead, except where both have rewritten the same words.
 */
export function findOvertaken(
  values: RowProperties,
  typedOver: object,
  { values: stored, changedMsAgo }: StoredValues,
  room = roomForTexts(),
): string[] {
  return Object.entries(typedOver).flatMap(([id, origin]) => {
    const { was, waited } = asRecord(origin);
    if (!(Number(waited) > changedMsAgo) || values[id] === undefined) return [];
    if (Array.isArray(was)) return [values[id], ...was].some((known) => isSameValue(known, stored[id])) ? [] : id;
    const versions = findVersions(origin, values[id], stored[id], room);
    const [common = [], typed = [], current = []] = versions?.map((text) => [{ text }]) ?? [];
    return versions && !mergeText(common, typed, current, false) ? id : [];
  });
}

/** The values that may be stored. */
export function withoutOvertaken(...given: Parameters<typeof findOvertaken>): RowProperties {
  const overtaken = findOvertaken(...given);
  return Object.fromEntries(Object.entries(given[0]).filter(([id]) => !overtaken.includes(id)));
}
