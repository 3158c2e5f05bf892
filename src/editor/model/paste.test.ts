// @vitest-environment jsdom
import { describe, expect, it } from 'vitest';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import type { EditorBlock } from '../../shared/records';
import { ODD_FIGURES } from '../../shared/testing';
import {
  blocksToClipboardHtml,
  blocksToClipboardText,
  blocksToLines,
  parseBlockClipboardJson,
  serializeBlockClipboard,
} from './clipboard';
import { richTextToDisplayHtml } from './displayMarkup';
import { filterBodyMarkup, filterCodeMarkup } from './markupFilter';
import { continueList, pasteBlocksBeside, pasteBlocksIntoText, sanitizePastedBlock } from './pasteBlocks';
import { getPastedPlainText, splitPastedTextIntoBlocks } from './pastedText';
import { contentBeside } from './turnInto';

/**
 * One run and no `properties`. Other types are made by spreading the result and overriding `type`,
 * so the id and the run stay as they are.
 */
const paragraph = (id: string, text: string): EditorBlock => ({ id, type: 'paragraph', children: [{ text }] });
/**
 * Has the one method that reading a paste needs here. A type other than these two gives an empty
 * string, as a real `DataTransfer` does for a format that it does not hold.
 */
const transfer = (plain: string, html = '') => ({
  getData: (type: string) => ({ 'text/plain': plain, 'text/html': html })[type] ?? '',
});
/** `type+indent: text <held blocks>` */
function show({ type, properties, children = [] }: EditorBlock): string {
  // An indent of 0 and a missing one both print nothing, so an expected line without a plus sign
  // does not tell them apart.
  const indent = properties?.indent ? `+${properties.indent}` : '';
  // Children are runs and blocks in one list, and a `type` marks the blocks. A list item `b` that
  // holds a paragraph `4. d` prints as `numbered-list: b <paragraph: 4. d>`.
  return `${type}${indent}: ${children.map((child) => ('type' in child ? ` <${show(child)}>` : child.text)).join('')}`;
}
/**
 * Takes the whole way of a paste: first one text is made from the two clipboard formats, then that
 * text is split. The line it lands in is empty, so the result shows nothing but pasted words.
 * `above` holds the blocks before that line, whose numbering the paste may go on from.
 */
const pasted = (plain: string, html = '', above: EditorBlock[] = []) =>
  splitPastedTextIntoBlocks({
    pastedText: getPastedPlainText(transfer(plain, html)),
    currentBlock: paragraph('here', ''),
    currentText: '',
    above,
  }).map(show);

