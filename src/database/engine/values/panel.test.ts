import { describe, expect, it } from 'vitest';
import { property, row } from '../testing';
import {
  buildPropertyPanelItem,
  buildPropertyPanelItems,
  canOpenFullPage,
  formatPanelValue,
  getTitlePropertyId,
  normalizeSchemaProperties,
  resolveRowOpenMode,
} from './panel';

describe('the property panel', () => {
  it('lists the properties of the schema by position, without the title and the hidden ones', () => {
    const schema = {
      properties: {
        price: { name: 'Price', type: 'number', config: { format: 'euro' }, position: 3 },
        name: { type: 'title', position: 0 },
        state: { type: 'status', position: 1 },
        secret: { type: 'text', position: 2 },
      },
    };
    const items = buildPropertyPanelItems(row('1', { price: '5', state: 'Done' }), schema, new Set(['secret']));
    expect(items).toMatchObject([
      { id: 'state', kind: 'select', value: 'Done', option: { name: 'Done' }, options: [{ name: 'Done' }] },
      { id: 'price', label: 'Price', kind: 'text', value: '€5', rawValue: '5' },
    ]);
    expect(getTitlePropertyId(schema)).toBe('name');
    expect(normalizeSchemaProperties('none')).toEqual([]);
  });

  it('makes up properties from the row when there is no schema, but shows none of the page’s own data', () => {
    const stored = { title: 'T', content: '[]', icon: '🌱', _uiState: {}, Status: 'Open', Done: true };
    expect(buildPropertyPanelItems({ ...row('1', stored), metadata: { Note: 'old' } }, [])).toMatchObject([
      { id: 'Note', kind: 'text', value: 'old' },
      { id: 'Status', kind: 'text', value: 'Open' },
      { id: 'Done', kind: 'checkbox', checked: true, value: 'Checked' },
    ]);
  });

  it.each([
    ['checkbox', undefined, { kind: 'checkbox', checked: false }],
    ['unique_id', { prefix: 'T-', number: 4 }, { kind: 'unique_id', value: 'T-4' }],
    ['multi_select', ['a'], { kind: 'multi_select', value: 'a', selectedOptions: [{ name: 'a' }] }],
    ['date', { start: '2024-05-01' }, { kind: 'date', value: 'May 1, 2024' }],
    ['number', null, { kind: 'text', value: '' }],
  ])('shows a %s of %j', (type, value, item) => {
    const properties = value === undefined ? {} : { p: value };
    expect(buildPropertyPanelItem(row('1', properties), property('p', type))).toMatchObject(item);
  });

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

describe('opening a row', () => {
  it('takes a known mode, full pages on Android, and the whole screen only for a person', () => {
    expect(resolveRowOpenMode({ requestedOpenMode: 'center_peek' })).toBe('center_peek');
    expect(resolveRowOpenMode({ requestedOpenMode: 'modal' })).toBe('side_peek');
    expect(resolveRowOpenMode({ requestedOpenMode: 'center_peek', isNativeAndroid: true })).toBe('full_page');
    expect(canOpenFullPage({ openMode: 'full_page', event: { nativeEvent: { isTrusted: true } } })).toBe(true);
    expect(canOpenFullPage({ openMode: 'full_page', event: { isTrusted: false } })).toBe(false);
  });
});
