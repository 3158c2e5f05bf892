import type { DatabaseRow, JsonRecord, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { PAGE_NOTES, RESERVED_ROW_KEYS } from '../../../shared/records';

/** Reads one property's value out of a row. Compile it once and call it for every row. */
export type Accessor = (row: DatabaseRow) => PropertyValue;

/**
 * What the metadata say of the page, besides the values that older rows keep there. Rows that are made from a template
 * go on holding what the template says of itself.
 */
const METADATA_NOTES: ReadonlySet<string> = new Set([
  ...PAGE_NOTES,
  'source',
  'description',
  'category',
  'tags',
  'starter_data',
  'preview_blocks',
]);

/** Whether a key of the metadata holds a value of the row. */
export const isValueInMetadata = (key: string): boolean => !METADATA_NOTES.has(key);

/** What the row of a recording keeps of its file, beside its values. */
const FILE_FACTS: ReadonlySet<string> = new Set([
  'fileName',
  'duration',
  'mimeType',
  'recordedAt',
  'recordedAtTimeZone',
  'transcription',
]);

const hasOwn = (record: JsonRecord | null | undefined, key: string): record is JsonRecord =>
  record !== null && record !== undefined && Object.hasOwn(record, key);

/**
 * The stored value, whatever type the property had when it was written. It stands under the property's id. Rows that
 * were written by a script or by older software may hold it under the property's name, in any letter case, or in their
 * `metadata`; a key that belongs to another property, a deleted one or the page itself is never taken for a name.
 */
export function compileStoredAccessor({
  property_id: id,
  property_name,
  property_type,
  property_config,
  name = '',
}: SchemaProperty): Accessor {
  const { taken_keys: taken } = property_config;
  const wanted = new Set([id, property_name, name].filter(Boolean).map((text) => text.toLowerCase()));
  const isOwnKey = (key: string): boolean =>
    wanted.has(key.toLowerCase()) &&
    !RESERVED_ROW_KEYS.has(key) &&
    (key !== 'title' || property_type === 'title') &&
    !(Array.isArray(taken) && taken.includes(key));
  const names = [...new Set([property_name, name])].filter((text) => text !== id && isOwnKey(text));
  const known = new Map<string, boolean>();
  const isName = (key: string, { properties }: DatabaseRow): boolean => {
    let isOwn = known.get(key);
    if (isOwn === undefined) {
      isOwn = isOwnKey(key);
      known.set(key, isOwn);
    }
    return isOwn && !(FILE_FACTS.has(key) && hasOwn(properties, 'audioFilePath'));
  };

  return (row) => {
    const { properties, metadata } = row;
    if (id !== '') {
      if (hasOwn(properties, id)) return properties[id];
      if (hasOwn(metadata, id)) return metadata[id];
    }
    for (const text of names) {
      if (!isName(text, row)) continue;
      if (hasOwn(properties, text)) return properties[text];
      if (hasOwn(metadata, text) && isValueInMetadata(text)) return metadata[text];
    }
    // Keys are searched in `metadata` order, but the value in `properties` wins.
    for (const key in metadata) {
      if (!hasOwn(metadata, key) || !isName(key, row)) continue;
      if (hasOwn(properties, key)) return properties[key];
      if (isValueInMetadata(key)) return metadata[key];
    }
    for (const key in properties) if (isName(key, row) && hasOwn(properties, key)) return properties[key];
    return undefined;
  };
}
