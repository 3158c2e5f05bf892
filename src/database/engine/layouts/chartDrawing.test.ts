/*
 * Draws charts from small series and checks which texts appear and where they stand. The second
 * test runs the whole path from a view's format through settings and series to the drawing; the
 * others hand drawChart a finished series. Texts are picked out by their fill or by the order of
 * the shapes.
 */
import { expect, it } from 'vitest';
import { ON_DEVICE } from '../dates/calendar';
import { property, row } from '../testing';
import { drawChart } from './chartDrawing';
import { buildChartSeries, readChartSettings } from './charts';

const theme = { text: '', muted: 'label', grid: '', surface: '', emptyPie: '', line: '' };

it.each([
  ['cut to their bars', ['Marketing', 'Development', 'Sales'], ['Marketi…', 'Develop…', 'Sales']],
  [
    'whole below some bars when all begin alike',
    ['15', '16', '17', '18', '19', '20'].map((day) => `December ${day}, 2026`),
    ['December 16, 2026', 'December 19, 2026'],
  ],
])('writes labels %s', (_name, labels, shown) => {
  const series = labels.map((label) => ({ id: label, label, value: 1, text: '1', percentage: 100, rowIds: [] }));
  // Slots are 60 wide, so 8 characters of 7 fit and 'Marketing' keeps 7 and the ellipsis. The
  // dates would all be cut alike, so one in ceil(19 * 7 / 60) = 3 is written whole, at indexes 1
  // and 4.
  const { marks } = drawChart('bar', series, { width: labels.length * 60, height: 300, theme, formatValue: String });
  const written = marks.flatMap(({ shapes }) => shapes.filter(({ attributes }) => attributes.fill === 'label'));
  expect(written.map(({ text }) => text)).toEqual(shown);
});

it.each([
  ['the property writes them', { format: 'dollar', precision: 2 }, ['$0.00', '$0.50', '$1.00', '$1.50', '$1.50']],
  ['a column writes its sum', {}, ['0', '0.5', '1', '1.5', '1.5']],
  ['whole numbers, each once', { format: 'number', precision: 0 }, ['0', '1', '2']],
])('writes values and the axis as %s', (_name, property_config, written) => {
  const group = property('group', 'select');
  const settings = readChartSettings({ y_axis_property: 'n' }, [group, property('n', 'number', property_config)]);
  const series = buildChartSeries([row('1', { group: 'A', n: 1.5 })], group, settings, ON_DEVICE);
  const { backdrop, marks } = drawChart('line', series, { ...settings, width: 400, height: 300, theme });
  // Ticks come first, the point's own value last. With precision 0 the ticks 0.5 and 1.5 drop out,
  // and the closing '2' is the value 1.5 rounded.
  const texts = [...backdrop, ...marks.flatMap(({ shapes }) => shapes)].flatMap(({ text }) => text ?? []);
  expect(texts.filter((text) => text !== 'A')).toEqual(written);
});

it('leaves room for long numbers', () => {
  const series = [{ id: 'a', label: 'A', value: 3702000000000, text: '3702000000000', percentage: 100, rowIds: [] }];
  const canvas = { width: 400, height: 300, theme, formatValue: String };
  const tick = drawChart('line', series, canvas).backdrop.find(({ text }) => text === '3000000000000');
  expect(tick?.attributes.x).toBeGreaterThan(13 * 7.8);
  // Wider than the bar, the value stands above it.
  const [mark] = drawChart('bar', series, canvas).marks;
  // The value needs 13 * 8 + 4 = 108, but a bar is at most 96 wide.
  const [bar, value] = mark?.shapes.slice(-2) ?? [];
  expect(value?.attributes.y).toBeLessThan(Number(bar?.attributes.y));
});
