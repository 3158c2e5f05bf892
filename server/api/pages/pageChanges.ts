import { isDeepStrictEqual } from 'node:util';
import { normalizeDatabaseAccessConfig } from '../../../src/database/engine/rows/access';
import { joinChosenEntries } from '../../../src/database/engine/values/chosenEntries';
import { findOvertaken, withoutOvertaken } from '../../../src/database/engine/values/overtakenValues';
import { joinTypedTexts } from '../../../src/database/engine/values/typedTexts';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord, isPlainRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord, PageRecord } from '../../../src/shared/records';
import { storableText, storedJson } from '../../../src/shared/storableJson';
import { MAX_PAGE_BYTES, pageTooLong } from '../../http/jsonShape';
import { Refusal } from '../../http/refusal';

const VERSIONS_KEPT = 100;
/** Autosave writes every second; changes of the same kind within this time are one version. */
const VERSION_SPAN_MS = 10 * 60_000;

/** More than the widest database has columns. Others would wait while more are compared. */
const MOST_FIELDS = 10_000;

const CHROME = ['icon', 'cover'] as const;

export interface PageChange {
  type: string;
  /** What is stored; empty for a new page. */
  stored: JsonRecord;
  patch: JsonRecord;
  editor: string;
  now: Date;
}

export interface ChangedPage {
  properties: JsonRecord;
  changedFields: string[];
}

/**
 * Lays a request's fields over the stored properties: `properties` and `metadata` key by key, so that a caller may send
 * one key alone. An icon or a cover goes only when the request says so in `page_chrome_action`.
 */
export function applyPageChange({ type, stored, patch, editor, now }: PageChange): ChangedPage {
  const fields = [patch.properties, patch.metadata].flatMap((source) => Object.keys(asRecord(source)));
  if (fields.length > MOST_FIELDS) {
    throw new Refusal(413, 'too_large', 'This is too much to send at once: the limit is 10,000 properties.');
  }
  const storedMetadata = asRecord(stored.metadata);
  const properties: JsonRecord = { ...stored };
  const metadata: JsonRecord = { ...storedMetadata };

  const { metadata: nestedMetadata, icon: _icon, cover: _cover, _uiState, ...values } = asRecord(patch.properties);
  for (const [key, value] of Object.entries(values)) properties[key] = toStoredValue(value);
  if (typeof patch.title === 'string') properties.title = type === 'database_row' ? toRuns(patch.title) : patch.title;

  for (const source of [asRecord(patch.metadata), asRecord(nestedMetadata)]) {
    for (const [key, value] of Object.entries(source)) {
      if (key === 'version_history' || CHROME.some((part) => part === key)) continue;
      // Replies repeat the properties in `metadata`. When a client sends them back, they must not be stored twice.
      const isEcho = !(key in storedMetadata) && key in stored && isDeepStrictEqual(value, stored[key]);
      if (!isEcho)
        metadata[key] = key === 'database_access' && isPlainRecord(value) ? changeAccess(stored, value) : value;
    }
  }

  for (const part of CHROME) {
    const current = stored[part] ?? storedMetadata[part] ?? null;
    const wanted = [patch, asRecord(patch.properties), asRecord(patch.metadata), asRecord(nestedMetadata)]
      .map((source) => source[part])
      .find((value) => value !== undefined && value !== null && value !== '' && !isDeepStrictEqual(value, current));
    const kept = asRecord(patch.page_chrome_action)[part] === 'remove' ? null : (wanted ?? current);
    for (const place of [properties, metadata]) {
      if (kept === null) delete place[part];
      else place[part] = kept;
    }
  }

  const changedFields = listChanges(stored, properties, storedMetadata, metadata);
  if (typeof patch.content === 'string' || Array.isArray(patch.content)) changedFields.push('content');
  if (changedFields.length > 0 && Object.keys(stored).length > 0) {
    metadata.version_history = addVersion(storedMetadata.version_history, changedFields, editor, now);
  }
  if (Object.keys(metadata).length > 0) properties.metadata = metadata;
  return { properties, changedFields };
}

/** Two windows may change different access settings of a database at once. */
function changeAccess(stored: JsonRecord, changes: JsonRecord): JsonRecord {
  const before = asRecord(stored.metadata).database_access ?? stored.database_access;
  return { ...normalizeDatabaseAccessConfig({ ...asRecord(before), ...changes }) };
}

/**
 * `typed_over` tells of short texts, lists and records in the request, by their property, what the server had where they
 * were changed. Where somebody else has changed one since, the words or entries of both stay. What has waited meanwhile and
 * cannot stand beside the later change is left out.
 */
export function keepOthersWords(
  stored: JsonRecord,
  patch: JsonRecord,
  changedMsAgo = Number.POSITIVE_INFINITY,
): JsonRecord {
  const typedOver = asRecord(patch.typed_over);
  const join = (given: unknown, before: JsonRecord) => {
    const values = withoutOvertaken(asRecord(given), typedOver, { values: before, changedMsAgo });
    return keepOthersEntries(joinTypedTexts(values, typedOver, before), typedOver, before);
  };
  const properties = join(patch.properties, stored);
  // Pages keep values of their own there.
  const metadata = join(patch.metadata, asRecord(stored.metadata));
  const joined = { ...withoutOvertakenChrome(stored, patch, changedMsAgo), properties, metadata };
  if (typeof patch.title !== 'string') return joined;
  const { title = stored.title } = join({ title: patch.title }, stored);
  return { ...joined, title, metadata: 'title' in metadata ? { ...metadata, title } : metadata };
}

