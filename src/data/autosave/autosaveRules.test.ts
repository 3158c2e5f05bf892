/*
 * Lays a newer page patch over a queued one and checks which fields win.
 */
import { expect, it } from 'vitest';
import { mergePageMetaPayload } from './autosaveRules';

it('merges page patches, their metadata and properties key by key', () => {
  const queued = { title: 'Old', metadata: { a: 1, b: 1 }, properties: { list: [1] } };
  expect(mergePageMetaPayload(queued, { title: 'New', metadata: { b: 2 } })).toEqual({
    title: 'New',
    metadata: { a: 1, b: 2 },
    properties: { list: [1] },
  });
  // An array replaces the queued record whole; only two plain records are merged.
  expect(mergePageMetaPayload(queued, { metadata: [1] })).toMatchObject({ metadata: [1] });
});
