/*
 * Checks the life of select options: how a stored list is normalized, how ids are made and kept
 * apart, and how cells find their option after it was renamed or deleted. Most cases share one
 * untidy stored list, and the reading cases go through `getPropertyValue`, so they cover the way
 * from a row's cell to the option shown.
 */
import { describe, expect, it } from 'vitest';
import type { PropertyType } from '../../../shared/databaseTypes';
import { property, row } from '../testing';
import {
  addSelectOption,
  buildOptionId,
  findOptionByName,
  getDefaultOptions,
  getOptionTextColor,
  moveSelectOption,
  normalizeSelectOptions,
  removeSelectOption,
  validateSelectOptions,
} from './options';
import { getPropertyValue } from './values';

describe('select options', () => {
  // Normalizing leaves two of these: "High", whose id is made from its trimmed name, and "Low",
  // which keeps its id and its extra field.
  const stored = [{ name: ' High ' }, { name: '' }, { id: 'x', name: 'Low', color: 'red', note: 1 }];

  it('gives each named option an id and a color and keeps the rest', () => {
    expect(normalizeSelectOptions(stored)).toEqual([
      { id: 'option_high', name: 'High', color: 'default' },
      { id: 'x', name: 'Low', color: 'red', note: 1 },
    ]);
    expect(buildOptionId('High Priority!', 0)).toBe('option_high_priority');
    // An emoji leaves no letters or digits for an id, so the place counted from one stands in:
    // index 4 gives 5.
    expect(buildOptionId('🔥', 4)).toBe('option_5');
    expect(getDefaultOptions('status').map((option) => option.id)).toContain('status_done');
    expect(getDefaultOptions('select')).toEqual([]);
  });

  it('never gives two names one id', () => {
    // All three names shorten to "c". The second becomes "option_c_2", and the added one gets a
    // random ending.
    const options = addSelectOption(normalizeSelectOptions([{ name: 'C#' }, { name: 'C++' }]), { name: 'C' });
    expect(new Set(options.map((option) => option.id)).size).toBe(3);
    // Normalizing again must change nothing, or cells would lose the options whose ids they hold.
    expect(normalizeSelectOptions(options)).toEqual(options);
  });

  it('never gives a new option the id of a deleted one', () => {
    const two = ['🔥', '🌱'].reduce((list, name) => addSelectOption(list, { name }), getDefaultOptions('select'));
    // With one option left, the new one is second again and starts from "option_2" like the
    // deleted one; only the random ending tells them apart.
    const third = addSelectOption(two.slice(0, 1), { name: '🍎' }).at(-1);
    expect(two.map(({ id }) => id)).not.toContain(third?.id);
  });

  // A key that looks like a made id reads as nothing once its option is gone, even if its name is
  // in use again. Any other unknown text is shown as a name.
  it.each<[string, PropertyType, unknown, unknown]>([
    ['a deleted option', 'select', 'option_red', null],
    ['a deleted first status', 'status', 'planning', null],
    ['a deleted option whose name is in use again', 'multi_select', [{ id: 'option_old', name: 'Low' }], []],
    ['a renamed option', 'select', { id: 'x', name: 'Old name' }, { name: 'Low' }],
    ['a renamed option in a wrapper', 'select', { select: { id: 'x', name: 'Old name' } }, { name: 'Low' }],
    ['a renamed option in a list', 'multi_select', [{ id: 'x', name: 'Old name' }], [{ name: 'Low' }]],
    ['an option that is stored without its id', 'select', 'option_high', { name: 'High' }],
    ['an imported name', 'select', 'Urgent', { name: 'Urgent' }],
  ])('reads %s', (_name, type, value, read) => {
    const found = getPropertyValue(row('r', { p: value }), property('p', type, { options: stored }));
    // The wrapping object lets one matcher compare null, lists and parts of an option alike.
    expect({ found }).toMatchObject({ found: read });
  });

  it('adds, moves and finds by name without regard to letter case', () => {
    const options = normalizeSelectOptions(stored);
    expect(addSelectOption(options, { name: 'HIGH' })).toEqual(options);
    expect(addSelectOption(options, { name: 'Mid' }, 'blue').at(-1)).toMatchObject({ name: 'Mid', color: 'blue' });
    expect(moveSelectOption(options, 0, 1).map((option) => option.name)).toEqual(['Low', 'High']);
    // Place 5 lies outside the list, so nothing moves.
    expect(moveSelectOption(options, 0, 5)).toEqual(options);
    expect(removeSelectOption(options, 'x').map((option) => option.name)).toEqual(['High']);
    expect(findOptionByName(options, ' low')).toMatchObject({ id: 'x' });
    expect(findOptionByName(options, ' ')).toBeNull();
  });

  it('says what is wrong with a list', () => {
    // The stored list is checked as it is, since normalizing would drop the unnamed option that
    // the message is about.
    expect(validateSelectOptions(stored)).toEqual(['Options cannot be empty']);
    // The message carries the later name, trimmed but in its own letter case.
    expect(validateSelectOptions([{ name: 'A' }, { name: 'a ' }])).toEqual(['Duplicate option: a']);
  });

  it('knows the strong colors and lets others through', () => {
    expect(['blue', '#123456', ''].map(getOptionTextColor)).toEqual(['#337ea9', '#123456', null]);
  });
});
