import { expect, it } from 'vitest';
import { spansOf } from './blockBuilders';
import { markdownToBlocks } from './markdownBlocks';
import type { EditorBlock, RichTextSpan } from './records';

const showSpan = ({ text, ...marks }: RichTextSpan) => {
  const names = Object.entries(marks).map(([mark, value]) => (value === true ? mark : value));
  return names.length > 0 ? `{${names.join(',')}|${text}}` : text;
};

/** `type(settings): text with {marks|words}` */
function show(block: EditorBlock): string {
  const settings = [...Object.values(block.properties ?? {}), block.language, block.rows?.join(';')].filter(
    (value) => value !== undefined,
  );
  return `${block.type}${settings.length > 0 ? `(${settings})` : ''}: ${spansOf(block).map(showSpan).join('')}`.trim();
}

it.each<[string, string, string[]]>([
  ['headings', '# One\n\n#### Four', ['heading-1: One', 'heading-3: Four']],
  [
    'marks',
    '**a *b*** ~~c~~ `d` <u>e</u>',
    ['paragraph: {bold|a }{bold,italic|b} {strikethrough|c} {code|d} {underline|e}'],
  ],
  ['careless stars', '**Note: **read **** on, 2 ** 3 ** 4', ['paragraph: {bold|Note: }read  on, 2 ** 3 ** 4']],
  [
    'nested lists',
    '1. a\n    - b\n        - [x] c\n\n    under a\n- [ ]  ',
    ['numbered-list: a', 'bulleted-list(1): b', 'to_do(2,true): c', 'paragraph: under a', 'to_do(false):'],
  ],
  ['an indented paragraph', 'a\n\n    b', ['paragraph: a', 'paragraph: b']],
  ['a quote with a list', '> a\n>\n> b\n> - c', ['quote: a\nb', 'bulleted-list: c']],
  [
    'a callout',
    '<aside>\n⚠️ Mind **this**\n\nand that\n</aside>\nafter',
    ['callout(⚠️): Mind {bold|this}\nand that', 'paragraph: after'],
  ],
  ['a callout with its icon on a line', '<aside>\n🔥\n\n3 things\n\n</aside>', ['callout(🔥): 3 things']],
  ['code', '```js\n<aside>\na < b\n```\n\n---', ['code(javascript): &lt;aside&gt;\na &lt; b', 'divider:']],
  ['an equation', '$$\n\\{a_1\\} \\\\ b_2\n$$', ['code(latex): \\{a_1\\} \\\\ b_2']],
  ['a table', '| a | b |\n|---|---|\n| 1 | [x](https://e.org) |', ['table(a,b;1,x (https://e.org)):']],
  [
    'links that could run or load',
    '[a](javascript:alert(1)) [b](https://e.org) ![c](https://e.org/c.png)',
    ['paragraph: a {https://e.org|b} {https://e.org/c.png|c}'],
  ],
  ['markup', '<script>alert(1)</script>\n\nv<c>d', ['paragraph: <script>alert(1)</script>', 'paragraph: v<c>d']],
])('reads %s', (_name, markdown, blocks) => {
  expect(markdownToBlocks(markdown).map(show)).toEqual(blocks);
});
