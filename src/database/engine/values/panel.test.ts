/*
 * Checks which properties a row's panel lists, in what order, and how stored values of unknown
 * form turn into text. Some cases pass a schema; others pass an empty list, which makes the
 * builder derive properties from the row's own values. Those cases read values through `item.row`,
 * because the builder may have put a converted value into a copy of the row.
 */
import { describe, expect, it } from 'vitest';
import { property, row } from '../testing';
import { buildPropertyPanelItems, formatPanelValue } from './panel';
import { getTitlePropertyId } from './rowPages';
import { normalizeSchemaProperties } from './schema';
import { getPropertyValue } from './values';

describe('the property panel', () => {
  it('lists the properties of the schema by position, without the title and with the row’s own times last', () => {
    const schema = {
      properties: {
        price: { name: 'Price', type: 'number', config: { format: 'euro' }, position: 3 },
        name: { type: 'title', position: 0 },
        state: { type: 'status', position: 1 },
        made: { type: 'created_time', position: 2 },
      },
    };
    // `stray` has no property in the schema, so it gets no line: row values become properties only
    // when the schema is empty.
    const items = buildPropertyPanelItems(row('1', { price: '5', stray: 'x' }), normalizeSchemaProperties(schema));
    expect(items.map(({ label }) => label)).toEqual(['state', 'Price', 'made']);
    expect(getTitlePropertyId(normalizeSchemaProperties(schema))).toBe('name');
    expect(normalizeSchemaProperties('none')).toEqual([]);
  });

  // Only the longest unbroken run of times and authors moves to the end. Here `status` ends the
  // run of one that `created_time` began, and the later run of three replaces it.
  it('leaves a time or an author where somebody put it', () => {
    const types = ['title', 'created_time', 'status', 'created_by', 'last_edited_time', 'last_edited_by', 'number'];
    const schema = types.map((type, property_position) => ({ ...property(type, type), property_position }));
    expect(buildPropertyPanelItems(row('1'), schema).map(({ label }) => label)).toEqual([
      'created_time',
      'status',
      'number',
      'created_by',
      'last_edited_time',
      'last_edited_by',
    ]);
  });

  // `Note` comes first because older metadata values are spread before the row's properties.
  it('makes up properties from the row when there is no schema, but shows none of the page’s own data', () => {
    const stored = { title: 'T', content: '[]', icon: '🌱', _uiState: {}, Status: 'Open', Done: true };
    const metadata = { Note: 'old', last_opened_at: '2024-05-01T10:00:00Z', _properties: {} };
    const items = buildPropertyPanelItems({ ...row('1', stored), metadata }, []);
    expect(items.map((item) => [item.id, getPropertyValue(item.row, item.property)])).toEqual([
      ['Note', 'old'],
      ['Status', 'Open'],
      ['Done', true],
    ]);
  });

  // Texts and ticks are converted, other types keep their stored record. `{ checkbox: false }`
  // must be unwrapped, since the record itself is truthy and would show as ticked.
  it.each([
    [{ checkbox: false }, 'checkbox', false],
    [{ type: 'unique_id', number: 4 }, 'unique_id', { type: 'unique_id', number: 4 }],
    [{ start: '2024-05-01' }, 'date', { start: '2024-05-01' }],
    [{ id: 'o1', name: 'Open', color: 'red' }, 'text', 'Open'],
    [['Home', { name: 'Work' }], 'text', 'Home, Work'],
    [{ type: 'number', number: null }, 'text', ''],
  ])('shows %j without a schema as a %s', (stored, type, shown) => {
    const items = buildPropertyPanelItems(row('1', { p: stored }), []);
    expect(items.map((item) => [item.property.property_type, getPropertyValue(item.row, item.property)])).toEqual([
      [type, shown],
    ]);
  });

  // The date is built from local parts, so the expected clock time holds in any time zone.
  // `'2024'` lacks the full date and `T`, so it stays as typed.
  it.each([
    ['', null],
    [false, 'Unchecked'],
    ['2024', '2024'],
    [new Date(2024, 4, 1, 15, 4, 5).toISOString(), 'May 1, 2024 3:04:05 PM'],
    [[{ plain_text: 'a' }, { text: { content: 'b' } }], 'ab'],
    [[{ name: 'x' }, 'y', null], 'x, y'],
    [{ start: '2024-05-01', end: '2024-05-02' }, '2024-05-01 -> 2024-05-02'],
    [{ date: { end: '2024-05-02' } }, '2024-05-02'],
    [{ type: 'title', title: [{ plain_text: 'a' }] }, null],
    [{ multi_select: [{ name: 'a' }, { name: 'b' }] }, 'a, b'],
    [{ checkbox: false }, 'Unchecked'],
    [{ number: 0 }, '0'],
    [{ email: 'a@b.c' }, 'a@b.c'],
    [{ anything: 1 }, null],
  ])('reads %j as text', (value, text) => {
    expect(formatPanelValue(value)).toBe(text);
  });
});
