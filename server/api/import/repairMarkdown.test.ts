/*
 * Runs small Markdown samples through repairMarkdown and then markdownToBlocks, so each case
 * checks the blocks a reader would see, not the repaired text. The last sample shows that code
 * blocks stay untouched.
 */
import { expect, it } from 'vitest';
import { markdownToBlocks } from '../../../src/shared/markdownBlocks';
import { repairMarkdown } from './repairMarkdown';

const href = 'https://a.org';

it.each<[string, object[]]>([
  [`[a] b](${href})`, [{ children: [{ text: 'a] b', href }] }]],
  [`[a [b](${href})`, [{ children: [{ text: 'a [b', href }] }]],
  [`[1] and [a [b]](${href})`, [{ children: [{ text: '[1] and ' }, { text: 'a [b]', href }] }]],
  [`- [ ] see [a] b](${href}).`, [{ type: 'to_do', children: [{ text: 'see ' }, { text: 'a] b', href }, {}] }]],
  ['a\n\n****\n\n---', [{ type: 'paragraph' }, { type: 'divider' }]],
  ['- a\n    - \n- b', [{ type: 'bulleted-list' }, { properties: { indent: 1 }, children: [{ text: '' }] }, {}]],
  [`**[a](${href}) **b`, [{ children: [{ text: 'a', href, bold: true }, { text: ' b' }] }]],
  ['__init__.py `__a__`', [{ children: [{ text: '__init__.py ' }, { text: '__a__', code: true }] }]],
  ['```\n****\n[a] b](c)\n```', [{ children: [{ text: '****\n[a] b](c)' }] }]],
])('reads %j as it was meant', (markdown, blocks) => {
  // No address counts as being in the archive, so none is encoded. toMatchObject ignores unlisted
  // properties: {} only requires that an element exists.
  expect(markdownToBlocks(repairMarkdown(markdown, () => false))).toMatchObject(blocks);
});
