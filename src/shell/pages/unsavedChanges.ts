import { registerAccountCache } from '../../core/accountCaches';
import type { JsonRecord, PageRecord } from '../../shared/records';

/** Some fields of a page; of its metadata and properties, only those that are named. */
export interface PagePatch extends Partial<Omit<PageRecord, 'metadata' | 'properties'>> {
  is_favorite?: boolean;
  metadata?: JsonRecord;
  properties?: JsonRecord;
}

interface UnsavedPage {
  /** As the server has it. */
  stored: PageRecord;
  /** What is being saved, oldest first. */
  patches: readonly PagePatch[];
}

const unsaved = new Map<string, UnsavedPage>();

registerAccountCache(() => unsaved.clear());

export const withPatch = (page: PageRecord, { metadata, properties, ...fields }: PagePatch): PageRecord => ({
  ...page,
  ...fields,
  metadata: { ...page.metadata, ...metadata },
  properties: { ...page.properties, ...properties },
});

/** The patch that gives a page the fields of another copy that this one names. */
export function valuesOf(copy: PageRecord, { metadata = {}, properties = {}, ...fields }: PagePatch): PagePatch {
  const pick = (from: object, keys: object) =>
    Object.fromEntries(Object.keys(keys).map((key) => [key, Reflect.get(from, key)]));
  return {
    ...pick(copy, fields),
    metadata: pick(copy.metadata, metadata),
    properties: pick(copy.properties, properties),
  };
}

/**
 * Lays a patch over every copy of the page that arrives, until the returned function is called, with the server's answer if
 * there is one. That gives the page as the server has it: what is shown may hold an earlier change that fails as well.
 */
export function holdPatch(page: PageRecord, patch: PagePatch): (saved?: PageRecord) => PageRecord {
  const held = unsaved.get(page.id) ?? { stored: page, patches: [] };
  held.patches = [...held.patches, patch];
  unsaved.set(page.id, held);
  return (saved = held.stored) => {
    held.stored = saved;
    held.patches = held.patches.filter((other) => other !== patch);
    if (held.patches.length === 0) unsaved.delete(page.id);
    return saved;
  };
}

export const hasUnsavedChanges = (pageId: string): boolean => unsaved.has(pageId);

export const withUnsavedChanges = (page: PageRecord): PageRecord =>
  (unsaved.get(page.id)?.patches ?? []).reduce(withPatch, page);
