/*
 * Keeps the client-side state of cell edits inside the rows themselves, under the _uiState
 * property, and derives ids and labels for comments on cells. An edit is first marked pending,
 * which shows the new value and saves the old one; a failure then uses that entry to restore the
 * cell. The updates return new arrays and leave the rows they were given unchanged. The comment
 * helpers share one function that reduces a value of any shape to text.
 */
import type { DatabaseRow, PropertyValue, RowProperties, RowUiState } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';

/** A mutable copy of a row's client-side cell state; both maps are always present. */
type EditableUiState = RowUiState & Required<Pick<RowUiState, 'pendingCellUpdates' | 'failedCellUpdates'>>;

/** Replaces one row by a changed copy; every other row stays the same object. */
function changeRow<Row extends DatabaseRow>(
  rows: readonly Row[],
  rowId: string,
  change: (properties: RowProperties, uiState: EditableUiState) => RowProperties,
): Row[] {
  return rows.map((row) => {
    if (row.id !== rowId) return row;
    const stored: RowUiState = isRecord(row.properties._uiState) ? row.properties._uiState : {};
    // Both maps are copied because the callbacks delete from them; otherwise the old row would
    // change too. Spreading a missing map gives an empty one.
    const uiState = {
      ...stored,
      pendingCellUpdates: { ...stored.pendingCellUpdates },
      failedCellUpdates: { ...stored.failedCellUpdates },
    };
    // The state comes last so that it replaces the old _uiState among the properties that the
    // callback returns.
    return { ...row, properties: { ...change(row.properties, uiState), _uiState: uiState } };
  });
}

/**
 * A plain lookup of an id such as "constructor" would find an inherited member instead of nothing.
 */
function ownEntry<Entry>(entries: Record<string, Entry>, key: string): Entry | undefined {
  return Object.hasOwn(entries, key) ? entries[key] : undefined;
}

/** Shows a cell's new value at once and remembers what it replaces. */
export function markCellUpdatePending<Row extends DatabaseRow>(
  rows: readonly Row[],
  rowId: string,
  propertyId: string,
  value: PropertyValue,
): Row[] {
  return changeRow(rows, rowId, (properties, uiState) => {
    const previousValue = ownEntry(properties, propertyId);
    // A computed key in a literal creates an own entry even for "__proto__", where assignment
    // would set the prototype.
    uiState.pendingCellUpdates = {
      ...uiState.pendingCellUpdates,
      [propertyId]: { previousValue, attemptedValue: value },
    };
    delete uiState.failedCellUpdates[propertyId];
    return { ...properties, [propertyId]: value };
  });
}

/** Puts the old value back and keeps the attempted one beside the message. */
export function markCellUpdateFailed<Row extends DatabaseRow>(
  rows: readonly Row[],
  rowId: string,
  propertyId: string,
  message = 'Unable to save change',
): Row[] {
  return changeRow(rows, rowId, (properties, uiState) => {
    const pending = ownEntry(uiState.pendingCellUpdates, propertyId);
    // Without a pending entry, the value now shown counts as the attempted one, and the properties
    // below stay untouched.
    const attemptedValue = pending ? pending.attemptedValue : ownEntry(properties, propertyId);
    delete uiState.pendingCellUpdates[propertyId];
    uiState.failedCellUpdates = { ...uiState.failedCellUpdates, [propertyId]: { message, attemptedValue } };
    if (!pending) return properties;
    const { [propertyId]: _, ...others } = properties;
    // An undefined old value means that the cell had none, so the key is left out. An old null is
    // put back as null.
    return pending.previousValue === undefined ? others : { ...others, [propertyId]: pending.previousValue };
  });
}

/**
 * The order is the precedence: a title wins over a name, and ids are used only when nothing before
 * them gives text.
 */
const IDENTIFIER_KEYS = ['title', 'name', 'label', 'value', 'id', '$id', 'uuid'];

/** The text that best names any value; empty when there is none. */
export function toIdentifierText(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  // Zero and false become "0" and "false", which are not empty and so count as names.
  if (typeof value === 'number' || typeof value === 'boolean') return String(value);
  if (Array.isArray(value)) return value.map(toIdentifierText).join('').trim();
  if (!isRecord(value)) return '';
  const candidates = [
    value.plain_text,
    isRecord(value.text) ? value.text.content : undefined,
    ...IDENTIFIER_KEYS.map((key) => value[key]),
  ];
  for (const candidate of candidates) {
    // Candidates may be nested: a title holding a list with the plain text "Trip" gives "Trip".
    const text = toIdentifierText(candidate);
    if (text) return text;
  }
  return '';
}

/** The synthetic block id that a cell's comments are attached to. */
export function buildCellCommentBlockId({
  databaseId,
  rowId,
  propertyId,
}: {
  databaseId?: unknown;
  rowId?: unknown;
  propertyId?: unknown;
}): string {
  // Colons separate the parts of the id, so they may not occur within one. Each run of spaces,
  // then each run of colons, becomes one hyphen.
  const part = (value: unknown, fallback: string) =>
    (toIdentifierText(value) || fallback).replace(/\s+/g, '-').replace(/:+/g, '-');
  return ['database-cell', part(databaseId, 'database'), part(rowId, 'row'), part(propertyId, 'property')].join(':');
}

export function getCellCommentLabel({
  propertyName,
  rowTitle,
}: {
  propertyName?: unknown;
  rowTitle?: unknown;
}): string {
  const name = toIdentifierText(propertyName) || 'Property';
  const title = toIdentifierText(rowTitle);
  return title ? `${name} on ${title}` : name;
}

export function countUnresolvedBlockComments(
  comments: ReadonlyArray<{ is_resolved?: boolean | null }> | null | undefined,
): number {
  // A comment whose is_resolved is null or missing counts as unresolved, and a missing list counts
  // as zero.
  return (comments ?? []).filter((comment) => !comment.is_resolved).length;
}
