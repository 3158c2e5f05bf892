import { asRecord, isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';

export const AUTOSAVE_DEFAULTS = { debounceMs: 750, maxRetries: 3 } as const;

/** Someone who never pauses is saved at least this often. */
export const LONGEST_WAIT_MS = 5000;

/** The longest page text that every backend takes. */
export const MAX_CONTENT_SNAPSHOT_LENGTH = 65535;

/** What is to be saved: a record, or a function that builds it when the save starts; null when nothing is left to save. */
export type PayloadSource = JsonRecord | ((id: string) => JsonRecord | null);

/** One block's unsaved change. */
export interface AutosaveEntry {
  blockId: string;
  operation: 'create' | 'update' | 'delete';
  /** In the order in which they came; each is merged over the ones before. */
  payloads: readonly PayloadSource[];
  /** A create whose block may be stored already: it was tried before, or it takes back a deletion. */
  mayExist?: boolean;
}

/** Adds a source; a function that is queued again counts once, at its latest place. */
export function addPayload(payloads: readonly PayloadSource[], source: PayloadSource): readonly PayloadSource[] {
  return [...payloads.filter((queued) => queued !== source), source];
}

/**
 * What is to be done about a block after one more change; null when nothing is.
 * @param beingWritten an earlier change of the block is on its way to the server
 */
export function foldBlockEntries(
  queued: AutosaveEntry | undefined,
  next: AutosaveEntry,
  beingWritten: boolean,
): AutosaveEntry | null {
  if (!queued) return beingWritten && next.operation === 'create' ? { ...next, mayExist: true } : next;
  if (next.operation === 'delete') {
    const neverStored = queued.operation === 'create' && !queued.mayExist && !beingWritten;
    return neverStored ? null : next;
  }
  if (next.operation === 'create' && queued.operation !== 'create') {
    // The stored block may still be there, and may differ from what the screen shows: compare before writing.
    return { ...next, mayExist: true };
  }
  if (queued.operation === 'delete') return next;
  return { ...queued, payloads: next.payloads.reduce(addPayload, queued.payloads) };
}

/** A newer page patch over the queued one; `metadata`, `properties` and the like are merged one level deeper. */
export function mergePageMetaPayload(queued: JsonRecord, newer: JsonRecord): JsonRecord {
  const merged = { ...queued, ...newer };
  for (const key of ['metadata', 'properties', 'page_chrome_action', 'typed_over']) {
    const before = queued[key];
    const after = newer[key];
    if (isPlainRecord(before) && isPlainRecord(after)) merged[key] = { ...before, ...after };
  }
  return merged;
}

/** A typed text in a page patch, by its property. */
export const typedTextOf = ({ properties, title }: JsonRecord, key: string): string =>
  runsToText(asRecord(properties)[key] ?? title);

/** A text that was typed over an unsaved one: what the server had before both is what it was made from. */
export function traceTypedTexts(unsaved: readonly PayloadSource[], patch: JsonRecord): void {
  for (const [key, origin] of Object.entries(asRecord(patch.typed_over))) {
    const last = unsaved.findLast((source) => typeof source !== 'function' && key in asRecord(source.typed_over));
    if (!last || typeof last === 'function' || !isPlainRecord(origin)) continue;
    const earlier = asRecord(asRecord(last.typed_over)[key]);
    const text = typedTextOf(last, key);
    if (earlier === origin || text.trim() !== String(origin.from).trim()) continue;
    Object.assign(origin, { from: earlier.from, sent: [...(Array.isArray(earlier.sent) ? earlier.sent : []), text] });
  }
}

/** JSON text that does not depend on the order of keys, which the database does not keep. */
function canonicalJson(value: unknown): string | undefined {
  return JSON.stringify(value, (_key, inner: unknown) =>
    isPlainRecord(inner) ? Object.fromEntries(Object.entries(inner).sort(([a], [b]) => (a < b ? -1 : 1))) : inner,
  );
}

/** What a block's later create changes about the earlier one, as an update; empty when nothing. */
export function diffBlockCreatePayload(written: JsonRecord, later: JsonRecord): JsonRecord {
  const patch: JsonRecord = {};
  for (const key of ['type', 'properties']) {
    if (canonicalJson(written[key]) !== canonicalJson(later[key])) patch[key] = later[key];
  }
  if ((written.parentId ?? null) !== (later.parentId ?? null)) patch.parent_id = later.parentId ?? null;
  if ((written.databaseId ?? null) !== (later.databaseId ?? null)) patch.database_id = later.databaseId ?? null;
  return patch;
}

/** The page patch without content that is too long for some backends. Use it once a server has refused the content. */
export function dropOversizedContentSnapshot(payload: JsonRecord): JsonRecord {
  const { content, ...rest } = payload;
  if (typeof content !== 'string' || content.length <= MAX_CONTENT_SNAPSHOT_LENGTH) return payload;
  logger.warn(
    '[useAutosaveQueue] Skipping oversized page content snapshot autosave; child block mutations remain queued.',
    { contentLength: content.length, maxLength: MAX_CONTENT_SNAPSHOT_LENGTH },
  );
  return rest;
}
