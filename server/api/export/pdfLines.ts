import bidiFactory from 'bidi-js';
import { LineBreaker } from 'linebreak';

/** A text in one font and with one set of marks. */
interface Stretch {
  text: string;
}

export interface Line<Styled extends Stretch> {
  /** From left to right. The text of each stays in reading order. */
  pieces: Array<Styled & { isRightToLeft: boolean }>;
  /** The direction of its paragraph, which decides the margin that the line stands at. */
  isRightToLeft: boolean;
}

interface LineOptions<Styled> {
  width: number;
  measure(stretch: Styled): number;
  /** Code runs from the left, whatever it begins with. */
  direction?: 'ltr' | 'auto';
}

const bidi = bidiFactory();

/** A character with the accents or vowel points on it. */
const LETTER = /.\p{M}*/gsu;

/** No line takes a word of so many letters. To measure one of megabytes as a whole takes gigabytes. */
const MAX_WORD_LENGTH = 1000;

const RIGHT_TO_LEFT = /[\u0590-\u08ff\u200f\u202b\u202e\u2067\ufb1d-\ufdff\ufe70-\ufefc]/;

export const hasRightToLeft = (text: string) => RIGHT_TO_LEFT.test(text);

/** The embedding level of each code unit (odd ones run to the left), and the level of its paragraph. */
function levelsOf(text: string, direction: 'ltr' | 'auto') {
  // The package reads code units, and would take the halves of an emoji for left-to-right letters.
  const plain = text.replace(/[\u{1f000}-\u{1faff}]/gu, '••');
  const { levels, paragraphs } = bidi.getEmbeddingLevels(plain, direction);
  const paragraphLevels = new Uint8Array(text.length);
  for (const { start, end, level } of paragraphs) paragraphLevels.fill(level, start, end + 1);
  return { levels, paragraphLevels };
}

/** Rule L2 of the Unicode bidirectional algorithm: every level reverses what lies at or above it. */
function inVisualOrder<Piece extends { level: number }>(pieces: Piece[], level = 0): Piece[] {
  const groups: Piece[][] = [];
  for (const piece of pieces) {
    const last = groups.at(-1);
    if (last?.[0] && last[0].level > level && piece.level > level) last.push(piece);
    else groups.push([piece]);
  }
  if (level % 2 === 1) groups.reverse();
  return groups.flatMap((group) => (group.length > 1 ? inVisualOrder(group, level + 1) : group));
}

const mirrored = (text: string) =>
  text.replace(/\p{Bidi_Mirrored}/gu, (mark) => bidi.getMirroredCharacter(mark) ?? mark);

/** Wraps a text into lines, and only then orders each line: a right-to-left sentence begins in the first one. */
export function breakLines<Styled extends Stretch>(
  stretches: readonly Styled[],
  { width, measure, direction = 'auto' }: LineOptions<Styled>,
): Array<Line<Styled>> {
  const text = stretches.map((stretch) => stretch.text).join('');
  const owners = stretches.flatMap((stretch) => Array<Styled>(stretch.text.length).fill(stretch));
  const { levels, paragraphLevels } = hasRightToLeft(text) ? levelsOf(text, direction) : {};
  // A font shapes one word at a time, so the words of a mixed text are placed one by one.
  const isWordEdge = (at: number) => levels !== undefined && (text[at] === ' ' || text[at - 1] === ' ');

  function piecesOf(start: number, end: number) {
    const pieces: Array<{ stretch: Styled; level: number }> = [];
    for (let from = start, to = start + 1; from < end; to += 1) {
      const owner = owners[from];
      if (to < end && owners[to] === owner && levels?.[to] === levels?.[from] && !isWordEdge(to)) continue;
      const shown = text.slice(from, to).replace(/[\p{Bidi_Control}\r\n]/gu, '');
      if (owner && shown) pieces.push({ stretch: { ...owner, text: shown }, level: levels?.[from] ?? 0 });
      from = to;
    }
    return pieces;
  }
  const widthOf = (start: number, end: number) =>
    piecesOf(start, end).reduce((sum, { stretch }) => sum + measure(stretch), 0);
  const trimmedEnd = (start: number, end: number) => start + text.slice(start, end).trimEnd().length;

  const lines: Array<Line<Styled>> = [];
  let lineStart = 0;
  let used = 0;
  function endLine(end: number): void {
    const pieces = inVisualOrder(piecesOf(lineStart, trimmedEnd(lineStart, end))).map(({ stretch, level }) => {
      const isRightToLeft = level % 2 === 1;
      return { ...stretch, text: isRightToLeft ? mirrored(stretch.text) : stretch.text, isRightToLeft };
    });
    lines.push({ pieces, isRightToLeft: paragraphLevels?.[lineStart] === 1 });
    lineStart = end;
    used = 0;
  }
  function add(start: number, end: number): void {
    if (start > lineStart && used + widthOf(start, trimmedEnd(start, end)) > width) endLine(start);
    used += widthOf(start, end);
  }

  for (const { position, required, substring } of new LineBreaker(text)) {
    const start = position - substring.length;
    if (substring.length <= MAX_WORD_LENGTH && widthOf(start, trimmedEnd(start, position)) <= width)
      add(start, position);
    else {
      for (const { index, 0: letter } of substring.matchAll(LETTER)) add(start + index, start + index + letter.length);
    }
    if (required) endLine(position);
  }
  if (lineStart < text.length) endLine(text.length);
  return lines;
}

export const reverseLetters = (text: string) => (text.match(LETTER) ?? []).reverse().join('');
