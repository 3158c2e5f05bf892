import { expect, it } from 'vitest';
import { samplePage } from '../pages/testing';
import { buildDuplicatePagePayload } from './pageCopy';
import { readPageVersions } from './versionHistory';

it('copies a page with its text, without what marks the original', () => {
  const page = samplePage('plan', {
    title: 'Plan',
    parent_id: 'home',
    content: '[{"id":"1"}]',
    metadata: { is_favorite: true, last_opened_at: '2026-01-01', cover: { type: 'color', value: 'red' } },
    properties: { is_favorite: true, small_text: true, metadata: { is_talvodocs_home: true, version_history: [1] } },
  });
  expect(buildDuplicatePagePayload(page, new Date('2026-02-01T00:00:00Z'))).toEqual({
    title: 'Plan copy',
    type: 'page',
    parent_id: 'home',
    database_id: null,
    teamspace_id: null,
    properties: {
      title: [{ type: 'text', text: { content: 'Plan copy' }, plain_text: 'Plan copy' }],
      is_favorite: false,
      small_text: true,
      metadata: {
        cover: { type: 'color', value: 'red' },
        duplicated_from: 'plan',
        duplicated_at: '2026-02-01T00:00:00.000Z',
      },
    },
    content: '[{"id":"1"}]',
  });
});

it('keeps the copy of a row in its database', () => {
  const row = samplePage('row', { type: 'database_row', parent_database_id: 'tasks' });
  expect(buildDuplicatePagePayload(row)).toMatchObject({ type: 'database_row', database_id: 'tasks' });
});

it('reads versions with and without their details', () => {
  const [full, bare] = readPageVersions([
    {
      changed_fields: ['last_edited-title', 'content'],
      edited_at: '2026-01-02T10:00:00Z',
      edited_by: 'me@example.com',
    },
    {},
  ]);
  expect(full).toMatchObject({ changes: 'Last edited title, Content', editor: 'me@example.com' });
  expect(full?.time).toContain('2026');
  expect(bare).toMatchObject({ changes: 'Page updated', time: 'Unknown time', editor: 'Unknown editor' });
});
