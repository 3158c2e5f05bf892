/*
 * Pins down the rules for export file names, for the formats offered to each page type, and for
 * which failure texts reach the user.
 */
import { expect, it } from 'vitest';
import { buildExportFileName, EXPORT_FAILED, findExportFormat, getExportErrorMessage } from './exportFormats';

// Signs and spaces become single hyphens, with none left at the ends, and letters of other scripts
// stay. A title with nothing usable becomes `untitled`, subpages turn the ending into
// `-export.zip`, and 200 letters are cut to 160.
it.each([
  ['  Trip: Day 1!', false, 'trip-day-1.pdf'],
  ['Trip 旅行', false, 'trip-旅行.pdf'],
  ['🌲 ⚠️ / ?', false, 'untitled.pdf'],
  ['../Plan', true, 'plan-export.zip'],
  ['_Notes', false, 'notes.pdf'],
  ['a'.repeat(200), false, `${'a'.repeat(160)}.pdf`],
])('names the export of "%s"', (title, includeChildren, name) => {
  expect(buildExportFileName(title, 'pdf', { includeChildren })).toBe(name);
});

it('offers CSV for databases only', () => {
  const offered = ['database', 'database_row', 'page'].map((type) => findExportFormat('csv', type) !== null);
  expect(offered).toEqual([true, false, false]);
});

it('shows only failures that read as a sentence', () => {
  // In order: a usable text, which comes back trimmed, one of 301 characters, a blank one, and a
  // value that is no `Error`.
  const failures = [new Error(' Too large. '), new Error('x'.repeat(301)), new Error(' '), 'text'];
  expect(failures.map(getExportErrorMessage)).toEqual(['Too large.', EXPORT_FAILED, EXPORT_FAILED, EXPORT_FAILED]);
  expect(getExportErrorMessage(new TypeError('Failed to fetch'))).toContain('Check your connection');
});