describe('pasted text becomes blocks', () => {
  // Each row has a name, the plain text, the markup and the expected blocks. With empty markup the
  // plain text alone decides. Marks that do not become a list must stay in the words: `1. 2. 4.`
  // has a gap, so all three lines are paragraphs with their numbers, and an `<ol start="4">` gives
  // `4. a`. Neighbors matter too: `- 2 kg` is an item below `- j`, while `- 20 EUR` without such a
  // line stays a paragraph.
  it.each([
    [
      'a web page with a list, its source indented',
      'Title\nfirst\nsecond\ninner',
      `<h2>Title</h2>
       <ul>
         <li>first</li>
         <li>second
           <ul><li>inner</li></ul>
         </li>
       </ul>`,
      ['paragraph: Title', 'bulleted-list: first', 'bulleted-list: second', 'bulleted-list+1: inner'],
    ],
    [
      'a list that was copied from an inner item on',
      'socks\nhat\nTickets\nPassport',
      '<ol><li><ul><li>socks</li><li>hat</li></ul></li><li>Tickets</li><li>Passport</li></ol>',
      ['bulleted-list+1: socks', 'bulleted-list+1: hat', 'numbered-list: Tickets', 'numbered-list: Passport'],
    ],
    [
      'nothing but inner items',
      'socks\nhat',
      '<ul>\n<li>\n<div><ul><li>socks</li>\n<li>hat</li></ul></div>\n</li>\n</ul>',
      ['bulleted-list: socks', 'bulleted-list: hat'],
    ],
    [
      'an inner list that stands beside its item',
      'socks\nhat\nTickets',
      '<ul><ul><li>socks</li><li>hat</li></ul><li>Tickets</li></ul>',
      ['bulleted-list+1: socks', 'bulleted-list+1: hat', 'bulleted-list: Tickets'],
    ],
    [
      'a word processor, with its own bullets',
      'Intro\r\n•\tOne\r\n•\tTwo\r\n',
      '<style>p {}</style><p class="MsoNormal">Intro</p><p>·<span>&nbsp;&nbsp;</span>One</p><p>·&nbsp;Two</p>',
      ['paragraph: Intro', 'bulleted-list: One', 'bulleted-list: Two'],
    ],
    [
      'a word processor that puts an inner list beside its item',
      'a\nb\nc',
      '<ul><li><p>a</p></li><ul><li><p>b</p></li></ul><li><p>c</p></li></ul>',
      ['bulleted-list: a', 'bulleted-list+1: b', 'bulleted-list: c'],
    ],
    [
      'a terminal',
      '$ make\n1. build  \n\n\t- test\n',
      '',
      ['paragraph: $ make', 'numbered-list: build', 'bulleted-list+1: test'],
    ],
    [
      'an account, whose figures and signs say something',
      '1914. War\n12. May\n1. a\n2. b\n  4. d\n  5. e\n3. c\n- 20 EUR\n+ 5 °C\n+ 19 % tax\n* 1932 in Rome\n+ VAT',
      '',
      [
        ...['paragraph: 1914. War', 'paragraph: 12. May', 'numbered-list: a'],
        ...['numbered-list: b <paragraph: 4. d> <paragraph: 5. e>', 'numbered-list: c', 'paragraph: - 20 EUR'],
        ...['paragraph: + 5 °C', 'paragraph: + 19 % tax', 'paragraph: * 1932 in Rome', 'paragraph: + VAT'],
      ],
    ],
    [
      'a numbering with a gap, which is no list as a whole',
      '1. a\n2. b\n4. c\n\n0. d\n1. e',
      '',
      ['paragraph: 1. a', 'paragraph: 2. b', 'paragraph: 4. c', 'paragraph: 0. d', 'paragraph: 1. e'],
    ],
    [
      'lists of all marks, one below the other',
      '1. a\n1. b\n1. c\n2. d\n1) e\n2) f\n+ g\n+ 2 h\n\ni\n- j\n- 2 kg\n\nk\n* 2 cups of flour',
      '',
      [
        ...['a', 'b', 'c', 'd', 'e', 'f'].map((text) => `numbered-list: ${text}`),
        ...['bulleted-list: g', 'bulleted-list: 2 h', 'paragraph: i', 'bulleted-list: j', 'bulleted-list: 2 kg'],
        ...['paragraph: k', 'bulleted-list: 2 cups of flour'],
      ],
    ],
    [
      'pros and cons, whose signs tell them apart',
      '+ a\n+ b\n- c',
      '',
      ['paragraph: + a', 'paragraph: + b', 'bulleted-list: c'],
    ],
    [
      'a list with more lines in its items',
      '1. a\n   if b:\n     c\n2. d\n  - e\n    f\n3. g\nh',
      '',
      [
        ...[
          'numbered-list: a <paragraph: if b:> <paragraph:   c>',
          'numbered-list: d',
          'bulleted-list+1: e <paragraph: f>',
        ],
        ...['numbered-list: g', 'paragraph: h'],
      ],
    ],
    [
      'a web page whose lists count with letters or hold more lines, and whose heading has a number',
      '3. Plan\na\nb\nc\nd\ne\n20',
      '<h2>3. Plan</h2><ol><li><p>a</p><ol type="a" start="3"><li>b<p>c</p></li><li>d</li></ol></li><li>e</li></ol><ul><li>20</li></ul>',
      [
        ...['paragraph: 3. Plan', 'numbered-list: a', 'numbered-list+1: b <paragraph: c>', 'numbered-list+1: d'],
        ...['numbered-list: e', 'bulleted-list: 20'],
      ],
    ],
    [
      'a web page whose lists begin later',
      'a\nb\nc\nd',
      '<ol start="4"><li>a</li></ol><p>b</p><ol><li value="5">c</li><li>d</li></ol>',
      ['paragraph: 4. a', 'paragraph: b', 'paragraph: 5. c', 'paragraph: 6. d'],
    ],
    ['one paragraph whose source has line breaks', 'A long line', '<p>A long\nline</p>', []],
  ])('from %s', (_name, plain, html, expected) => {
    // The last row expects no blocks at all: a line break in the source of a `<p>` begins no new
    // line, and a text of one line is not split.
    expect(pasted(plain, html)).toEqual(expected);
  });

  it('that shows figures and dates as they were written', () => {
    // All lines are pasted at once, so neighbors could also be taken for a list together. The
    // expected blocks are derived from the same array, which means that a line added there is
    // tested here without further changes.
    expect(pasted(ODD_FIGURES.join('\n'))).toEqual(ODD_FIGURES.map((line) => `paragraph: ${line}`));
  });

  it('keeps the cells of a table apart', () => {
    const markup = '<table><tr><th>a</th><th>b</th></tr><tr><td>7</td><td>12</td></tr></table>';
    // The plain format is empty here, so the separators can only come from the markup: a tab
    // between cells and an empty line between rows.
    expect(getPastedPlainText({ getData: (type) => (type === 'text/html' ? markup : '') })).toBe('a\tb\n\n7\t12');
  });

  it('puts the lines around the caret', () => {
    // The selection from 3 to 5 covers `de`, which the paste replaces. `abc` goes before the first
    // pasted line and `f` behind the last one.
    const blocks = splitPastedTextIntoBlocks({
      pastedText: 'one\ntwo',
      currentBlock: { ...paragraph('here', 'abcdef'), properties: { indent: 2 } },
      currentText: 'abcdef',
      selectionStart: 3,
      selectionEnd: 5,
    });
    expect(blocks.map((block) => block.children)).toEqual([[{ text: 'abcone' }], [{ text: 'twof' }]]);
    // The first block takes over the id of the line, so that line goes on existing, but not its
    // indent. `toEqual` overlooks keys that are undefined, yet a kept indent of 2 would fail.
    expect(blocks[0]).toEqual({ id: 'here', type: 'paragraph', children: [{ text: 'abcone' }] });
  });

  // Two items stand above, so 3 is the number that goes on from them and 1 begins anew. With 4
  // there would be a gap, and the lines keep their numbers as words.
  it.each([
    ['1. c\n2. d', ['numbered-list: c', 'numbered-list: d']],
    ['3. c\n4. d', ['numbered-list: c', 'numbered-list: d']],
    ['4. c\n5. d', ['paragraph: 4. c', 'paragraph: 5. d']],
  ])('below a list of two: %j', (text, expected) => {
    const items = ['x', 'y'].map((id) => ({ ...paragraph(id, id), type: 'numbered-list' }));
    expect(pasted(text, '', items)).toEqual(expected);
  });

  // Each row has the type and indent of the item pasted into, then the expected blocks as
  // `type+indent`.
  it.each([
    ['to_do', undefined, ['to_do', 'to_do+1', 'numbered-list', 'divider']],
    ['numbered-list', 2, ['numbered-list+2', 'numbered-list+3', 'numbered-list+2', 'divider']],
  ])('goes on in the list that it is pasted into: %s', (type, indent, expected) => {
    // The item's indent is added to that of each pasted list block: a bullet at 1 lands at 3 in an
    // item at 2. The paragraph and the bullet also take the item's type, a numbered item keeps its
    // own, and a divider gets neither type nor indent.
    const item: EditorBlock = { ...paragraph('here', ''), type, properties: { indent } };
    const bullet: EditorBlock = { ...paragraph('b', ''), type: 'bulleted-list', properties: { indent: 1 } };
    const others = ['numbered-list', 'divider'].map((other) => ({ id: other, type: other }));
    const items = continueList(item, [paragraph('a', ''), bullet, ...others]);
    // `filter(Boolean)` drops a missing indent as well as 0, so either prints as the bare type.
    expect(items.map((block) => [block.type, block.properties?.indent].filter(Boolean).join('+'))).toEqual(expected);
  });
});

