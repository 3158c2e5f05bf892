import { isPlainRecord } from '../../shared/json';

/** Columns that an update may leave out when the table lacks them. */
export const RETRYABLE_UNKNOWN_COLUMNS: ReadonlySet<string> = new Set([
  'last_edited_time',
  'last_edited_by',
  'updated_at',
]);

const UNKNOWN_COLUMN_PATTERNS = [
  /Unknown attribute:\s*"([^"]+)"/i,
  /Attribute not found in schema:\s*([a-z0-9_]+)/i,
  /Could not find the '([a-z0-9_]+)' column/i,
];

function describe(error: unknown): string {
  if (!isPlainRecord(error) && !(error instanceof Error)) return String(error ?? '');
  const { message, details } = error as { message?: unknown; details?: unknown };
  return String(message || details || '');
}

/** The column that a backend error reports as unknown. */
export function getUnknownColumnFromError(error: unknown): string | null {
  const text = describe(error);
  for (const pattern of UNKNOWN_COLUMN_PATTERNS) {
    const column = pattern.exec(text)?.[1];
    if (column) return column;
  }
  return null;
}

export function isMissingHasChildrenColumnError(error: unknown): boolean {
  return getUnknownColumnFromError(error) === 'has_children';
}
