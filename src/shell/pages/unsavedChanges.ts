import { registerAccountCache } from '../../core/accountCaches';
import type { JsonRecord, PageRecord } from '../../shared/records';

/** Some fields of a page; of its metadata and properties, only those that are named. */
export interface PagePatch extends Partial<Omit<PageRecord, 'metadata' | 'properties'>> {
  is_favorite?: boolean;
  metadata?: JsonRecord;
  properties?: JsonRecord;
}

/** What is being saved of each page, oldest first. */
const unsaved = new Map<string, readonly PagePatch[]>();

registerAccountCache(() => unsaved.clear());

export const withPatch = (page: PageRecord, { metadata, properties, ...fields }: PagePatch): PageRecord => ({
  ...page,
  ...fields,
  metadata: { ...page.metadata, ...metadata },
  properties: { ...page.properties, ...properties },
});

/** The patch that takes another one back. */
export function oldValues(page: PageRecord, { metadata = {}, properties = {}, ...fields }: PagePatch): PagePatch {
  const pick = (from: object, keys: object) =>
    Object.fromEntries(Object.keys(keys).map((key) => [key, Reflect.get(from, key)]));
  return {
    ...pick(page, fields),
    metadata: pick(page.metadata, metadata),
    properties: pick(page.properties, properties),
  };
}

/** Lays a patch over every copy of the page that arrives, until the returned function is called. */
export function holdPatch(pageId: string, patch: PagePatch): () => void {
  unsaved.set(pageId, [...(unsaved.get(pageId) ?? []), patch]);
  return () => {
    const others = (unsaved.get(pageId) ?? []).filter((other) => other !== patch);
    if (others.length > 0) unsaved.set(pageId, others);
    else unsaved.delete(pageId);
  };
}

export const hasUnsavedChanges = (pageId: string): boolean => unsaved.has(pageId);

export const withUnsavedChanges = (page: PageRecord): PageRecord =>
  (unsaved.get(page.id) ?? []).reduce(withPatch, page);
