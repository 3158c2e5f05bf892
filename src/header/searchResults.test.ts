/*
 * Pins down what the header search lists and in which order, using the real screen entries and
 * small made-up pages. Most cases compare only labels, since the order is what matters to the
 * reader. Pages passed as `pages` must match by their own texts, while `workspaceResults` stand
 * for rows the server has already matched.
 */
import { expect, it, test } from 'vitest';
import { buildUniversalSearchResults } from './searchResults';

/**
 * `fields` is spread last, so a case can replace the type or the properties.
 */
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
  // The screen comes first, then the equal title, the two that begin with the word in their given
  // order, the one that has it later, and "Notes", which has it only in a tag.
  expect(labels('  TRASH ', pages)).toEqual([...['Trash', 'trash', 'Trash day', 'Trash pickup', 'My trash', 'Notes']]);
});

it('lists a page once, as the workspace holds it, and never lets pages push a screen out', () => {
  const pages = Array.from({ length: 20 }, (_, index) => page(`p${index}`, `Database ${index}`));
  // The server's copy of `p0` has another title, and it must lose to the page held here.
  const workspaceResults = [page('p0', 'Database of old'), page('r', 'Database', { type: 'database_row' })];
  const found = buildUniversalSearchResults('database', pages, { workspaceResults });
  // One screen, the row and ten of the twenty pages fill the default limit of 12.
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
  // The row comes from the server, so it is listed even when nothing in it holds the query.
  // "Paris" wins over "Open", although "Open" stands first.
  const workspaceResults = [page('r', '', { type: 'database_row', properties })];
  expect(labels('paris', [], { workspaceResults })).toEqual([label]);
});

it('finds a page however its name is written, the same name first', () => {
  const pages = [page('1', 'Visit to O’Brien'), page('2', 'O’Brien')];
  expect(labels("o'brien", pages)).toEqual(['O’Brien', 'Visit to O’Brien']);
  // This title has an e followed by a separate combining mark, U+0308.
  expect(labels('Zoë', [page('3', 'Zoe\u0308')])).toHaveLength(1);
});

it('lists those first that have the words as they were typed, and those last of which only the type is called so', () => {
  const pages = [page('1', 'Schon gut'), page('2', 'Schön gut'), page('3', 'Notes', { properties: { mood: 'schon' } })];
  // As the server ranks them: it has looked through their texts.
  const workspaceResults = [page('4', 'A letter'), page('3', 'Notes'), page('5', 'A protocol')];
  // "Notes" comes last although the server lists it second: the page held here is ranked first,
  // and its value has the word only without the accent.
  const found = ['Schön gut', 'Schon gut', 'A letter', 'A protocol', 'Notes'];
  expect(labels('schön', pages, { workspaceResults })).toEqual(found);
  // No page has "page" in its texts. "Schön gut" moves ahead of "Other" because the server found
  // it, while "Other" matches by its type alone.
  const byType = labels('page', [page('6', 'Other'), ...pages], { workspaceResults: [page('2', 'Schön gut')] });
  expect(byType.slice(0, 3)).toEqual(['TalvoDocs', 'Schön gut', 'Other']);
});

it('finds a listed page by what it shows, and not by its settings', () => {
  const own = { _properties: { mood: { name: 'Mood', type: 'text' } }, mood: 'Cheerful', version_history: ['Gloomy'] };
  const properties = { editor_page_width: 'full', last_opened_at: '2027-01-01', metadata: own };
  const pages = [page('1', 'Diary', { icon: '🌻', metadata: { editor_page_width: 'full' }, properties })];
  for (const search of ['cheerful', '🌻']) expect([search, labels(search, pages)]).toEqual([search, ['Diary']]);
  // These stand only in settings, in the version history or in the name of a property, not in a
  // value that is shown.
  for (const search of ['full', '2027', 'gloomy', 'mood'])
    expect([search, labels(search, pages)]).toEqual([search, []]);
});

it('finds nothing for blanks', () => {
  // Every text contains an empty query, so without the early return this would list all screens.
  expect(labels('  ', [page('1', ' ')])).toEqual([]);
});
