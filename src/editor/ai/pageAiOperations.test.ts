// @vitest-environment jsdom
import { expect, it } from 'vitest';
import { markdownToBlocks } from '../../shared/markdownBlocks';
import type { EditorBlock } from '../../shared/records';
import {
  buildAiFocusContext,
  extractAiResultBlocks,
  findPassage,
  getAiReviewBlockLabel,
  replacePassage,
} from './pageAiOperations';

/**
 * One operation of the kind that `extractAiResultBlocks` takes blocks from. Two of them in one
 * answer are joined in their order, so A comes before B.
 */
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
  // The label falls back to the type when a block has no text, so lost text would show as
  // `paragraph:paragraph`. Code goes in as markup and is read back as plain text, which is why
  // `a<b && c` must come out unchanged.
  expect(extractAiResultBlocks(answer).map((block) => `${block.type}:${getAiReviewBlockLabel(block)}`)).toEqual(lines);
});

it('loses nothing of the blocks that the server makes from Markdown, and gives them new ids', () => {
  const blocks = markdownToBlocks('- [x] **Done**\n  - Inner\n\n```js\na < b\n```\n\n| A |\n|---|\n| 1 |\n\n> Said');
  const read = extractAiResultBlocks({ blocks });
  // Matching two arrays also compares their lengths, so a dropped block fails here. The fields
  // must be equal, while each id must not even contain the old one.
  expect(read).toMatchObject(blocks.map(({ id, ...block }) => ({ ...block, id: expect.not.stringContaining(id) })));
});

it('describes the place of the menu', () => {
  const blocks = ['/ask about this', 'Next'].map((text) => ({ id: text, type: 'paragraph', children: [{ text }] }));
  // `/ask ` is cut off as the command, which leaves `about this`. Nothing stands before the first
  // block, so the previous text is empty.
  expect(buildAiFocusContext(blocks, '/ask about this')).toMatchObject({
    blockIndex: 0,
    text: 'about this',
    previousText: '',
    nextText: 'Next',
  });
  // With an index of -1, the next block would be the one at 0, and its text would be given as a
  // neighbor of a block that is not there.
  expect(buildAiFocusContext(blocks, 'gone')).toMatchObject({ blockIndex: -1, text: '', nextText: '' });
});

// "." is an empty line, "/" the one that asks, "#" a heading, and a capital letter a picture.
it.each([
  ['all the text, and each block stays the same one', 'a . b /', 'x y', 'x=a . y=b /'],
  ['text around the line, and takes its place when the answer has other blocks', 'a / b', 'x', 'x'],
  ['no block under the name of another one', 'a b /', '# y', '# y /'],
  ['no picture, and nothing beyond it', 'a P b / c Q d', 'x', 'a P x Q d'],
  ['nothing without a text', 'P / .', '', 'P / .'],
])('rewrites %s', (_name, page, answer, expected) => {
  const toBlocks = (line: string) =>
    line.split(' ').flatMap((id) => {
      // Splitting an empty answer gives one empty string, which must become no block at all.
      if (id === '') return [];
      const fields = /[A-Z]/.test(id) ? { type: 'image', url: id } : { type: id === '#' ? 'heading-2' : 'paragraph' };
      return [{ id, ...fields, children: [{ text: /[./]/.test(id) ? '' : id }] }];
    });
  const siblings = toBlocks(page);
  const passage = findPassage(siblings, '/');
  // In `P / .` the picture ends the passage and both lines are empty, so nothing is left to
  // rewrite and the page stays as it is.
  const next = passage.length > 0 ? replacePassage(siblings, passage, toBlocks(answer)) : siblings;
  const shown = next.map(({ id, type, children }) => {
    const text = type === 'image' ? id : children?.[0]?.text || id;
    // `x=a` is the block with the id `a` that now reads `x`. A bare name is a block whose text and
    // id agree, or one without text.
    return text === id ? id : `${text}=${id}`;
  });
  expect(shown.join(' ')).toBe(expected);
});

it('keeps what came between the lines of a passage while it was rewritten', () => {
  const line = (text: string): EditorBlock => ({ id: text, type: 'paragraph', children: [{ text }] });
  const [one, two, added, answer] = [line('one'), line('two'), line('added'), line('answer')];
  const picture = { id: 'picture', type: 'image', url: '/picture', children: [{ text: '' }] };
  // Two lines become one, so there are no counterparts and the whole stretch is cut out. The line
  // and the picture that are not in the passage return below the answer, in their old order.
  const next = replacePassage([one, added, picture, two], [one, two], [answer]);
  expect(next).toEqual([answer, added, picture]);
});
