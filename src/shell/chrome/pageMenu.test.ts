/*
 * Checks readPageVersions with one complete entry and one empty object, which must yield the
 * fallback texts.
 */
import { expect, it } from 'vitest';
import { readPageVersions } from './versionHistory';

it('reads versions with and without their details', () => {
  const [full, bare] = readPageVersions([
    {
      changed_fields: ['last_edited-title', '_properties'],
      edited_at: '2026-01-02T10:00:00Z',
      edited_by: 'me@example.com',
    },
    {},
  ]);
  expect(full).toMatchObject({ changes: 'Last edited title, Properties', editor: 'me@example.com' });
  // Only the year is compared, which leaves the rest of the date format free.
  expect(full?.time).toContain('2026');
  expect(bare).toMatchObject({ changes: 'Page updated', time: 'Unknown time', editor: 'Unknown editor' });
});
