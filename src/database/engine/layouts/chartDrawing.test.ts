import { expect, it } from 'vitest';
import { drawChart } from './chartDrawing';

const theme = { text: '', muted: 'label', grid: '', surface: '', emptyPie: '', line: '' };

it.each([
  ['cut to their bars', ['Marketing', 'Development', 'Sales'], ['Marketi…', 'Develop…', 'Sales']],
  [
    'whole below some bars when all begin alike',
    ['15', '16', '17', '18', '19', '20'].map((day) => `December ${day}, 2026`),
    ['December 16, 2026', 'December 19, 2026'],
  ],
])('writes labels %s', (_name, labels, shown) => {
  const series = labels.map((label) => ({ id: label, label, value: 1, percentage: 100, rowIds: [] }));
  const { marks } = drawChart('bar', series, { width: labels.length * 60, height: 300, theme });
  const written = marks.flatMap(({ shapes }) => shapes.filter(({ attributes }) => attributes.fill === 'label'));
  expect(written.map(({ text }) => text)).toEqual(shown);
});