describe('copied blocks', () => {
  it('survive the clipboard, foreign data does not', () => {
    const blocks = [paragraph('a', 'x')];
    expect(parseBlockClipboardJson(serializeBlockClipboard(blocks))).toEqual(blocks);
    expect(parseBlockClipboardJson('{"source":"talvomindra.blocks","version":"1","blocks":[]}')).toEqual([]);
    // Text that is no JSON has to give an empty list; an exception from parsing would fail the
    // test.
    expect(parseBlockClipboardJson('<p>')).toEqual([]);
  });

  it('keep the text they are pasted into', () => {
    // Gives undefined for a block without children, which is how a divider shows up in the
    // expected lists below.
    const texts = (blocks: EditorBlock[]) =>
      blocks.map((block) => (block.children as Array<{ text: string }> | undefined)?.map((run) => run.text).join(''));
    const current = paragraph('here', 'abcd');
    // The selection from 1 to 2 covers `b`. What is left of `abcd` is divided: `a` joins the first
    // pasted block and `cd` the last one.
    const two = pasteBlocksIntoText(current, [paragraph('x', '1'), paragraph('y', '2')], 1, 2);
    expect(texts(two)).toEqual(['a1', '2cd']);
    expect(two[0]?.id).toBe('here');
    const heading = { ...current, type: 'heading-1' };
    const todo = { ...paragraph('x', '1'), type: 'to_do' };
    // The line pasted into keeps its type, so the first block is still a heading although a to-do
    // was copied. The second block brings its own type.
    const section = pasteBlocksIntoText(heading, [todo, paragraph('y', '2')], 1, 2);
    expect(section.map(({ type }) => type)).toEqual(['heading-1', 'paragraph']);
    // A divider has no text that could take in the two halves, so they become lines of their own
    // on either side of it.
    const rule = pasteBlocksIntoText(current, [{ id: 'x', type: 'divider' }], 2, 2);
    expect(texts(rule)).toEqual(['ab', undefined, 'cd']);
    const callout = pasteBlocksIntoText(
      { ...current, type: 'callout' },
      [paragraph('x', '1'), { id: 'd', type: 'database' }],
      4,
      4,
    );
    // `toMatchObject` permits more keys in each block but not more blocks. The caret stood at the
    // end of the text, so this also rules out an empty line after the database.
    expect(callout).toMatchObject([
      { id: 'here', type: 'callout' },
      { id: 'd', type: 'database' },
    ]);
    expect(texts(callout)[0]).toBe('abcd1');
  });

  // Each row has the rest of the test's name, the text of the line, the copied block and the
  // expected `type: text`. The three cases differ in whose type wins: the line's if it has words,
  // the copied block's if the line is empty or if the block holds more than its words.
  it.each<[string, string, EditorBlock, string]>([
    ['its words to a text', 'ab', { ...paragraph('x', '1'), type: 'to_do' }, 'paragraph: a1b'],
    ['its type to an empty line', '', { ...paragraph('x', '1'), type: 'to_do' }, 'to_do: 1'],
    ['itself where it holds more', 'ab', { ...paragraph('x', '1'), type: 'toggle', content: 'in' }, 'toggle: a1b'],
  ])('that are pasted alone give %s', (_what, text, copied, expected) => {
    // The middle of the text: 1 in `ab`, and 0 in an empty line.
    const caret = text.length / 2;
    const [block, ...others] = pasteBlocksIntoText(paragraph('here', text), [copied], caret, caret);
    expect(`${block?.type}: ${block && getBlockPlainText(block)}`).toBe(expected);
    // Whichever type wins, the id stays that of the line, and no second block appears.
    expect([block?.id, others]).toEqual(['here', []]);
  });

  // Each row has a place, the caret and the expected blocks. At either end of `ab` the heading
  // stays whole. At 1 it is divided, and the part below the pasted blocks becomes a paragraph
  // instead of a second heading.
  it.each([
    ['above', 0, ['to_do: 1', 'quote: 2', 'heading-1: ab']],
    ['between its two parts', 1, ['heading-1: a', 'to_do: 1', 'quote: 2', 'paragraph: b']],
    ['below', 2, ['heading-1: ab', 'to_do: 1', 'quote: 2']],
  ])('stay what they are beside a line: %s', (_where, caret, expected) => {
    const current = { ...paragraph('here', 'ab'), type: 'heading-1' };
    const whole = [
      { ...paragraph('x', '1'), type: 'to_do' },
      { ...paragraph('y', '2'), type: 'quote' },
    ];
    // Unlike `pasteBlocksIntoText`, this joins no words: the to-do and the quote keep their types
    // and texts even with the caret inside the line.
    const blocks = pasteBlocksBeside(current, whole, caret, caret);
    expect(blocks.map((block) => `${block.type}: ${getBlockPlainText(block)}`)).toEqual(expected);
  });

  it('are readable markup for other programs', () => {
    const heading: EditorBlock = {
      id: 'h',
      type: 'heading-1',
      children: [
        { text: 'a<b', bold: true },
        { text: 'link', href: 'https://a.example', textColor: { kind: 'preset', id: 'blue' } },
        { text: '!', href: 'javascript:alert(1)' },
        { text: ' www.b.example' },
      ],
    };
    expect(blocksToClipboardHtml([heading])).toBe(
      '<h1 data-talvomindra-block-type="heading-1"><strong>a&lt;b</strong>' +
        '<a href="https://a.example" data-talvomindra-text-color="preset:blue">link</a>! ' +
        '<a href="https://www.b.example">www.b.example</a></h1>',
    );
  });
});

