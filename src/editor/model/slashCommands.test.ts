import { expect, it } from 'vitest';
import { filterSlashCommands, slashCommandItems } from './slashCommands';

it('offers each item first when its whole name is typed', () => {
  const names = slashCommandItems.map(({ name }) => name);
  expect(names.map((name) => filterSlashCommands(slashCommandItems, `/${name}`)[0]?.name)).toEqual(names);
});