/** An icon or a cover also stands beside the values, and goes by an action of its own. */
function withoutOvertakenChrome(stored: JsonRecord, patch: JsonRecord, changedMsAgo: number): JsonRecord {
  const action = asRecord(patch.page_chrome_action);
  const given = Object.fromEntries(
    CHROME.map((part) => [
      part,
      patch[part] ?? asRecord(patch.properties)[part] ?? (part in action ? null : undefined),
    ]),
  );
  const overtaken = findOvertaken(given, asRecord(patch.typed_over), { values: stored, changedMsAgo });
  if (overtaken.length === 0) return patch;
  const keep = (fields: JsonRecord) =>
    Object.fromEntries(Object.entries(fields).filter(([part]) => !overtaken.includes(part)));
  return { ...keep(patch), page_chrome_action: keep(action) };
}

/** The fields of a request that a later change has overtaken, as the saved page tells. */
export const findOvertakenFields = (
  { metadata, properties, title, typed_over }: JsonRecord,
  page: PageRecord,
): string[] =>
  findOvertaken({ title, ...asRecord(metadata), ...asRecord(properties) }, asRecord(typed_over), {
    values: { ...page.metadata, title: page.title },
    changedMsAgo: 0,
  });

/** Lists and records among values, with what somebody else has changed in them since `changedFrom`. */
export const keepOthersEntries = (values: JsonRecord, changedFrom: JsonRecord, stored: JsonRecord): JsonRecord =>
  joinRecords(joinChosenEntries(values, changedFrom, stored), changedFrom, stored);

/** Of a record, such as the definitions of a page's own properties, only those keys are stored that were changed. */
function joinRecords(values: JsonRecord, changedFrom: JsonRecord, stored: JsonRecord): JsonRecord {
  const joined = { ...values };
  for (const [id, origin] of Object.entries(changedFrom)) {
    const [value, from, current] = [values[id], asRecord(origin).from, asRecord(stored[id])];
    if (!isPlainRecord(value) || !isPlainRecord(from)) continue;
    const entries = Object.keys({ ...current, ...value }).map((key) => {
      const isChanged = !isDeepStrictEqual(value[key], from[key]);
      return [key, isChanged ? value[key] : current[key]];
    });
    joined[id] = Object.fromEntries(entries.filter(([, entry]) => entry !== undefined));
  }
  return joined;
}

/** The editor sends a row's title with its type around it; rows store the runs alone. */
function toStoredValue(value: unknown): unknown {
  return isPlainRecord(value) && value.type === 'title' && Array.isArray(value.title) ? value.title : value;
}

export function toRuns(text: string): JsonRecord[] {
  return [{ type: 'text', text: { content: text }, plain_text: text }];
}

function listChanges(before: JsonRecord, after: JsonRecord, metadataBefore: JsonRecord, metadataAfter: JsonRecord) {
  const differing = (one: JsonRecord, other: JsonRecord) =>
    [...new Set([...Object.keys(one), ...Object.keys(other)])].filter(
      (key) => !isDeepStrictEqual(one[key], other[key]),
    );
  const fields = new Set(differing(before, after).filter((key) => key !== 'metadata'));
  // Neither opening a page nor ordering the favorites counts as an edit.
  const isEdit = (key: string) => key !== 'last_opened_at' && key !== 'favorite_position';
  for (const key of differing(metadataBefore, metadataAfter)) if (isEdit(key)) fields.add(key);
  return [...fields];
}

/** Newest first, as the version panel lists them. */
function addVersion(history: unknown, changedFields: string[], editor: string, now: Date): unknown[] {
  const versions: unknown[] = Array.isArray(history) ? history : [];
  const last = asRecord(versions[0]);
  const entry = { id: generateUuid(), changed_fields: changedFields, edited_at: now.toISOString(), edited_by: editor };
  const continues =
    last.edited_by === editor &&
    isDeepStrictEqual(last.changed_fields, changedFields) &&
    now.getTime() - Date.parse(String(last.edited_at)) < VERSION_SPAN_MS;
  const latest = continues ? [{ ...entry, id: last.id }, ...versions.slice(1)] : [entry, ...versions];
  return latest.slice(0, VERSIONS_KEPT);
}

/** The JSON text of a page's blocks, as a request brings it; undefined when it brings none. */
export function bodyText(content: unknown): string | undefined {
  const text =
    typeof content === 'string' ? storableText(content) : Array.isArray(content) ? storedJson(content) : undefined;
  if (text !== undefined && Buffer.byteLength(text) > MAX_PAGE_BYTES) throw pageTooLong();
  return text;
}

/** Where a request puts a page. Both spellings of the keys are in use; null means the top level or no teamspace. */
export function readPlace(body: JsonRecord): { parent?: string | null; teamspace?: string | null } {
  const read = (...keys: string[]) => {
    const key = keys.find((name) => name in body);
    return key === undefined || body[key] === undefined ? undefined : nonEmptyText(body[key]);
  };
  return { parent: read('parent_id', 'parentId'), teamspace: read('teamspace_id', 'teamspaceId') };
}