describe('blocks for other programs', () => {
  // The id is made from type and text, and `more` may override it. `children` is set last, so
  // children given in `more` would be lost. An empty text adds no run, which is why the file row
  // below sets its single empty run afterwards.
  const block = (
    type: string,
    text: string,
    more: Partial<EditorBlock> = {},
    ...inside: EditorBlock[]
  ): EditorBlock => ({
    ...{ id: `${type} ${text}`, type, ...more },
    children: [...(text ? [{ text }] : []), ...inside],
  });
  // The address is relative, so the markup row for it has to show the origin put before it.
  const mention = { text: '@Plan', href: '/files/editor/p', page_id: 'p' };
  const image = { id: 'i', type: 'image', url: 'https://a.example/a.png' };

  // Each row has a name, the blocks, the expected plain text and the expected markup. In plain
  // text an empty line parts the outer blocks, and what a block holds is indented by two spaces.
  // Numbering goes on past held blocks, so `d` is 2. An item that is merely indented, like `e`, is
  // nested in the item before it in the markup. The table's first row equals its headers and is
  // written once. Code keeps its leading spaces and loses its last line break.
  it.each<[string, EditorBlock[], string, string]>([
    [
      'the text of a toggle, and blocks in it',
      [block('toggle', 'T', { content: 'one  <b>two</b><div>three</div><script>4</script>' }, block('quote', 'in'))],
      'T\n  one  two\n\n  three\n  in',
      '<p>T</p><div style="white-space: pre-wrap">one  <b>two</b><div>three</div></div><p>in</p>',
    ],
    [
      'lists, nested and indented',
      [
        block('numbered-list', 'a', {}, block('bulleted-list', 'b'), block('paragraph', 'c')),
        block('numbered-list', 'd'),
        block('bulleted-list', 'e', { properties: { indent: 1 } }),
        block('paragraph', 'f'),
      ],
      '1. a\n  - b\n  c\n\n2. d\n\n  - e\n\nf',
      '<ol><li>a<ul><li>b</li></ul><p>c</p></li><li>d<ul><li>e</li></ul></li></ol><p>f</p>',
    ],
    [
      'the ticks of to-dos',
      [block('to_do', 'a', { properties: { checked: true } }), block('to_do', 'b')],
      '- [x] a\n\n- [ ] b',
      '<p>☑ a</p><p>☐ b</p>',
    ],
    [
      'columns, and a callout with an image',
      [
        block('column_list', '', {}, block('column', '', {}, block('paragraph', 'a'))),
        block('callout', 'b', { properties: { media: [image] } }, block('paragraph', 'c')),
      ],
      'a\n\nb\n  https://a.example/a.png\n  c',
      '<p>a</p><p>b</p><figure><img src="https://a.example/a.png" alt="" /></figure><p>c</p>',
    ],
    [
      'a table whose first row repeats its headers, and a line',
      [
        {
          id: 't',
          type: 'table',
          headers: ['A', 'B'],
          rows: [
            ['A', 'B'],
            ['1\n2', '<'],
          ],
        },
        { id: 'd', type: 'divider' },
      ],
      'A\tB\n1 2\t<\n\ndivider',
      '<table><tr><td>A</td><td>B</td></tr><tr><td>1<br />2</td><td>&lt;</td></tr></table><hr />',
    ],
    [
      'the address of a bookmark, the description of a file, the indentation of code',
      [
        block('bookmark', '', { properties: { title: 'Site', url: 'https://a.example' } }),
        { ...block('file', '', { url: '/a.pdf', description: 'Signed' }), children: [{ text: '' }] },
        block('code', '  if a:\n    b\n'),
      ],
      'Site\nhttps://a.example\n\n/a.pdf\nSigned\n\n  if a:\n    b',
      '<p>Site<br />https://a.example</p><p>/a.pdf<br />Signed</p><pre>  if a:<br />    b</pre>',
    ],
    [
      'a mention, with an address that leads to the page from anywhere',
      [{ id: 'm', type: 'paragraph', children: [mention] }],
      '@Plan',
      `<p><a href="${window.location.origin}/files/editor/p">@Plan</a></p>`,
    ],
  ])('keep %s', (_name, blocks, text, markup) => {
    expect(blocksToClipboardText(blocks)).toBe(text);
    // The data attributes are meant for pasting back into the editor, and the heading test above
    // compares them. Without them the rows show what another program reads.
    expect(blocksToClipboardHtml(blocks).replace(/ data-talvomindra-[a-z-]+="[^"]*"/g, '')).toBe(markup);
  });

  it('bring no marks of a list into the text of another block, and all of its spaces', () => {
    const done = block('to_do', 'a', { properties: { checked: true } }, block('bulleted-list', 'b'));
    // Neither the tick, the bullet, the number nor the indentation appears, and the held item gets
    // a line of its own. The spaces around `c` belong to the text and stay.
    expect(blocksToLines([done, block('numbered-list', ' c ')])).toBe('a\nb\n c ');
  });
});

describe('markup carries no script', () => {
  // Combines an event handler, a script address, a style and a script element with a plain `<b>`,
  // so that the tests also see what has to remain.
  const attack =
    '<img src=x onerror=alert(1)><a href="javascript:alert(1)" style="x">a</a><script>alert(1)</script><b>b</b>';

  it('in a text body, a code field or a pasted block', () => {
    // The link stays as an element but loses both attributes. The script goes together with its
    // text, while `b` is an allowed tag.
    expect(filterBodyMarkup(attack)).toBe('<a>a</a><b>b</b>');
    // A code field allows fewer tags: `a` and `b` leave their words behind, and the line break
    // loses its class. Escaped characters must stay escaped, or code that shows a tag would turn
    // into one.
    expect(filterCodeMarkup(`${attack}<br class="x">&lt;i&gt;`)).toBe('ab<br>&lt;i&gt;');
    // The toggle lies inside another block, so this passes only if the cleaning goes down into
    // children.
    const toggle = sanitizePastedBlock({
      id: 'a',
      type: 'synced_block',
      children: [{ id: 't', type: 'toggle', content: attack }],
    });
    expect(toggle.children).toMatchObject([{ content: '<a>a</a><b>b</b>' }]);
  });

  it('in displayed text', () => {
    // Each run tries another way out of its place: a tag as text, a scheme hidden by a space and
    // capitals, and quotes that would end an attribute in the address, the page id and the color.
    const html = richTextToDisplayHtml([
      { text: '<script>', bold: true },
      { text: 'x', href: ' JavaScript:alert(1)' },
      { text: 'y', href: '/a"onclick="alert(1)' },
      { text: 'z', page_id: '"><img src=x>', href: '/files/editor/z', textColor: { kind: 'custom', hex: 'red"' } },
    ]);
    const host = document.createElement('div');
    // The markup is parsed and its elements are examined, since what counts is what the browser
    // makes of it and not how it is spelled.
    host.innerHTML = html;
    expect(host.textContent).toBe('<script>xyz');
    expect(host.querySelectorAll('script, img, [onclick]')).toHaveLength(0);
    // `x` lost its link but not its word, as the text above shows. `y` stays a link, because its
    // address begins with a slash and the quote in it is part of the address.
    expect(Array.from(host.querySelectorAll('a'), (link) => link.textContent)).toEqual(['y', 'z']);
  });
});

describe('what a block holds besides its text', () => {
  const inside = paragraph('in', 'inside');
  const image = { id: 'i', type: 'image', url: '/a.png' };
  // Each row has a name, the block, the type it turns into and the texts that must be left beside
  // it. In a toggle's body a line break and a `<div>` each begin a new block. A divider can show
  // no text, so `x` stays as a block that still holds `inside`; with an empty text there is
  // nothing to hold it, and `inside` stands alone. A toggle that stays a toggle keeps its body, so
  // nothing is left over.
  it.each<[string, EditorBlock, string, string[]]>([
    [
      'the body of a toggle',
      { ...paragraph('a', 'x'), type: 'toggle', content: 'one\ntwo<div>three</div>' },
      'paragraph',
      ['one', 'two', 'three'],
    ],
    [
      'the images of a callout',
      { ...paragraph('a', 'x'), type: 'callout', properties: { media: [image] } },
      'quote',
      ['/a.png'],
    ],
    [
      'a text with the blocks in it',
      { ...paragraph('a', 'x'), children: [{ text: 'x' }, inside] },
      'divider',
      ['x\ninside'],
    ],
    [
      'blocks without a text over them',
      { ...paragraph('a', ''), children: [{ text: '' }, inside] },
      'image',
      ['inside'],
    ],
    ['nothing of the same type', { ...paragraph('a', 'x'), type: 'toggle', content: 'one' }, 'toggle', []],
  ])('stays when its type changes: %s', (_name, block, type, expected) => {
    // Compares texts alone, in order; which types and ids the blocks get is left open here.
    expect(contentBeside(block, type).map(getBlockPlainText)).toEqual(expected);
  });
});
