/*
 * Pairs CSV lines with pages through matchRows and checks which page each line gets, as an index
 * into the pages.
 */
import { expect, it } from 'vitest';
import { exportId } from '../testing/sampleExport';
import { matchRows } from './matchRows';
import type { TableRow } from './table';

/** "title|value|value" */
function rowOf(text: string): TableRow {
  const [title = '', ...values] = text.split('|');
  return { id: null, title, cells: new Map(values.map((value, at) => [`${at}`, { text: value, folder: '' }])) };
}

/**
 * Title and words are equal, so only the id in the address can tell two such rows apart.
 */
const link = (folder: string, number: number) => `Same|X (${folder}/X%20${exportId(number)}.md)`;

// In the case of relative days, August 5 as the export day fits all three lines: Today, Yesterday
// as August 4 and Last Friday as August 1.
it.each<[string, string[], string[], Array<number | null>]>([
  ['marks in a heading', ['Fix it now'], ['Fix `it` *now*'], [0]],
  ['a blank title in another language', [''], ['Unbenannt', 'Unbenannt'], [0]],
  ['one title and other relations', [link('A', 1), link('A', 2)], [link('../A', 2), link('../A', 1)], [1, 0]],
  [
    'one title and a value written otherwise',
    ['A|1|x', 'A|2|y', 'B|3|z', 'C|4|z'],
    ['A|2|*y*', 'A|1|*x*', 'B|3|z', 'C|4|z', 'D|5|z'],
    [1, 0, 2, 3],
  ],
  [
    'days relative to that of the export',
    ['@August 1, 2025', '@August 5, 2025', '@August 4, 2025'],
    ['@Today', '@Last Saturday', '@Yesterday', '@Last Friday'],
    [3, 0, 2],
  ],
  ['equal values alone', ['A|1'], ['B|1'], [null]],
])('pairs lines and pages with %s', (_name, lineTexts, pageTexts, places) => {
  // The map is keyed by these very row objects. A null place reads index -1, which is undefined
  // like an unmatched line.
  const [lines, pages] = [lineTexts.map(rowOf), pageTexts.map(rowOf)];
  const matched = matchRows(lines, pages);
  expect(lines.map((line) => matched.get(line))).toEqual(places.map((at) => pages[at ?? -1]));
});
