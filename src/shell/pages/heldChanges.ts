import { registerAccountCache } from '../../core/accountCaches';
import type { PageRecord } from '../../shared/records';

type Change = (page: PageRecord) => PageRecord;

/** How long a change made here wins over copies of the page that were read before it was saved. */
export const HOLD_MS = 3000;

const held = new Map<string, Map<string, { change: Change; until: number }>>();

registerAccountCache(() => held.clear());

/** Reapplies a local change to every copy of the page that arrives in the next moments. One change of each kind. */
export function holdChange(pageId: string, kind: string, change: Change): void {
  const changes = held.get(pageId) ?? new Map();
  held.set(pageId, changes.set(kind, { change, until: Date.now() + HOLD_MS }));
}

export function releaseChange(pageId: string, kind: string): void {
  held.get(pageId)?.delete(kind);
}

export const hasHeldChanges = (pageId: string): boolean => held.has(pageId);

export function withHeldChanges(page: PageRecord): PageRecord {
  const changes = held.get(page.id);
  if (!changes) return page;
  let changed = page;
  for (const [kind, { change, until }] of changes) {
    if (until > Date.now()) changed = change(changed);
    else changes.delete(kind);
  }
  if (changes.size === 0) held.delete(page.id);
  return changed;
}

/** Keeps what was changed in a page, field by field, until the server has had time to learn of it. */
export function holdEdits(before: PageRecord, after: PageRecord): void {
  for (const key of ['title', 'icon'] as const) {
    const value = after[key];
    if (value !== before[key]) {
      holdChange(after.id, key, (page) => (page[key] === value ? page : { ...page, [key]: value }));
    }
  }
  for (const part of ['metadata', 'properties'] as const) {
    for (const [key, value] of Object.entries(after[part])) {
      if (value === before[part][key]) continue;
      holdChange(after.id, `${part}.${key}`, (page) =>
        page[part][key] === value ? page : { ...page, [part]: { ...page[part], [key]: value } },
      );
    }
  }
}
