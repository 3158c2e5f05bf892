/*
 * Checks how two windows' changes to one list are joined. Both tables go through one helper, which
 * wraps the chosen value, its origin and the stored value as the property "tags". The first table
 * covers who added or removed what, the second the forms in which rows hold their entries.
 */
import { expect, it } from 'vitest';
import { joinChosenEntries } from './chosenEntries';

const option = (name: string) => ({ id: `option_${name}`, name, color: 'gray' });
const list = (names: string) => names.split(' ').filter(Boolean).map(option);
/**
 * Every file has the same name, so only the id and the address can tell two of them apart.
 */
const file = (id: string) => ({ id, name: 'photo.png', url: `https://files.example/${id}` });

const join = (from: unknown, sent: unknown[], chosen: unknown, stored: unknown) =>
  joinChosenEntries({ tags: chosen }, { tags: { from, sent } }, { tags: stored }).tags;

// With "a" first, "a b" sent, "a" chosen and "a b c" stored, "b" was known and is no longer
// chosen, so it goes; "c" was never known and stays.
it.each<[string, from: string, sent: string[], chosen: string, stored: string, kept: string]>([
  ['nobody else was there', 'a b', [], 'b c a', 'a b', 'b c a'],
  ['both added one', 'a', [], 'a b', 'a c', 'a b c'],
  ['both added the same one', 'a', [], 'a b', 'a b', 'a b'],
  ['each took one away', 'a b c', [], 'b c', 'a b', 'b'],
  ['one cleared the list and the other added to it', 'a b', [], '', 'a b c', 'c'],
  ['an addition whose answer got lost was taken back', 'a', ['a b'], 'a', 'a b c', 'a c'],
  ['a removal whose answer got lost was taken back', 'a b', ['a'], 'a b', 'a c', 'a b c'],
])('keeps what both windows did to a list when %s', (_when, from, sent, chosen, stored, kept) => {
  expect(join(list(from), sent.map(list), list(chosen), list(stored))).toEqual(list(kept));
});

// Each kept entry stays in the form of the list it came from, so ids and whole options may stand
// side by side.
it.each<[string, from: unknown, chosen: unknown, stored: unknown, kept: unknown]>([
  [
    'options by their ids',
    ['option_a', 'option_b'],
    list('a c'),
    ['option_a', 'option_b', 'option_d'],
    [...list('a c'), 'option_d'],
  ],
  ['options by their names', ['a', 'b'], list('a c'), list('a b d'), list('a c d')],
  [
    'options in a wrapper',
    list('a'),
    { multi_select: list('a b') },
    { multi_select: list('a c') },
    { multi_select: list('a b c') },
  ],
  ['nothing yet', [], list('a'), undefined, list('a')],
  ['a text, before the property became a list', [], list('a b'), 'a', list('a b')],
  ['files of one name', [], [file('1')], [file('2')], [file('1'), file('2')]],
  ['people by their ids', ['ann'], [{ id: 'ann', name: 'Ann' }, { id: 'ben' }], ['cleo'], [{ id: 'ben' }, 'cleo']],
])('knows the entries again in a row that holds %s', (_what, from, chosen, stored, kept) => {
  expect(join(from, [], chosen, stored)).toEqual(kept);
});
