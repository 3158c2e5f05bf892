/*
 * Merges two versions of a text made from a common one, and moves carets through texts changed
 * from outside. Most versions are plain strings that read splits at stars into spans, dropping
 * empty pieces, so a merge and its expected result compare in one form.
 */
import { describe, expect, it } from 'vitest';
import { mergeText, shiftOffset } from './mergeText';

/** What stands between stars is bold. */
const read = (marked: string) =>
  marked.split('*').flatMap((text, at) => (text === '' ? [] : { text, ...(at % 2 === 1 && { bold: true }) }));

describe('two versions of the text "Milk and tea"', () => {
  // mergeText assumes by default that theirs may hold our earlier save, so the "p" of "teap"
  // counts as the start of our "pots" and is not written twice.
  it.each([
    ['at different places', 'Milk and tea, 2', 'Oat Milk and tea', 'Oat Milk and tea, 2'],
    ['at the same place', 'Milk and tea 😀', 'Milk and tea, 😁', 'Milk and tea 😀, 😁'],
    ['behind a word that the other goes on with', 'Milk and tea now', 'Milk and teapot', 'Milk and teapot now'],
    ['behind what the other deleted', 'Milk and tea!', 'Milk', 'Milk!'],
    ['inside what the other deleted', 'Milk', 'Milk and, tea', 'Milk,'],
    ['by deleting, both', 'Milk tea', 'tea', 'tea'],
    ['with marks', 'Milk and tea, 2', '*Milk* and tea', '*Milk* and tea, 2'],
    ['in a word that the other marked', 'Mi-lk and tea', '*Milk* and tea', '*Mi*-*lk* and tea'],
    ['beside a word that the other wrote anew', 'Oat Milk and tea', 'Soy Milk with tea', 'Oat Soy Milk with tea'],
    ['on from our own earlier save', 'Milk and teapots', 'Milk and teap', 'Milk and teapots'],
    ['into our own earlier save', 'Milk and tea, no sugar', 'Milk and tea, sugar', 'Milk and tea, no sugar'],
    ['around the other', 'Oat Milk and tea, 2', 'Milk and green tea', 'Oat Milk and green tea, 2'],
    ['over the same word', 'Milk or tea', 'Milk with tea', null],
  ])('written %s', (_how, ours, theirs, merged) => {
    // Null passes through unread: both sides replace "and", so there is no merged text.
    expect(mergeText(read('Milk and tea'), read(ours), read(theirs))).toEqual(merged && read(merged));
  });
});

// Only edits that start before the caret move it: "Oat " at 0 takes 4 to 8, while ", 2" at 4
// leaves it there.
it.each([
  ['Oat Milk tea', 8],
  ['Milk, 2 tea', 4],
  ['k tea', 1],
  ['Ma', 2],
])('a caret behind the milk of "Milk tea" keeps its place in "%s"', (after, offset) => {
  expect(shiftOffset(4, 'Milk tea', after)).toBe(offset);
});

it('an address that both have corrected leads where it says, and a link under other words stays', () => {
  const addressTo = (room: string) => {
    // Text and href are one string here, so the merged href has to follow the merged text.
    const address = `https://a.example/${room}`;
    return [
      { text: 'See ' },
      { text: address, href: address },
      { text: ' or ' },
      { text: 'it', href: 'https://b.example' },
    ];
  };
  expect(mergeText(addressTo('room/12'), addressTo('room/34'), addressTo('flat/12'))).toEqual(addressTo('flat/34'));
});

// The insertion must count as "an " at 5, which moves the caret from 7 to 10; as " an" at 7 it
// would leave it.
it('a caret within a word stays there when others write one before it that begins alike', () => {
  expect(shiftOffset('Milk an'.length, 'Milk and tea', 'Milk an and tea')).toBe('Milk an an'.length);
});

it('keeps words and caret in a long text that was written in at several places', () => {
  const [start, middle, end] = ['a', 'b', 'c'].map((letter) =>
    Array.from({ length: 200 }, (_, at) => letter + at).join(' '),
  );
  const ours = `Oh, ${start}, ${middle}, ${end}!`;
  const merged = mergeText(read(`${start}, ${middle}, ${end}`), read(ours), read(`${start}, ${middle}; ${end}`));
  expect(merged).toEqual(read(`Oh, ${start}, ${middle}; ${end}!`));
  // Only "Oh, " stands before this caret, hence the 4; the "!" comes after it.
  const caret = `${start}, ${middle}`.length;
  expect(shiftOffset(caret, `${start}, ${middle}, ${end}`, ours)).toBe(caret + 4);
});
