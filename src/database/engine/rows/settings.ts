import { isRecord } from '../../../shared/objects';

/*
 * The settings of views, buttons and automations are records of many shapes. All name a property by its id under one of
 * these keys, and have beside it, as `value`, what is set on it or compared with it.
 */
const PROPERTY_KEYS = ['property', 'property_id', 'target_property_id'];

/** Changes the texts in settings. `propertyId` names the property that a text is a value for, `key` what it is. */
export function mapSettings(
  settings: unknown,
  change: (text: string, propertyId?: string, key?: string) => string,
  propertyId?: string,
  key?: string,
): unknown {
  if (typeof settings === 'string') return change(settings, propertyId, key);
  if (Array.isArray(settings)) return settings.map((entry) => mapSettings(entry, change, propertyId, key));
  if (!isRecord(settings)) return settings;
  const named = PROPERTY_KEYS.map((key) => settings[key]).find((id) => typeof id === 'string');
  return Object.fromEntries(
    Object.entries(settings).map(([key, value]) => [
      key,
      // A new page's values stand under the ids of their properties.
      key === 'properties' && isRecord(value)
        ? Object.fromEntries(Object.entries(value).map(([id, entry]) => [id, mapSettings(entry, change, id)]))
        : mapSettings(value, change, key === 'value' ? named : undefined, key),
    ]),
  );
}
