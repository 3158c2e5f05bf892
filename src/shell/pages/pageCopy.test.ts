/*
 * Checks that duplicating a page yields the fields of a new page with block ids of its own, and
 * that stored content of different shapes becomes a block list. Pages come from samplePage, and
 * the first test passes in the time, so the expected duplicated_at is fixed.
 */
import { expect, it } from 'vitest';
import { samplePage } from '../../data/testing/samplePage';
import { buildDuplicatePagePayload, parsePageContent } from './pageCopy';

it('copies a page with its text under new block ids, without what marks the original', () => {
  const page = samplePage('plan', {
    title: 'Plan',
    parent_id: 'home',
    content: '[{"id":"1","type":"paragraph","children":[{"text":"words"}]}]',
    metadata: { is_favorite: true, small_text: true },
    properties: {
      is_favorite: true,
      small_text: true,
      metadata: { is_talvodocs_home: true, is_default: true, version_history: [1], a: 1 },
    },
  });
  const copy = buildDuplicatePagePayload(page, ' copy', new Date('2026-02-01T00:00:00Z'));
  expect(copy).toMatchObject({
    title: 'Plan copy',
    parent_id: 'home',
    properties: {
      is_favorite: false,
      small_text: true,
      metadata: { a: 1, duplicated_from: 'plan', duplicated_at: '2026-02-01T00:00:00.000Z' },
    },
  });
  // toMatchObject ignores extra keys, so the keys that must be dropped need checks of their own.
  expect(copy.properties).not.toHaveProperty('metadata.is_talvodocs_home');
  expect(copy.properties).not.toHaveProperty('metadata.is_default');
  expect(copy.properties).not.toHaveProperty('metadata.version_history');
  const [block] = JSON.parse(String(copy.content));
  expect(block).toMatchObject({ type: 'paragraph', children: [{ text: 'words' }] });
  expect(block.id).not.toBe('1');
});

it('keeps the copy of a row in its database', () => {
  // The row names its database in parent_database_id, and the copy has to carry that over as
  // database_id.
  const row = samplePage('row', { type: 'database_row', parent_database_id: 'tasks' });
  expect(buildDuplicatePagePayload(row, '')).toMatchObject({ type: 'database_row', database_id: 'tasks' });
});

// The record parses as JSON but is no array, so it becomes a paragraph of its own source text,
// like the word that does not parse.
it.each([
  ['an empty list', '[]', []],
  ['blank text', '  ', []],
  ['a number', 5, []],
  ['a word', 'hello', [expect.objectContaining({ type: 'paragraph', children: [{ text: 'hello' }] })]],
  ['a JSON record', '{"a":1}', [expect.objectContaining({ children: [{ text: '{"a":1}' }] })]],
])('reads %s as the text of a page', (_name, content, blocks) => {
  expect(parsePageContent(content)).toEqual(blocks);
});
