/*
 * Checks how Markdown text is turned into editor blocks. The result is first rendered by `show`
 * into one short string per outer block, so that an expectation reads as a line and not as a tree
 * of objects. A table of cases covers the syntax, and two further tests cover figures that must
 * stay untouched and a text long enough to be read in chunks. What `show` leaves out of its string
 * is not compared.
 */
import { expect, it } from 'vitest';
import { spansOf } from './blockBuilders';
import { markdownToBlocks } from './markdownBlocks';
import type { EditorBlock, RichTextSpan } from './records';
import { ODD_FIGURES } from './testing';

const showSpan = ({ text, ...marks }: RichTextSpan) => {
  const names = Object.entries(marks).map(([mark, value]) => (value === true ? mark : value));
  return names.length > 0 ? `{${names.join(',')}|${text}}` : text;
};

/** `type(settings): text with {marks|words} <held blocks>` */
function show(block: EditorBlock): string {
  // Only values are shown, so `to_do(true,1)` is a checked item with indent 1. Dropping just
  // `undefined` keeps `false` visible for an unchecked one. Cells are parted by commas and rows by
  // semicolons.
  const settings = [...Object.values(block.properties ?? {}), block.language, block.rows?.join(';')].filter(
    (value) => value !== undefined,
  );
  // Children mix spans and blocks, and only blocks have a `type`. Held blocks come after all the
  // words, wherever they stand among the children.
  const held = (block.children ?? [])
    .filter((child): child is EditorBlock => 'type' in child)
    .map((child) => ` <${show(child)}>`);
  const text = spansOf(block).map(showSpan).join('') + held.join('');
  // Trimming lets a block without words end at its colon, as in `divider:`; white space at the end
  // of a text goes unchecked too.
  return `${block.type}${settings.length > 0 ? `(${settings})` : ''}: ${text}`.trim();
}

