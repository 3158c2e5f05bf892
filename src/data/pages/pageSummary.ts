import type { PageRecord } from '../../shared/records';

/** A page as lists hold it: without its text, and without what only its editor needs. */
export function toPageSummary(page: PageRecord): PageRecord {
  if (!('content' in page || 'children' in page || 'saves' in page)) return page;
  const { content, children, saves, changed_ms_ago, ...summary } = page;
  const { content: _copy, ...properties } = page.properties ?? {};
  return { ...summary, properties };
}

/**
 * The stored page with the fields of the shown one that the server does not have yet, and those that a copy of a list
 * leaves out.
 */
export function keepUnsaved(shown: PageRecord, stored: PageRecord, isUnsaved: (key: string) => boolean): PageRecord {
  const unsaved = (fields: object) => Object.fromEntries(Object.entries(fields).filter(([key]) => isUnsaved(key)));
  const { title, icon, cover, metadata, properties } = shown;
  return {
    ...shown,
    ...stored,
    ...unsaved({ title, icon, cover }),
    metadata: { ...stored.metadata, ...unsaved(metadata) },
    properties: { ...stored.properties, ...unsaved(properties) },
  };
}
