// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { markdownToBlocks } from '../../shared/markdownBlocks';
import { buildAiFocusContext, extractAiResultBlocks, getAiReviewBlockLabel } from './pageAiOperations';

const insert = (blocks: unknown[]) => ({ type: 'insert_blocks', blocks });

it.each([
  [
    'prefers the operations',
    { blockOps: [insert([{ text: 'A' }]), insert([{ text: 'B' }])], blocks: [{ text: 'C' }] },
    ['paragraph:A', 'paragraph:B'],
  ],
  [
    'falls back to the list',
    { blockOps: [{ type: 'other', blocks: [{}] }], blocks: [{ type: 'todo', text: 'C' }] },
    ['to_do:C'],
  ],
  ['keeps the characters of code', { blocks: [{ type: 'code', text: 'a<b && c' }] }, ['code:a<b && c']],
  ['finds none in anything else', 'text', []],
])('reading an answer %s', (_name, answer, lines) => {
  expect(extractAiResultBlocks(answer).map((block) => `${block.type}:${getAiReviewBlockLabel(block)}`)).toEqual(lines);
});

it('loses nothing of the blocks that the server makes from Markdown, and gives them new ids', () => {
  const blocks = markdownToBlocks('- [x] **Done**\n  - Inner\n\n```js\na < b\n```\n\n| A |\n|---|\n| 1 |\n\n> Said');
  const read = extractAiResultBlocks({ blocks });
  expect(read).toMatchObject(blocks.map(({ id, ...block }) => ({ ...block, id: expect.not.stringContaining(id) })));
});

it('describes the place of the menu', () => {
  const blocks = ['/ask about this', 'Next'].map((text) => ({ id: text, type: 'paragraph', children: [{ text }] }));
  expect(buildAiFocusContext(blocks, '/ask about this')).toMatchObject({
    blockIndex: 0,
    text: 'about this',
    previousText: '',
    nextText: 'Next',
  });
  expect(buildAiFocusContext(blocks, 'gone')).toMatchObject({ blockIndex: -1, text: '', nextText: '' });
});
