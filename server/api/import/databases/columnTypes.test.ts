/*
 * Types whole columns of written values with typeColumn and checks the type, the config and what
 * the column's reader makes of a cell. The cases share one setting, whose small lookups know a few
 * pages and files. Further tests cover what blanks change, whether unusual figures survive being
 * stored and shown, and which texts count as relations.
 */
import { expect, it } from 'vitest';
import { ON_DEVICE, zoneNamed } from '../../../../src/database/engine/dates/calendar';
import { property, row } from '../../../../src/database/engine/testing';
import { readNumberText } from '../../../../src/database/engine/values/numberText';
import { getPropertyValue } from '../../../../src/database/engine/values/values';
import { compileValueText } from '../../../../src/database/engine/values/valueText';
import { ODD_FIGURES } from '../../../../src/shared/testing';
import { typeColumn } from './columnTypes';
import { readRelatedRows } from './relationCells';

/**
 * Times without an offset are read in this zone, so 12:05 AM in January becomes 05:05 UTC, while
 * 14:00 with GMT+2 keeps its own offset and becomes 12:00.
 */
const setting = {
  zone: zoneNamed('America/New_York'),
  findPage: (href: string) => (href.endsWith('.md') ? 'https://here/page' : null),
  // An unnamed column becomes files only if this lookup finds one of its names, so Row/a.png lets
  // the external b.pdf beside it count too.
  findFile: (href: string) => (href === 'Row/a.png' ? { name: 'a.png', url: 'https://here/a.png' } : null),
};
const cellOf = (text: string) => ({ text, folder: '' });

// An omitted value means the first text as rich text, and the config needs to match only in part.
// With 1.50 and 2.25 all decimals have one length, which gives a number of precision 2; 1.1 and
// 1.10 differ in length and one ends in zero, so they stay text.
it.each<[string[], string, object?, unknown?]>([
  [['1.5', '-20', '0.125'], 'number', { format: 'number' }, 1.5],
  [['1.50', '2.25'], 'number', { format: 'number', precision: 2 }, 1.5],
  [['1.1', '1.10', '1.11'], 'text'],
  [['1.9', '1.10'], 'text'],
  [['12.50', '8', '3.99'], 'number', { format: 'number', precision: 2 }, 12.5],
  [['52.5200066', '13.404954'], 'number', { format: 'number' }, 52.5200066],
  [['-$1200.50', '$3.00'], 'number', { format: 'dollar', precision: 2 }, -1200.5],
  [['$1,200.50', '$3.00'], 'number', { format: 'dollar', precision: 2 }, 1200.5],
  [['12%', '5%'], 'number', { format: 'percent' }, 12],
  [['007', '12'], 'text'],
  [['007', '007', '008', '007'], 'text'],
  [['03/04/2025', '03/04/2025'], 'text'],
  [['May 5, 2025', 'May 5, 2025', 'May 5, 2025', 'Soon'], 'text'],
  [[`See A (../A%20${'f'.repeat(32)}.md) too`], 'text', {}, [{ plain_text: 'See A (https://here/page) too' }]],
  [['12345678901234567890'], 'text'],
  [['$1', '€2'], 'text'],
  [['Yes', 'No'], 'checkbox', {}, true],
  [['May 5, 2025 → May 7, 2025'], 'date', { include_time: false }, { start: '2025-05-05', end: '2025-05-07' }],
  [
    ['January 5, 2025 12:05 AM → 1:00 PM'],
    'date',
    { include_time: true },
    { start: '2025-01-05T05:05:00.000Z', end: '2025-01-05T18:00:00.000Z' },
  ],
  [['2025/07/01 14:00 (GMT+2)'], 'date', {}, { start: '2025-07-01T12:00:00.000Z' }],
  [['3. März 2025', '2025年4月1日'], 'date', {}, { start: '2025-03-03' }],
  [['03/04/2025', '25/04/2025'], 'date', {}, { start: '2025-04-03' }],
  [['03/04/2025'], 'text'],
  [['May 5, 2025', 'February 30, 2025'], 'text'],
  [['https://a.org/x?y=1'], 'url', {}, 'https://a.org/x?y=1'],
  [['a@b.org'], 'email', {}, 'a@b.org'],
  [['Open', 'Done', 'Open', 'Open'], 'select', { options: [{ name: 'Open' }, { name: 'Done' }] }, 'option_1'],
  [['a, b', 'b', 'a, c', 'c'], 'multi_select', {}, ['option_1', 'option_2']],
  [['a, a', 'b', 'a', 'b, a'], 'text'],
  [['Anna', 'Ben', 'Cem'], 'text'],
  [['Well, no.', 'Well, no.', 'Well, no.'], 'text'],
  [['Row/a.png, https://a.org/b.pdf'], 'files', {}, [{ name: 'a.png' }, { url: 'https://a.org/b.pdf' }]],
])('reads %j as %s', (texts, type, config = {}, value = [{ plain_text: texts[0] }]) => {
  const column = typeColumn(undefined, texts.map(cellOf), setting);
  expect({ ...column, value: column.read(cellOf(texts[0] ?? '')) }).toMatchObject({ type, config, value });
});

// The texts hold just the filled cells, and hasBlanks tells of the others. One No then makes an
// unnamed column a select, while a named checkbox stays one.
it.each<[string, string[], string, string?]>([
  ['Yes', ['Yes', 'Yes'], 'checkbox'],
  ['Yes and No', ['Yes', 'No'], 'select'],
  ['No', ['No', 'No'], 'select'],
  ['No, named as a checkbox,', ['No'], 'checkbox', 'checkbox'],
])('takes a column of %s and blanks for what its blanks mean', (_answers, texts, type, namedType) => {
  expect(typeColumn(namedType, texts.map(cellOf), { ...setting, hasBlanks: true }).type).toBe(type);
});

it.each(ODD_FIGURES)('keeps %s in a column as it was written', (text) => {
  const { type, config, read } = typeColumn(undefined, [cellOf(text)], setting);
  const column = property('it', type, config);
  const value = getPropertyValue(row('a', { it: read(cellOf(text)) }), column);
  if (type === 'date') expect(value).toMatchObject({ start: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) });
  else if (type === 'number') expect(value).toBe(readNumberText(text));
  else expect(compileValueText(column, ON_DEVICE)(value)).toBe(text);
});

it('keeps as text what does not fit the type that the export names', () => {
  // A named type that does not fit leads straight to text, without a try at the guesses.
  expect(typeColumn('date', [cellOf('Next Tuesday')], setting).type).toBe('text');
});

const id = 'f'.repeat(32);

// Null means that the text is no list of relations. The first case has a comma and brackets inside
// a title, so neither can simply end an entry.
it.each<[string, string[] | null]>([
  [
    `Plan (v2), final (A%20${id}/Plan%20(v2)%20${id}.csv), B (https://www.notion.so/B-${id}?pvs=21)`,
    ['Plan (v2), final', 'B'],
  ],
  [`See Plan (A/Plan%20${id}.md) for more`, null],
  [`https://example.org/commit/${id}`, null],
])('finds the related rows in %s', (text, titles) => {
  expect(readRelatedRows(cellOf(text))?.map(({ title }) => title) ?? null).toEqual(titles);
});
