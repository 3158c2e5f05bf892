import { expect, it } from 'vitest';
import { diffBlockCreatePayload, mergePageMetaPayload } from './autosaveRules';

it('merges page patches, their metadata and properties key by key', () => {
  const queued = { title: 'Old', metadata: { a: 1, b: 1 }, properties: { list: [1] } };
  expect(mergePageMetaPayload(queued, { title: 'New', metadata: { b: 2 } })).toEqual({
    title: 'New',
    metadata: { a: 1, b: 2 },
    properties: { list: [1] },
  });
  expect(mergePageMetaPayload(queued, { metadata: [1] })).toMatchObject({ metadata: [1] });
});

it.each([
  ['nothing, in another order of keys', { properties: { b: 1, a: 1 } }, {}],
  ['the text', { properties: { a: 2, b: 1 } }, { properties: { a: 2, b: 1 } }],
  ['the parent', { parentId: 'q' }, { parent_id: 'q' }],
  ['the parent, taken away', { parentId: undefined }, { parent_id: null }],
])('finds out that a later create changes %s', (_name, later, patch) => {
  const written = { type: 'paragraph', properties: { a: 1, b: 1 }, parentId: 'p' };
  expect(diffBlockCreatePayload(written, { ...written, ...later })).toEqual(patch);
});
