import type { NamedChange } from '../../core/backend/changeNames';
import { asRecord, isPlainRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';

export const AUTOSAVE_DEFAULTS = { debounceMs: 750, maxRetries: 3 } as const;

/** Someone who never pauses is saved at least this often. */
export const LONGEST_WAIT_MS = 5000;

/** The longest page text that every backend takes. */
export const MAX_CONTENT_SNAPSHOT_LENGTH = 65535;

/** What is to be saved: a record, or a function that builds it when the save starts. */
export type PayloadSource = JsonRecord | (() => JsonRecord);

/** Adds a source; a function that is queued again counts once, at its latest place. */
export function addPayload(payloads: readonly PayloadSource[], source: PayloadSource): readonly PayloadSource[] {
  return [...payloads.filter((queued) => queued !== source), source];
}

const MERGED_PARTS = ['metadata', 'properties', 'page_chrome_action'];

/** A newer page patch over the queued one; `metadata`, `properties` and the like are merged one level deeper. */
export function mergePageMetaPayload(queued: JsonRecord, newer: JsonRecord): JsonRecord {
  const merged = { ...queued, ...newer };
  for (const key of MERGED_PARTS) {
    const before = queued[key];
    const after = newer[key];
    if (isPlainRecord(before) && isPlainRecord(after)) merged[key] = { ...before, ...after };
  }
  return merged;
}

/** For each field of a sent patch that a newer one leaves as it is, the name under which it first went out. */
export function nameSentFields({ name, patch, sentIn = {} }: NamedChange & { patch: JsonRecord }, newer: JsonRecord) {
  const nameFields = (fields: JsonRecord, changed: JsonRecord, earlier: JsonRecord): JsonRecord =>
    Object.fromEntries(
      Object.keys(fields).flatMap((key) => (key in changed ? [] : [[key, nonEmptyText(earlier[key]) ?? name]])),
    );
  // The saves of a text have names of their own.
  const { content: _, ...fields } = patch;
  const parts = MERGED_PARTS.map((part) => [
    part,
    nameFields(asRecord(patch[part]), asRecord(newer[part]), asRecord(sentIn[part])),
  ]);
  return { ...nameFields(fields, newer, sentIn), ...Object.fromEntries(parts) };
}

/** The page patch without content that is too long for some backends. Use it once a server has refused the content. */
export function dropOversizedContentSnapshot(payload: JsonRecord): JsonRecord {
  const { content, ...rest } = payload;
  if (typeof content !== 'string' || content.length <= MAX_CONTENT_SNAPSHOT_LENGTH) return payload;
  logger.warn(
    '[useAutosaveQueue] Skipping oversized page content snapshot autosave; child block mutations remain queued.',
    { contentLength: content.length, maxLength: MAX_CONTENT_SNAPSHOT_LENGTH },
  );
  return { ...rest, content: undefined };
}
