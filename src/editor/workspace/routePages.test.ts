/*
 * Checks how shown and freshly loaded page copies are reconciled, and how the address names a
 * peeked row. The cache tests share one Map, whose key order decides which page is dropped. The
 * loading tests set an edit stamp against a request start time. The address test feeds each query
 * string into the next call, so a leftover parameter would show.
 */
import { describe, expect, it } from 'vitest';
import { hydrateRoutePage, type PageCache, rememberCachedPage, takeCachedPage } from '../../data/pages/routePages';
import type { PageRecord } from '../../shared/records';
import { readRowPeek, withRowPeek } from './rowPeekAddress';

/**
 * The given fields are spread last, so a case can override even the id; the cast lets a record
 * stay incomplete.
 */
const page = (id: string, fields: Partial<PageRecord> = {}) =>
  ({ id, type: 'page', title: id, ...fields }) as PageRecord;

describe('pages shown a moment ago', () => {
  it('are the last eight; one that was looked at again stays longest', () => {
    const cache: PageCache = new Map();
    for (const id of 'abcdefgh') rememberCachedPage(cache, page(id));
    // Taking "a" also moves it to the end, giving "bcdefgha". The ninth page then pushes out "b",
    // not "a".
    expect(takeCachedPage(cache, 'a')?.id).toBe('a');
    rememberCachedPage(cache, page('i'));
    expect([...cache.keys()].join('')).toBe('cdefghai');
    expect(takeCachedPage(cache, 'b')).toBeNull();
  });
});

describe('a loaded page', () => {
  const loaded = page('a', { title: 'Loaded' });
  it.each([
    ['replaces what was edited before the request', { _localSyncTimestamp: 900 }, 'Loaded'],
    ['leaves what was edited since then', { _localSyncTimestamp: 1000 }, 'Typed'],
    ['replaces a copy with a time of day for a stamp', { _localSyncTimestamp: Date.now() }, 'Loaded'],
    ['is never mixed with another page', { id: 'b', _localSyncTimestamp: 2000 }, 'Loaded'],
  ])('%s', (_name, fields, title) => {
    const shown = page('a', { title: 'Typed', ...fields });
    // The request started at 1000: a stamp of 900 loses to the loaded title, while 1000 itself
    // already counts as later.
    expect(hydrateRoutePage(shown, loaded, 5, 1000).title).toBe(title);
  });
});

describe('the address of a row beside its page', () => {
  it('keeps what others have in it', () => {
    const open = withRowPeek('?view=v1', { rowId: 'r1', mode: 'center_peek' });
    expect(readRowPeek(open)).toEqual({ rowId: 'r1', mode: 'center_peek' });
    const next = withRowPeek(open, { rowId: 'r2', mode: 'side_peek' });
    expect(next).toBe('?view=v1&side_peek=r2');
    expect(withRowPeek(next, null)).toBe('?view=v1');
    expect(readRowPeek('?view=v1')).toBeNull();
  });
});
