/*
 * Pins which properties a view shows before anybody chooses, what choosing all, none or one of
 * them changes, and which ones a layout offers at all. The settings returned by `showAll` and
 * `showOnly` are laid over the view and read back with `getShownIds`.
 */
import { expect, it } from 'vitest';
import { property } from '../testing';
import type { ViewType } from './layouts';
import { getChoosableIds, getShownIds, showAll, showOnly } from './shownProperties';
import { toggleItem } from './viewFormats';

const schema = [
  property('name', 'title'),
  property('made', 'created_time'),
  property('kind', 'select'),
  property('sum', 'formula'),
  property('due', 'date'),
];

// `made` is second in the schema, yet the card layouts list it last. Besides the title, a feed
// starts with four properties and a calendar with two, as their `cardLines` say.
it.each<[ViewType, shown: string[], all: string[]]>([
  ['table', ['name', 'made', 'kind', 'sum', 'due'], ['name', 'made', 'kind', 'sum', 'due']],
  ['board', ['name', 'kind', 'sum', 'due'], ['name', 'kind', 'sum', 'due', 'made']],
  ['feed', ['name', 'kind', 'sum', 'due', 'made'], ['name', 'kind', 'sum', 'due', 'made']],
  ['calendar', ['name', 'kind', 'sum'], ['name', 'kind', 'sum', 'due', 'made']],
])('a new %s shows %j; all, none and single properties can be chosen', (view_type, shown, all) => {
  const view = { view_type, format: {} };
  const after = (settings: ReturnType<typeof showAll>) => getShownIds(schema, { ...view, ...settings });
  expect(getShownIds(schema, view)).toEqual(shown);
  expect(after(showAll(schema, view))).toEqual(all);
  // The title stays even when nothing is chosen.
  expect(after(showOnly(schema, view, []))).toEqual(['name']);
  expect(after(showOnly(schema, view, toggleItem(shown, 'kind')))).toEqual(shown.filter((id) => id !== 'kind'));
});

it('offers only what the layout can show', () => {
  const choosable = (view_type: ViewType, format = {}) => getChoosableIds(schema, { view_type, format });
  expect(choosable('form')).toEqual(['name', 'kind', 'due']);
  // A chart has no `shows`, and compact board cards show names alone, so neither offers a choice.
  expect([choosable('chart'), choosable('board', { card_display: 'compact' })]).toEqual([[], []]);
});
