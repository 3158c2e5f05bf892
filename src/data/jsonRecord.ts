import { isPlainRecord, type JsonRecord } from '../core/json';

export { isPlainRecord };

/** The value as a record, or an empty record when it is none. */
export function asRecord(value: unknown): JsonRecord {
  return isPlainRecord(value) ? value : {};
}

/** The value when it is text with at least one character. */
export function nonEmptyText(value: unknown): string | null {
  return typeof value === 'string' && value !== '' ? value : null;
}
