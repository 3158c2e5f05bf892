/*
 * Builds a fixed page of editor blocks as plain data, so it can be drawn without a server. Simple
 * blocks go through one helper that gives them a running id and a single text child, while the
 * table and the two columns are written out because they hold rows or nested blocks. The array is
 * put together once, when the module loads, so the same ids come out on each load as long as the
 * order of the calls stays.
 */
import type { EditorBlock } from '../../src/shared/records';

/**
 * Shared by the calls below, and counted in the order they run. Arguments run first, so a nested
 * block gets its id before its parent: the inner cheese line becomes sample-6 and the block around
 * it sample-7. Adding a block shifts the ids after it.
 */
let next = 0;
/**
 * What is passed in `more` is spread last and wins over the defaults. Passing `children` therefore
 * drops the text child altogether, which is why the list item with a nested block repeats its own
 * text there.
 */
const block = (type: string, text: string, more: Partial<EditorBlock> = {}): EditorBlock => ({
  id: `sample-${next++}`,
  type,
  children: [{ text }],
  ...more,
});

/** One block of every kind that the editor draws itself. */
export const samplePage: EditorBlock[] = [
  block('table_of_contents', '', { properties: { entries: [] } }),
  block('heading-1', 'Walking the north ridge'),
  block('paragraph', '', {
    children: [
      { text: 'We left before dawn. The path is ' },
      { text: 'steeper', bold: true },
      { text: ' than the map says, and ' },
      { text: 'www.weather.example', href: 'https://www.weather.example' },
      { text: ' promised sun. Bring ' },
      { text: 'rope', code: true },
      { text: ' and something ' },
      { text: 'red', textColor: { kind: 'preset', id: 'red' } },
      { text: '.' },
    ],
  }),
  block('heading-2', 'What to pack'),
  block('to_do', 'Water, two litres', { properties: { checked: true } }),
  block('to_do', 'Head torch with new batteries', { properties: { checked: false } }),
  block('bulleted-list', 'Bread and cheese', {
    children: [{ text: 'Bread and cheese' }, block('bulleted-list', 'The hard one keeps better')],
  }),
  block('bulleted-list', 'Dried apricots', { properties: { indent: 1 } }),
  block('heading-3', 'The way up'),
  block('numbered-list', 'Follow the stream to the second bridge.'),
  block('numbered-list', 'Turn left at the cairn.'),
  block('quote', 'Nobody ever regretted turning back in time.'),
  block('callout', 'The hut is closed on Mondays.', { properties: { icon: '⚠️' } }),
  block('toggle', 'If the weather turns', { isOpen: true, content: 'Go back to the <b>second bridge</b> and wait.' }),
  block('code', 'const height = [820, 1140, 1475];\nconsole.log(Math.max(...height));', { language: 'javascript' }),
  block('divider', ''),
  {
    id: 'sample-table',
    type: 'table',
    headers: ['Place', 'Height', 'Time'],
    rows: [
      ['Place', 'Height', 'Time'],
      ['Bridge', '820 m', '7:10'],
      ['Summit', '1475 m', '11:30'],
    ],
  },
  {
    id: 'sample-columns',
    type: 'column_list',
    children: [
      { id: 'sample-left', type: 'column', children: [block('paragraph', 'Left: the sunny side.')] },
      { id: 'sample-right', type: 'column', children: [block('paragraph', 'Right: the shade, with moss.')] },
    ],
  },
  block('paragraph', 'הדרך חזרה ארוכה יותר, אבל הנוף שווה את זה.'),
  block('paragraph', 'A line in a color of its own', {
    properties: { appearance: { backgroundColor: { kind: 'preset', id: 'teal' } } },
  }),
  block('paragraph', ''),
];
