/** Any JSON object as it is stored or received; read its values with a check. */
export type JsonRecord = Record<string, unknown>;

/** A value that is an object, not null and not a list. */
export function isPlainRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
