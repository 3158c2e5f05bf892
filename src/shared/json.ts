/** Any JSON object as it is stored or received; read its values with a check. */
export type JsonRecord = Record<string, unknown>;

/** A value that is an object, not null and not a list. */
export function isPlainRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The value as a record, or an empty record when it is none. */
export function asRecord(value: unknown): JsonRecord {
  return isPlainRecord(value) ? value : {};
}

/** The value when it is text with at least one character. */
export function nonEmptyText(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}

/** The first of the values that is text with at least one character. */
export function firstText(...values: unknown[]): string | null {
  return values.map(nonEmptyText).find((text) => text !== null) ?? null;
}

/** The value without surrounding white space; empty when it is no text. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
