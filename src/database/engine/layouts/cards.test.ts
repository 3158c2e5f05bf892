/*
 * Checks what a card shows of its row: shortened texts, values formatted by their property, the
 * color taken from an option, and the first words of stored page content.
 */
import { describe, expect, it } from 'vitest';
import { property, row } from '../testing';
import {
  excerptOfStoredContent,
  formatPreviewValue,
  getColorLegendEntries,
  getColorProperty,
  getRowContentPreview,
  getRowOptionColor,
  truncatePreviewText,
} from './cards';

/**
 * Plain has neither id nor color, and the legend below is expected to leave it out.
 */
const tags = property('tags', 'multi_select', {
  options: [{ id: 't1', name: 'Home', color: 'blue' }, { id: 't2', name: 'Work', color: 'red' }, { name: 'Plain' }],
});

describe('card previews', () => {
  it('cut long texts, but no character in half', () => {
    expect(truncatePreviewText(`${'a'.repeat(78)} b ${'c'.repeat(20)}`)).toBe(`${'a'.repeat(78)}…`);
    // The emoji takes two code units. With a limit of 3 the ellipsis leaves two places, enough for
    // the a and half an emoji, so the emoji goes as a whole.
    expect(truncatePreviewText('a👍bc', 3)).toBe('a…');
    expect(truncatePreviewText('short', 5)).toBe('short');
  });

  // The property decides the format along with the value: 50 becomes 50% through the rollup's
  // function. In new Date the month counts from 0, so 4 is May.
  it.each([
    [12.5, property('p', 'number', { format: 'dollar', precision: 2 }), '$12.50'],
    [{ start: '2024-05-01' }, property('p', 'date', { date_format: 'year_month_day' }), '2024-05-01'],
    ['2024-05-01T12:00:00Z', property('created_time', 'created_time'), 'May 1, 2024'],
    [{ start: '2024-05-01' }, property('p', 'formula'), 'May 1, 2024'],
    [['a', 'b'], property('p', 'rollup', { function: 'show_original' }), 'a, b'],
    [['a', { title: 'b' }, { name: 'c' }], property('p', 'relation', { imported_static: true }), 'a, b, c'],
    [[{ plain_text: 'a' }, { text: { content: 'b' } }], property('p', 'text'), 'ab'],
    [[{ name: 'Home' }, { name: 'Work' }], tags, 'Home, Work'],
    [{ type: 'unique_id', prefix: 'T-', number: 3 }, property('p', 'unique_id'), 'T-3'],
    [new Date(2024, 4, 1, 12), property('p', 'formula'), 'May 1, 2024'],
    [10 / 3, property('p', 'formula'), '3.33'],
    [50, property('p', 'rollup', { function: 'percent_empty' }), '50%'],
    [null, property('p', 'text'), ''],
  ])('show %j', (value, of, text) => {
    expect(formatPreviewValue(value, of)).toBe(text);
  });

  it('show the description where the page is empty', () => {
    const described = row('1', { description: [{ plain_text: 'About it' }] });
    expect(getRowContentPreview(described)).toBe('About it');
    // An excerpt goes before the description.
    expect(getRowContentPreview({ ...described, excerpt: 'First words' })).toBe('First words');
  });
});

describe('the color property', () => {
  it('tints by the first tag, with the value’s own color first', () => {
    expect(getColorProperty([tags], { color_property: 'tags' })).toBe(tags);
    expect(getColorProperty([property('p', 'text')], { color_property: 'p' })).toBeNull();
    // The order of the stored tags decides, not that of the options: t2 comes first, so the row
    // gets the red of Work.
    expect(getRowOptionColor(row('1', { tags: ['t2', 't1'] }), tags)).toBe('#d44c47');
    expect(getRowOptionColor(row('1', { tags: [{ name: 'home' }] }), tags)).toBe('#337ea9');
    expect(getRowOptionColor(row('1', { tags: [{ id: 't1', color: '#abc' }] }), tags)).toBe('#abc');
    expect(getRowOptionColor(row('1'), tags)).toBeNull();
    expect(getColorLegendEntries(tags).map(({ label }) => label)).toEqual(['Home', 'Work']);
  });
});

// The stored JSON may break off in the middle. A text that is cut short counts as far as it goes,
// while a half-written escape is dropped. Texts of one block join directly, and blocks join with a
// space.
it.each([
  ['[{"type":"text","children":[{"text":"Say "},{"text":"\\"hi\\""}]},{"children":[{"text":"Bye"}]}]', 'Say "hi" Bye'],
  ['[{"children":[{"text":"Cut in the mid', 'Cut in the mid'],
  ['[{"children":[{"text":"Whole"},{"text":"\\u00', 'Whole'],
])('a card shows the first words of %s', (json, text) => {
  expect(excerptOfStoredContent(json)).toBe(text);
});
