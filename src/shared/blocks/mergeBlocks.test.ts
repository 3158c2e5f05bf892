/*
 * Checks the three-way merge of pages: an earlier version, ours and theirs go in, and one list of
 * blocks comes out. Most cases are table rows in a short notation, which `read` turns into
 * paragraphs and `write` turns back into a string, so that a row shows ids, texts and order at
 * once. Synced blocks, toggles, columns and dividers do not fit that notation and are built by
 * small helpers, then compared as plain text or as whole blocks. The last case covers
 * `withKnownIds`, which gives blocks read without ids the ids they were known by.
 */
import { describe, expect, it } from 'vitest';
import { readParagraphs as read } from '../../editor/testing/paragraphs';
import type { EditorBlock } from '../records';
import { mergeBlocks, withKnownIds } from './mergeBlocks';
import { getBlockPlainText } from './plainText';

/**
 * The reverse of `read`: a block whose text equals its id is written as the id alone, any other as
 * `id:text`. An emptied block becomes `a:`, so it stays distinct from an untouched `a`.
 */
const write = (blocks: EditorBlock[]) =>
  blocks
    .map(({ id, children }) => {
      const text = children?.map((run) => run.text).join('');
      return text === id ? id : `${id}:${text}`;
    })
    .join(' ');

describe('two versions of a page', () => {
  // Each row holds the earlier version, ours, theirs and the expected result. Where both rewrote
  // the same words, ours stay: `a:ours` against `a:theirs` gives `a:ours`. New blocks of both
  // sides at one place stand with ours first: `x a b` and `y a b` give `x y a b`, as `x` has no
  // placed block before it and goes to the top.
  it.each([
    ['nothing happened here', 'a b c', 'a b c', 'a b:2 new c', 'a b:2 new c'],
    ['nothing happened there', 'a b c', 'c a:1 new', 'a b c', 'c a:1 new'],
    ['different blocks were written in', 'a b c', 'a:1 b c', 'a b c:3', 'a:1 b c:3'],
    ['the same block was rewritten', 'a b', 'a:ours b', 'a:theirs b', 'a:ours b'],
    ['the same block was added to', 'a b', 'a:a-ours b', 'a:theirs-a b', 'a:theirs-a-ours b'],
    [
      'a removal here joined texts that were added to',
      'a:three b:four',
      'a:four',
      'a:three-more b:four',
      'a:-morefour',
    ],
    [
      'a line was removed with its break there, and rewritten here',
      'a:three-4 b:four',
      'a:three-5 b:four',
      'a:four',
      'a:three-5four',
    ],
    [
      'a line was shortened and joined there, and written in here',
      'a:three-four b:five',
      'a:three-four b:five-6',
      'a:threefive',
      'a:threefive-6',
    ],
    ['the same lines were joined, and shortened here', 'a:1 b:one-two', 'a:1one-', 'a:1one-two', 'a:1one-'],
    ['both added blocks', 'a b', 'a x b', 'a b y', 'a x b y'],
    ['both added blocks at the same place', 'a b', 'x a b', 'y a b', 'x y a b'],
    ['blocks were removed on both sides', 'a b c d', 'a c d', 'a b d', 'a d'],
    ['a changed block was removed there', 'a b c', 'a b:2 c', 'a c', 'a b:2 c'],
    ['a changed block was removed here', 'a b c', 'a c', 'a b:2 c', 'a b:2 c'],
    ['blocks were moved here, and added there', 'a b c', 'c a b', 'a x b c', 'c a x b'],
    ['blocks were moved there, and added here', 'a b c', 'a b x c', 'c a b', 'c a b x'],
    // The rows of new blocks are stored before the page that says where they stand.
    ['our own new block comes back at the end', 'a b', 'a x b', 'a b x', 'a x b'],
    ['a line was joined there, and written in here', 'a b c', 'a b:b-more c', 'a:ab c', 'a:ab-more c'],
    ['a line was joined here, and written in there', 'a b c', 'a:a-b c', 'a b:b2 c', 'a:a-b2 c'],
    [
      'a line was split there, and written in here',
      'ab:three-four',
      'ab:three-four-five',
      'ab:three- x:four',
      'ab:three- x:four-five',
    ],
    [
      'a line was split here, and written in there',
      'a:three-four',
      'a:three- x:four',
      'a:two-three-four-five',
      'a:two-three- x:four-five',
    ],
    [
      'a line was split and written on here, and written in there',
      'a:three-four',
      'a:three-more x:four',
      'a:three-four-five',
      'a:three-more x:four-five',
    ],
    [
      'a line was split by an empty one here, and written in there',
      'a:three-four',
      'a:three- y: x:four',
      'a:three-four-five',
      'a:three- y: x:four-five',
    ],
    [
      'a line was split by a written one there, and written in here',
      'a:three-four',
      'a:three-four-five',
      'a:three- y:new x:four',
      'a:three- y:new x:four-five',
    ],
    [
      'a line was joined and written on here, and written in there',
      'a:three b:four',
      'a:two-threefour',
      'a:three b:four-five',
      'a:two-threefour-five',
    ],
    ['two lines were joined to one here, and written in there', 'a b c:3', 'a:ab3', 'a b c:3-4', 'a:ab3-4'],
    [
      'a line was joined to the rest of a split one',
      'a:onetwo b:3',
      'a:onetwo b:3-4',
      'a:one x:two3',
      'a:one x:two3-4',
    ],
    ['a line was joined there, and put below an empty one here', 'a b:2', 'a x: b:2-3', 'a:a2', 'a x:2-3'],
    ['a line was joined and split again there', 'a:one b:two', 'a:one b:two-3', 'a:one x:new-two', 'a:one x:new-two-3'],
    ['a first line got another name there', 'a:one', 'a:one-two', 'x:one', 'x:one-two'],
    [
      'lines were joined and split at other places there',
      'a:one-two b:three',
      'a:one-two b:three-4-5',
      'a:one x:-t y:newwothree',
      'a:one x:-t y:newwothree-4-5',
    ],
    [
      'lines were joined and split at other places here',
      'a:one-two b:three',
      'a:one x:-t y:newwothree',
      'a:one-two b:three-4-5',
      'a:one x:-t y:newwothree-4-5',
    ],
    [
      'several lines were pasted into one that was written in',
      'a:one-two',
      'a:one-5 x:6 y:7-two',
      'a:one-two-8',
      'a:one-5 x:6 y:7-two-8',
    ],
    ['neighbors were joined on both sides', 'a b c d', 'a b:bc-1 d:2-d', 'a:ab c:cd-3', 'a:abc-1 2-d-3'],
    ['a line was split twice, once on each side', 'a:123456', 'a:12 x:3-456', 'a:1234 y:56-7', 'a:12 x:3-4 y:56-7'],
    ['the same lines were joined, and both wrote on', 'a:1 b:two c:3', 'a:1two3-4', 'a:1two-x3', 'a:1two-x3-4'],
    ['a line was begun there after one that was written in here', 'a b', 'a:a-more b', 'a x b', 'a:a-more x b'],
    ['two lines with one id were joined there', 'a b b c', 'a b b c:3', 'a:abb c', 'a:abb c:3'],
    ['everything was replaced there', 'a', 'a', 'b c', 'b c'],
  ])('are laid together when %s', (_when, common, ours, theirs, merged) => {
    // Sides are not interchangeable, so the argument order matters. When our new `x` comes back as
    // `a b x`, it is first added to the earlier version, after `b`; then ours, `a x b`, counts as
    // the side that moved blocks, and its order is used for all three.
    expect(write(mergeBlocks(read(common), read(ours), read(theirs)))).toBe(merged);
  });

  // Here both sides have a line that the earlier version lacks. It joins the earlier version with
  // the text both agree on: in the second row `b` enters as `one`, so that word counts as old text
  // and not as two separate additions. The empty `c`, which only the other side has, is still
  // taken over.
  it.each([
    ['other words', 'b:one', 'a:two b:one', 'b: a:one', 'a:twoone b:'],
    ['the same words', 'a:one', 'a: b:one', 'a: c: b:one', 'a: c: b:one'],
  ])('keep each word once when both brought a line back with %s', (_what, common, ours, theirs, merged) => {
    expect(write(mergeBlocks(read(common), read(ours), read(theirs), false))).toBe(merged);
  });

  // Unlike on a plain page, a line that both sides rewrote stands in a synced block twice, ours
  // first. Their version is added only if our line does not contain it: `typed-on` contains
  // `typed`, so our own earlier save adds no second line.
  it.each([
    ['different lines were written in', 'a:1 b', 'a b:2 c', '1 2 c'],
    ['the same line was rewritten', 'a:ours b', 'a:theirs b', 'ours theirs b'],
    ['the same line was added to', 'a:a-ours b', 'a:theirs-a b', 'theirs-a-ours b'],
    ['our own earlier save comes back', 'a:typed-on b', 'a:typed b', 'typed-on b'],
  ])('lose no text of a synced block when %s', (_when, ours, theirs, merged) => {
    const synced = (lines: string) => [{ id: 'synced', type: 'synced_block', children: read(lines) }];
    // Only texts are compared, because a line added from the other side gets a fresh id. The lines
    // of a synced block are joined by line breaks in its plain text.
    expect(mergeBlocks(synced('a b'), synced(ours), synced(theirs)).map(getBlockPlainText)).toEqual([
      merged.replaceAll(' ', '\n'),
    ]);
  });

  it.each([
    ['additions', ['line', 'line c0.', 'line c0. c1.', 'line c0. c1. c2.']],
    ['deletions', ['line keepme dropme', 'line keepme', 'line keepme c1', 'line keepme c1 c2']],
  ])('take %s of the other side only once while a synced line is written in', (_what, versions) => {
    const synced = (text: string) => [
      { id: 's', type: 'synced_block', children: [{ id: 'a', type: 'paragraph', children: [{ text }] }] },
    ];
    // Our line starts with `A0. `, which the other side never has. It stands for words typed here
    // that are not stored yet, and must survive each round.
    let ours = synced(`A0. ${versions[0]}`);
    for (const [at, stored] of versions.entries()) {
      // The version stored last becomes the earlier one of the next merge, while `ours` carries on
      // the previous result. So each round brings in one change only: from `line c0.` to `line c0.
      // c1.` just ` c1.` is new. The first version has nothing before it and is only checked.
      if (at > 0) ours = mergeBlocks(synced(versions[at - 1] ?? ''), ours, synced(stored)) as typeof ours;
      expect(ours.map(getBlockPlainText)).toEqual([`A0. ${stored}`]);
    }
  });

  it('write the words of the other side once into a synced line that is split here', () => {
    const synced = (...lines: string[]) => [
      {
        id: 's',
        type: 'synced_block',
        children: lines.map((text, at) => ({ id: `${at}`, type: 'paragraph', children: [{ text }] })),
      },
    ];
    // Line `0` keeps its id and loses ` two` to the new line `1`. The other side's ` three` was
    // added to the unsplit line, so it has to follow ` two` into line `1`, and must not appear in
    // line `0` or in a line of its own.
    const merged = mergeBlocks(synced('one two'), synced('one', ' two'), synced('one two three'));
    expect(merged).toEqual(synced('one', ' two three'));
  });

  it('bring back no deleted line of a synced block, and leave one to write in', () => {
    const synced = (lines: string) => [{ id: 'synced', type: 'synced_block', children: read(lines) }];
    // Each side removed the line that the other left unchanged, so neither `a` nor `b` is kept and
    // the merged list of lines is empty.
    const [merged] = mergeBlocks(synced('a b'), synced('a'), synced('b'));
    // The block must still hold exactly one empty paragraph. Its id is not known beforehand, so
    // only the type and the text are matched.
    expect(merged?.children).toMatchObject([{ type: 'paragraph', children: [{ text: '' }] }]);
  });

  const code = (text: string) => [{ id: 'c', type: 'code', children: [{ text }] }];
  // The heading of a toggle is in `children` and its body is markup in `content`, so the two are
  // merged as separate texts.
  const toggle = (text: string, content: string) => [{ id: 't', type: 'toggle', content, children: [{ text }] }];
  // Columns get their position as id, so the same column is found in all three versions and its
  // lines are merged inside it.
  const columns = (...lines: string[]) => [
    {
      id: 'l',
      type: 'column_list',
      children: lines.map((line, at) => ({ id: `${at}`, type: 'column', children: read(line) })),
    },
  ];

  const rule = { id: 'r', type: 'divider' };

  // Whole blocks are compared here, as `write` would not show types, properties, toggle bodies or
  // nested lines. In the row with the removed line, `b` differs there only by an empty
  // `properties`; a removed block comes back only if its text was changed, so it stays away.
  it.each<[string, EditorBlock[], EditorBlock[], EditorBlock[], EditorBlock[]]>([
    [
      'a line that got a divider',
      read('a:one-two'),
      [...read('a:one'), rule, ...read('x:-two')],
      read('a:one-two-3'),
      [...read('a:one'), rule, ...read('x:-two-3')],
    ],
    [
      'a line whose place and id a divider took',
      read('a:one'),
      [{ ...rule, id: 'a' }, ...read('x:one')],
      read('a:one-two'),
      [{ ...rule, id: 'a' }, ...read('x:one-two')],
    ],
    [
      'lines that were joined after the divider between them was removed',
      [...read('a:one'), rule, ...read('b:two')],
      read('a:onetwo'),
      [...read('a:one'), rule, ...read('b:two-3')],
      read('a:onetwo-3'),
    ],
    [
      'a line above one that was removed',
      read('a b'),
      read('a:a2'),
      [...read('a x'), ...read('b').map((block) => ({ ...block, properties: {} }))],
      read('a:a2 x'),
    ],
    ['columns', columns('a', 'b'), columns('a x', 'b'), columns('a:2', 'b:2'), columns('a:2 x', 'b:2')],
    ['code with escaped characters', code('&lt;&gt;'), code('&gt;'), code('&lt;x&gt;'), code('x&gt;')],
    ['code at two ends', code('if (a) b'), code('if (a) b;'), code('else if (a) b'), code('else if (a) b;')],
    [
      'the body of a toggle',
      toggle('a', '<ul><li>Tea</li></ul>'),
      toggle('a', '<ul><li>Tea</li><li>Milk</li></ul>'),
      toggle('a', '<ul><li>Green tea</li></ul>'),
      toggle('a', '<ul><li>Green tea</li><li>Milk</li></ul>'),
    ],
    ['a toggle', toggle('a', ''), toggle('a', 'body'), toggle('a line', ''), toggle('a line', 'body')],
  ])('lose nothing that was written in %s', (_where, common, ours, theirs, merged) => {
    expect(mergeBlocks(common, ours, theirs)).toEqual(merged);
  });

  it('keep the tick of one side and the words of the other in a synced to-do', () => {
    const synced = (text: string, checked: boolean) => [
      {
        id: 's',
        type: 'synced_block',
        children: [{ id: 'a', type: 'to_do', properties: { checked }, children: [{ text }] }],
      },
    ];
    // Properties are merged field by field: `checked` is unchanged here, so the stored `true` is
    // taken, while the text comes from our side. Neither change may undo the other or double the
    // line.
    expect(mergeBlocks(synced('Milk', false), synced('Milk, 2', false), synced('Milk', true))).toEqual(
      synced('Milk, 2', true),
    );
  });

  it('keeps the very same blocks where nothing is new', () => {
    const ours = read('a b');
    // An empty `properties` must not count as a change. If it did, ours would equal the earlier
    // version but not theirs, and the stored object would be returned in place of ours, which the
    // identity check below would notice.
    const theirs = read('a b').map((block) => ({ ...block, properties: {} }));
    expect(mergeBlocks(read('a b'), ours, theirs).every((block, at) => block === ours[at])).toBe(true);
  });

  it('knows blocks again that are stored without ids, and takes no other block for one of them', () => {
    const known = read('a:same b:same c:other d:line');
    const stored = read('1:same 2:same 3:new c:other e:line');
    // Only the first three blocks lack an id in the stored text; `c` and `e` have theirs there.
    const content = JSON.stringify([...read('same same new').map(({ id, ...block }) => block), ...stored.slice(3)]);
    // The two `same` lines take `a` and `b` in order, each id being used once. `new` matches
    // nothing and keeps `3`. `e` reads like the missing `d`, but its id is stored, so it is
    // another block and keeps it.
    expect(write(withKnownIds(stored, known, content))).toBe('a:same b:same 3:new c:other e:line');
  });
});