// Each row is a name, the Markdown and the expected strings. Whether a number stays a list mark
// depends on its neighbors: `1. f` and `3. g` become paragraphs because 2 was due, while `1. a`
// and `1. b` stay items, since a second 1 begins a new list.
it.each<[string, string, string[]]>([
  ['headings', '# One\n\n#### Four', ['heading-1: One', 'heading-3: Four']],
  [
    'marks',
    '**a *b*** ~~c~~ `d` <u>e</u>',
    ['paragraph: {bold|a }{bold,italic|b} {strikethrough|c} {code|d} {underline|e}'],
  ],
  ['the digits of a card', 'Visa **** **** **** 1234', ['paragraph: Visa **** **** **** 1234']],
  ['careless stars', '**Note: **read **** on, 2 ** 3 ** 4', ['paragraph: {bold|Note: }read  on, 2 ** 3 ** 4']],
  [
    'stars that were typed',
    'Visa \\*\\*\\*\\*, f(\\*\\*a) and g(\\*\\*b), \\*_c_',
    ['paragraph: Visa ****, f(**a) and g(**b), *{italic|c}'],
  ],
  ['products', '5*3*2, 2**3**2, `5*3*2` and 4 *x* 2', ['paragraph: 5*3*2, 2**3**2, {code|5*3*2} and 4 {italic|x} 2']],
  [
    'bold code that touches a word',
    'a**`b`**c, **d `e` **f, 2 ** `g`',
    ['paragraph: a{code,bold|b}c, {bold|d }{code,bold|e}{bold| }f, 2 ** {code|g}'],
  ],
  [
    'nested lists',
    '1. a\n    - b\n        - [x] c\n\n    under a\n- [ ]  ',
    ['numbered-list: a <bulleted-list: b> <to_do(true,1): c> <paragraph: under a>', 'to_do(false):'],
  ],
  [
    'bullets, which hold only what cannot be indented',
    '- a\n    - b\n\n        c',
    ['bulleted-list: a', 'bulleted-list(1): b <paragraph: c>'],
  ],
  [
    'a further line below an item that holds blocks, indented by less than they are',
    '1. a\n   - b\n\n  c\n\n2. d',
    ['numbered-list: a <bulleted-list: b> <paragraph: c>', 'numbered-list: d'],
  ],
  [
    'numbers that say something',
    '1914. War *begins*\n1918. War ends\n\n12. May 2027\n    - Rome\n\n1. a\n\n   3. b\n\n      5. c\n      - d\n2. e\n\n---\n\n1. f\n3. g',
    [
      ...['paragraph: 1914. War {italic|begins}', 'paragraph: 1918. War ends', 'paragraph: 12. May 2027'],
      ...['bulleted-list(1): Rome', 'numbered-list: a <paragraph: 3. b <paragraph: 5. c> <bulleted-list: d>>'],
      ...['numbered-list: e', 'divider:', 'paragraph: 1. f', 'paragraph: 3. g'],
    ],
  ],
  [
    'lists of all marks',
    '1. a\n1. b\n\n1) c\n2) d\n\n+ e\n+ f',
    [
      'numbered-list: a',
      'numbered-list: b',
      'numbered-list: c',
      'numbered-list: d',
      'bulleted-list: e',
      'bulleted-list: f',
    ],
  ],
  ['an outline of texts in a quote', '> 1. a\n>\n>    3. b\n>\n>       5. c', ['quote: 1. a\n3. b\n5. c']],
  [
    'a list that goes on, and a plus',
    '1. a\n\n```\nb\n```\n\n2. c\n\n+ 20 €',
    ['numbered-list: a', 'code(text): b', 'paragraph: 2. c', 'paragraph: + 20 €'],
  ],
  ['an indented paragraph', 'a\n\n    b', ['paragraph: a', 'paragraph: b']],
  ['a quote with a list', '> a\n>\n> b\n> - c', ['quote: a\nb\n• c']],
  [
    'a callout with lists',
    '<aside>💡 a\n\n1. b\n    - c\n2. d\n- [x] e\n\nf</aside>\n\nafter',
    ['callout(💡): a\n1. b\n    • c\n2. d\n☑ e\nf', 'paragraph: after'],
  ],
  [
    'a callout',
    '<aside>\n⚠️ Mind **this**\n\nand that\n</aside>\nafter',
    ['callout(⚠️): Mind {bold|this}\nand that', 'paragraph: after'],
  ],
  ['a callout with its icon on a line', '<aside>\n🔥\n\n3 things\n\n</aside>', ['callout(🔥): 3 things']],
  ['code', '```js\n<aside>\na < b\n```\n\n---', ['code(javascript): &lt;aside&gt;\na &lt; b', 'divider:']],
  ['an equation', '$$\n\\{a_1\\} \\\\ b_2\n$$', ['code(latex): \\{a_1\\} \\\\ b_2']],
  ['an equation that reads like a list', '$$\na\n\n- b\n$$', ['code(latex): a\n\n- b']],
  ['equations in a line', '$a*b*c$, $`\\{d`$ and `$e$`', ['paragraph: {code|a*b*c}, {code|\\{d} and {code|$e$}']],
  [
    'dollars that are no equation',
    '$5 or *only* $3-$4, $A/$B, $5 and 10$',
    ['paragraph: $5 or {italic|only} $3-$4, $A/$B, $5 and 10$'],
  ],
  ['dollars in code', '```sh\n$a$\n$$\nb\n$$\n```', ['code(bash): $a$\n$$\nb\n$$']],
  ['a comment that never ends', '<!-- a\n\n# b', ['paragraph: <!-- a', 'heading-1: b']],
  ['a table', '| a | b |\n|---|---|\n| 1 | [x](https://e.org) |', ['table(a,b;1,x (https://e.org)):']],
  [
    'links that could run or load',
    '[a](javascript:alert(1)) [b](https://e.org) ![c](https://e.org/c.png)',
    ['paragraph: a {https://e.org|b} {https://e.org/c.png|c}'],
  ],
  ['markup', '<script>alert(1)</script>\n\nv<c>d', ['paragraph: <script>alert(1)</script>', 'paragraph: v<c>d']],
])('reads %s', (_name, markdown, blocks) => {
  // No links are passed, so the default applies, under which an image becomes linked words and not
  // a block.
  expect(markdownToBlocks(markdown).map(show)).toEqual(blocks);
});

it('leaves figures and dates as they were written', () => {
  // Empty lines keep the figures apart. A mark would add braces and a list another type, so either
  // would fail here.
  expect(markdownToBlocks(ODD_FIGURES.join('\n\n')).map(show)).toEqual(ODD_FIGURES.map((line) => `paragraph: ${line}`));
});

it('reads a long text in chunks that cut no block', () => {
  // About 950 characters, repeated to some 95,000 below. The callout, the list item and the fenced
  // code each have an empty line inside, where a careless cut would split them.
  const section = `<aside>\n💡 a\n\nb\n\n</aside>\n\n1. c\n\n    ${'d'.repeat(900)}\n\n\`\`\`\ne\n\n- f\n\`\`\`\n\n`;
  const blocks = markdownToBlocks(section).map(show);
  // One section read alone sets the expectation. The code block that ends each section also ends
  // its list, so every `1. c` starts from one again.
  expect(markdownToBlocks(section.repeat(100)).map(show)).toEqual(Array(100).fill(blocks).flat());
});
