/*
 * Checks how text is broken into lines and put in visual order, using a measure that counts every
 * code unit as one, so a width is simply a number of characters. Each case goes through `linesOf`,
 * which turns its capitals into Hebrew, breaks the text and turns the result back into readable
 * strings. The last test calls `breakLines` directly and watches what gets measured.
 */
import { expect, it } from 'vitest';
import { breakLines } from './pdfLines';

// Capitals stand for Hebrew letters, so that the cases read the same in every editor.
const HEBREW_OFFSET = 'א'.charCodeAt(0) - 'A'.charCodeAt(0);
const shift = (text: string, letters: RegExp, by: number) =>
  text.replace(letters, (letter) => String.fromCharCode(letter.charCodeAt(0) + by));

/** Each line as it is seen from the left; one that stands at the right margin ends with "<". */
function linesOf(text: string, width: number): string[] {
  // A "|" starts a new stretch, as a change of marks would: "ab c|de" becomes "ab c" and "de",
  // with no chance to wrap between them.
  const stretches = shift(text, /[A-Z]/g, HEBREW_OFFSET)
    .split('|')
    .map((part) => ({ text: part }));
  return breakLines(stretches, { width, measure: (stretch) => stretch.text.length }).map((line) => {
    // Pieces arrive in visual order but keep their letters in reading order, so right-to-left ones
    // are reversed here.
    const seen = line.pieces.map((piece) => (piece.isRightToLeft ? [...piece.text].reverse().join('') : piece.text));
    return shift(seen.join(''), /[א-ת]/g, -HEBREW_OFFSET) + (line.isRightToLeft ? '<' : '');
  });
}

it.each([
  ['wraps at words, and inside one that is too long', 'ab cd efghijklm', 5, ['ab cd', 'efghi', 'jklm']],
  ['keeps empty lines and indents', 'a\n\n  b', 9, ['a', '', '  b']],
  ['does not wrap where only the marks change', 'ab c|de', 5, ['ab', 'cde']],
  ['begins a right-to-left sentence in the first line', 'AB CD EF GH IJ', 6, ['DC BA<', 'HG FE<', 'JI<']],
  ['keeps Latin words and numbers in their order', 'AB one two CD 12.5 EF!', 40, ['!FE 12.5 DC one two BA<']],
  ['wraps inside a Latin phrase', 'AB one two CD', 7, ['one BA<', 'DC two<']],
  ['orders a right-to-left phrase inside a Latin sentence', 'say AB |CD 42 now', 40, ['say 42 DC BA now']],
  ['mirrors brackets', 'AB (CD) EF', 40, ['FE (DC) BA<']],
  ['takes no direction from an emoji', '😀 AB', 40, ['BA 😀<']],
  ['gives each paragraph its own direction', 'AB.\nab.', 40, ['.BA<', 'ab.']],
])('%s', (_, text, width, lines) => {
  expect(linesOf(text, width)).toEqual(lines);
});

it('never measures a word of megabytes as a whole, which takes gigabytes', () => {
  let longest = 0;
  const measure = ({ text }: { text: string }) => {
    longest = Math.max(longest, text.length);
    return text.length;
  };
  // 50,000 letters at 100 to a line fill exactly 500 lines.
  expect(breakLines([{ text: 'a'.repeat(50_000) }], { width: 100, measure })).toHaveLength(500);
  expect(longest).toBeLessThan(5000);
});
