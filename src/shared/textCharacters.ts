import type { RichTextSpan } from './records';

/** Many times as fast as `flat`, which a long text needs. */
export const joinLists = (lists: string[][]): string[] => lists[0]?.concat(...lists.slice(1)) ?? [];

/** Stands between a character and its marks. */
const MARKS = '\0';

/**
 * Each character with its marks, as one string, which is quickly compared. Code and the bodies of toggles are stored as
 * markup, whose tags and escaped characters must stay whole.
 */
export const toCharacters = (runs: RichTextSpan[]): string[] =>
  joinLists(
    runs.map(({ text: written, ...others }) => {
      const text = written.replaceAll(MARKS, '');
      const characters = /[<&]/.test(text) ? (text.match(/<\/?\w[^<>]*>|&#?\w+;|./gsu) ?? []) : [...text];
      const marks = JSON.stringify(Object.fromEntries(Object.entries(others).sort()));
      return marks === '{}' ? characters : characters.map((character) => character + MARKS + marks);
    }),
  );

export function toRuns(characters: string[]): RichTextSpan[] {
  const runs: RichTextSpan[] = [];
  let last: string | undefined;
  for (const character of characters) {
    const [text = '', marks = '{}'] = character.split(MARKS);
    const run = runs.at(-1);
    if (run && marks === last) run.text += text;
    else runs.push({ text, ...JSON.parse(marks) });
    last = marks;
  }
  return runs.length > 0 ? runs : [{ text: '' }];
}

/** A line break stands in a text as a character of its own, which names the line that begins there. */
export const toLineBreak = (lineId: string): string => MARKS + lineId;
export const isLineBreak = (character = ''): boolean => character.startsWith(MARKS);

export const withoutMarks = (character: string) =>
  character.length === 1 || isLineBreak(character) ? character : (character.split(MARKS)[0] ?? '');

/** Some scripts have no spaces: there, each character is a word. */
const LETTER =
  /^(?!\p{sc=Han}|\p{sc=Hiragana}|\p{sc=Katakana}|\p{sc=Thai}|\p{sc=Lao}|\p{sc=Khmer}|\p{sc=Myanmar})[\p{L}\p{N}]/u;

export const areInWord = (...characters: Array<string | undefined>) =>
  characters.every((character = '') => LETTER.test(character));
