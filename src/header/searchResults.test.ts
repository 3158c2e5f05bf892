import { expect, it, test } from 'vitest';
import { buildUniversalSearchResults } from './searchResults';

const page = (id: string, title: string, fields: object = {}) => ({
  id,
  type: 'page',
  title,
  properties: {},
  ...fields,
});
const labels = (...search: Parameters<typeof buildUniversalSearchResults>) =>
  buildUniversalSearchResults(...search).map(({ label }) => label);

it('lists screens first, then pages by how well their title fits, each rank in its own order', () => {
  const pages = [
    page('1', 'Notes', { properties: { tags: [{ name: 'Trash' }] } }),
    page('2', 'My trash'),
    page('3', 'Trash day'),
    page('4', 'trash'),
    page('5', 'Trash pickup'),
    page('6', 'Elsewhere'),
  ];
  expect(labels('  TRASH ', pages)).toEqual([...['Trash', 'trash', 'Trash day', 'Trash pickup', 'My trash', 'Notes']]);
});

it('lists a page once, as the workspace holds it, and never lets pages push a screen out', () => {
  const pages = Array.from({ length: 20 }, (_, index) => page(`p${index}`, `Database ${index}`));
  const workspaceResults = [page('p0', 'Database of old'), page('r', 'Database', { type: 'database_row' })];
  const found = buildUniversalSearchResults('database', pages, { workspaceResults });
  expect(found).toHaveLength(12);
  expect(found.slice(0, 3)).toMatchObject([
    { label: 'TalvoDocs', group: 'Apps' },
    { label: 'Database', description: 'Database row' },
    { label: 'Database 0' },
  ]);
});

test.each([
  ['the property that holds the query', { Status: 'Open', City: [{ name: 'Paris' }] }, 'Paris'],
  ['the placeholder when nothing can be read', {}, 'Untitled'],
])('a row without a title shows %s', (_name, properties, label) => {
  const row = page('r', '', { type: 'database_row', properties, metadata: { note: 'paris' } });
  expect(labels('paris', [row])).toEqual([label]);
});

it('finds a page however its name is written, the same name first', () => {
  const pages = [page('1', 'Visit to O’Brien'), page('2', 'O’Brien')];
  expect(labels("o'brien", pages)).toEqual(['O’Brien', 'Visit to O’Brien']);
  expect(labels('Zoë', [page('3', 'Zoe\u0308')])).toHaveLength(1);
});

it('finds nothing for blanks', () => {
  expect(labels('  ', [page('1', ' ')])).toEqual([]);
});
