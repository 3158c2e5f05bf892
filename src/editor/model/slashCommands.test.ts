/*
 * Checks the filter against the real menu list, so a new or reworded entry can change the expected
 * names and their order.
 */
import { expect, it } from 'vitest';
import { filterSlashCommands, slashCommandItems } from './slashCommands';

// Fails if an earlier item's name merely begins with a later item's whole name.
it('offers each item first when its whole name is typed', () => {
  const names = slashCommandItems.map(({ name }) => name);
  expect(names.map((name) => filterSlashCommands(slashCommandItems, `/${name}`)[0]?.name)).toEqual(names);
});

it.each([
  ['emb', ['Embed', 'Image', 'Page Link']],
  ['ai', ['Text', 'Ask AI', 'Summarize with AI', 'Continue writing']],
  ['heading2', []],
  ['embed\n', ['Embed', 'Image', 'Page Link']],
])('offers for "/%s" the names that begin so, then the other matches in their order', (query, names) => {
  expect(filterSlashCommands(slashCommandItems, query).map(({ name }) => name)).toEqual(names);
});
