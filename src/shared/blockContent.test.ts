/*
 * Pins down how stored page content of many shapes is read into editor blocks and written back.
 * The cases cover values that hold no blocks, text that only resembles JSON, block forms from
 * older or foreign sources, and images whose address has to be found in nearby text. Reading may
 * fill in a missing image address, whereas saving can be told not to.
 */
import { describe, expect, it } from 'vitest';
import {
  isBlockContentEmpty,
  normalizeBlockContent,
  normalizeStoredBlock,
  serializeBlockContent,
} from './blockContent';

it('counts a page with only a file in it as written in', () => {
  const empty = { id: 'f', type: 'file', url: '', properties: {}, children: [{ text: '' }] };
  expect(isBlockContentEmpty([empty])).toBe(true);
  expect(isBlockContentEmpty([{ ...empty, url: '/files/plan.pdf' }])).toBe(false);
});

describe('normalizeBlockContent', () => {
  it.each([
    ['a JSON object', '{}'],
    ['an empty list with blanks around it', '  [] '],
    ['empty text', ''],
    ['null', null],
    ['a number', 3],
  ])('reads %s as no blocks', (_name, value) => {
    expect(normalizeBlockContent(value)).toEqual([]);
  });

  // The opening bracket makes the text look like a JSON list, yet it does not parse. The words
  // must survive, trimmed, under a newly generated id.
  it('keeps text that is not JSON as one paragraph', () => {
    expect(normalizeBlockContent(' [draft ')).toEqual([
      { id: expect.any(String), type: 'paragraph', children: [{ text: '[draft' }] },
    ]);
  });

  // Each row names only the fields that matter, since `toMatchObject` ignores the rest. The
  // "constructor" row guards against looking types up in a plain object, where inherited members
  // would be found.
  it.each([
    [
      'an old heading with plain text',
      { type: 'h2', text: 'Plan' },
      { type: 'heading-2', children: [{ text: 'Plan' }] },
    ],
    ['a heading with a level in attrs', { type: 'heading', attrs: { level: 5 } }, { type: 'heading-2' }],
    ['a heading with a level in properties', { type: 'heading', properties: { level: 1 } }, { type: 'heading-1' }],
    [
      'a foreign content tree',
      { type: 'listitem', content: [{ content: [{ text: 'a' }, { text: 'b' }] }, { text: 'c' }] },
      { type: 'bulleted-list', children: [{ text: 'abc' }] },
    ],
    ['an unknown type', { type: 'callout', emoji: '!' }, { type: 'callout', emoji: '!' }],
    ['a capitalised type', { type: 'Paragraph' }, { type: 'Paragraph' }],
    ['a type named like an object member', { type: 'constructor' }, { type: 'constructor' }],
    ['an image source', { type: 'image', src: ' https://a.example/x.png ' }, { url: 'https://a.example/x.png' }],
  ])('reads %s', (_name, stored, expected) => {
    // The empty id is put in last, so every row also checks that a block without a usable id
    // receives one.
    const block = normalizeStoredBlock({ ...stored, id: '' });
    expect(block).toMatchObject(expected);
    expect(block.id).not.toBe('');
    for (const key of ['attrs', 'src', 'text']) expect(block).not.toHaveProperty(key);
  });

  it('gives an imported image the address in the next two blocks, and leaves images alone when saving', () => {
    const image = { id: 'i', type: 'image' };
    const link = { id: 'p', type: 'paragraph', children: [{ text: 'see (https://a.example/x.png)' }] };
    const other = { id: 'o', type: 'paragraph', children: [{ text: 'words' }] };
    const url = (...blocks: unknown[]) => normalizeBlockContent(blocks)[0]?.url;
    expect(url(image, link)).toBe('https://a.example/x.png');
    expect(url(image, image, image)).toBeUndefined();
    // The address stands three blocks after the image, one beyond the reach of the search.
    expect(url(image, other, other, link)).toBeUndefined();
    // The same pair gained an address when read above, so an unchanged image here shows that the
    // option switches the search off.
    expect(JSON.parse(serializeBlockContent([image, link], { recoverImages: false }))[0]).toEqual(image);
  });
});
