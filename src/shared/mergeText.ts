import { dequal } from 'dequal';
import type { RichTextSpan } from './records';

/** What stood from `start` to `end` was replaced by `inserted`. */
export interface TextEdit {
  start: number;
  end: number;
  inserted: string[];
}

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

const withoutMarks = (character = '') => (character.length > 1 ? (character.split(MARKS)[0] ?? '') : character);

/** Fewer characters may be the same by chance. */
const CERTAIN_LENGTH = 4;
/** Longer texts are compared by samples of this length. */
const SAMPLE_LENGTH = 16;
const LONG_TEXT = 1000;
/** Looking at each place of a frequent word would take too long. */
const MOST_PLACES = 20;
/** How often each character may be looked at. Only texts that repeat themselves over and over need more. */
const MOST_LOOKS = 30;

/** The looks that are left for comparing two texts. */
interface Effort {
  left: number;
}

/** How many characters are the same from two places on, or before them with the step -1. */
function countSame(
  before: ArrayLike<string>,
  after: ArrayLike<string>,
  from: number,
  to: number,
  step: 1 | -1 = 1,
): number {
  let count = 0;
  while (before[from] !== undefined && before[from] === after[to]) {
    count += 1;
    from += step;
    to += step;
  }
  return count;
}

/** How much two texts have in common at their start, and how much of the rest at their end. */
export function countSameEnds(before: ArrayLike<string>, after: ArrayLike<string>): [start: number, end: number] {
  const start = countSame(before, after, 0, 0);
  const rest = Math.min(before.length, after.length) - start;
  return [start, Math.min(rest, countSame(before, after, before.length - 1, after.length - 1, -1))];
}

/** Where the longest stretches begin that stand in both texts in the same order. */
function findStretches(before: string[], after: string[], effort: Effort) {
  if (effort.left <= 0) return [];
  effort.left -= before.length + after.length;
  const shorter = Math.min(before.length, after.length);
  const isLong = shorter > LONG_TEXT;
  const size = isLong ? SAMPLE_LENGTH : Math.min(CERTAIN_LENGTH, shorter);
  const sampleAt = (characters: string[], at: number) => {
    let sample = '';
    for (let next = at; next < at + size; next += 1) sample += characters[next];
    return sample;
  };
  const places = new Map<string, number[]>();
  for (let to = 0; size > 0 && to + size <= after.length; to += isLong ? size / 2 : 1) {
    const sample = sampleAt(after, to);
    const known = places.get(sample);
    if (!known) places.set(sample, [to]);
    else if (known.length < MOST_PLACES) known.push(to);
  }
  const found: Array<{ from: number; to: number; length: number }> = [];
  for (let at = 0; places.size > 0 && at + size <= before.length && effort.left > 0; at += 1) {
    const [longest] = (places.get(sampleAt(before, at)) ?? [])
      .map((place) => {
        const above = countSame(before, after, at - 1, place - 1, -1);
        const length = above + countSame(before, after, at, place);
        effort.left -= length;
        return { from: at - above, to: place - above, length };
      })
      .sort((one, other) => other.length - one.length);
    if (!longest) continue;
    found.push(longest);
    at = longest.from + longest.length - 1;
  }
  found.sort((one, other) => other.length - one.length);
  const chosen: typeof found = [];
  for (const stretch of found) {
    const { from, to, length } = stretch;
    if (4 * length < (found[0]?.length ?? 0)) break;
    const isFree = chosen.every((other) =>
      from < other.from
        ? from + length <= other.from && to + length <= other.to
        : other.from + other.length <= from && other.to + other.length <= to,
    );
    if (isFree) chosen.push(stretch);
  }
  return chosen.sort((one, other) => one.from - other.from);
}

/** Calls `keep` in order for all that stands in both texts, as far as it is found with this effort. */
function compare(
  before: string[],
  after: string[],
  keep: (from: number, to: number, length: number) => void,
  effort: Effort = { left: MOST_LOOKS * (before.length + after.length) },
  from = 0,
  to = 0,
): void {
  const [start, tail] = countSameEnds(before, after);
  const end = { from: before.length - start - tail, to: after.length - start - tail };
  keep(from, to, start);
  const stretches = findStretches(before.slice(start, start + end.from), after.slice(start, start + end.to), effort);
  let [was, is] = [start, start];
  for (const next of stretches.length > 0 ? [...stretches, end] : []) {
    const [old, now] = [start + next.from, start + next.to];
    compare(before.slice(was, old), after.slice(is, now), keep, effort, from + was, to + is);
    [was, is] = [old, now];
  }
  keep(from + start + end.from, to + start + end.to, tail);
}

/** What stood in the one text from `from` to `at` stands in the other one from `to` to `next`. */
interface Gap {
  from: number;
  at: number;
  to: number;
  next: number;
}

const areInWord = (...characters: Array<string | undefined>) =>
  characters.every((character = '') => /^[\p{L}\p{N}]/u.test(character));

/**
 * "an " typed before "and" may as well be " an" typed inside it. How far to move such an edit so that it stands between two
 * words: what the other side writes there tears none apart.
 */
function shiftToWord(before: string[], after: string[], { from, at, to, next }: Gap, least: number, most: number) {
  if (from < at && to < next) return 0;
  const [text, first, last, other, place] = from < at ? [before, from, at, after, to] : [after, to, next, before, from];
  const isTorn = (shift: number) => areInWord(other[place + shift - 1], other[place + shift]);
  if (!isTorn(0)) return 0;
  for (const step of [-1, 1]) {
    for (let shift = step; shift >= least && shift <= most; shift += step) {
      const passed = step < 0 ? shift : shift - 1;
      const isSame = text[first + passed] === text[last + passed] && text[first + passed] === other[place + passed];
      if (!isSame) break;
      if (!isTorn(shift)) return shift;
    }
  }
  return 0;
}

/**
 * What differs between two texts, as one replacement for each place. Words are known again whatever line breaks came into
 * them. Other marks are no edit: `text`, a copy of the earlier one, gets them.
 */
export function findEdits(before: string[], after: string[], text: string[] = [], offset = 0): TextEdit[] {
  const [start, tail] = countSameEnds(before, after);
  const [was = [], is = []] = [before, after].map((characters) => {
    const places: number[] = [];
    for (let at = start; at < characters.length - tail; at += 1) if (!isLineBreak(characters[at])) places.push(at);
    return places;
  });
  const gaps: Gap[] = [];
  let [from, to] = [start, start];
  const keep = (at: number, next: number) => {
    if (at > from || next > to) gaps.push({ from, at, to, next });
    [from, to] = [at + 1, next + 1];
  };
  compare(
    was.map((at) => withoutMarks(before[at])),
    is.map((at) => withoutMarks(after[at])),
    (letter, same, length) => {
      for (let next = 0; next < length; next += 1) {
        const [at = 0, place = 0] = [was[letter + next], is[same + next]];
        keep(at, place);
        if (after[place] !== before[at]) text[offset + at] = after[place] ?? '';
      }
    },
  );
  keep(before.length - tail, after.length - tail);
  const edits: TextEdit[] = [];
  for (const [index, gap] of gaps.entries()) {
    const last = edits.at(-1);
    const [least, most] = [(last?.end ?? offset) - offset, gaps[index + 1]?.from ?? before.length];
    const shift = shiftToWord(before, after, gap, least - gap.from, most - gap.at);
    const [start, end] = [offset + gap.from + shift, offset + gap.at + shift];
    const inserted = after.slice(gap.to + shift, gap.next + shift);
    if (last?.end === start) {
      last.end = end;
      last.inserted = last.inserted.concat(inserted);
    } else edits.push({ start, end, inserted });
  }
  return edits;
}

/** Where a place in a text is after its edits. */
export const shiftPlace = (place: number, edits: TextEdit[], isBehindInserted = false): number =>
  edits
    .filter(({ start }) => start < place || (isBehindInserted && start === place))
    .reduce((shifted, { start, end, inserted }) => shifted + inserted.length - Math.min(place, end) + start, place);

/** Where a caret belongs after its text was changed from outside. */
export const shiftOffset = (offset: number, before: string, after: string, isBehindInserted = false): number =>
  shiftPlace(offset, findEdits(before.split(''), after.split('')), isBehindInserted);

export const isRewrite = ({ start, end, inserted }: TextEdit): boolean => end > start && inserted.length > 0;

/** A save whose answer was lost comes back as the other side's edit, and has been typed on from since. */
const continues = (later: TextEdit, earlier: TextEdit) =>
  later.start === earlier.start &&
  later.end >= earlier.end &&
  findEdits(earlier.inserted, later.inserted).every(({ start, end }) => start === end);

/** The edits of both sides, without those of either that the other one's go on from. */
export function withoutRepeated(all: TextEdit[], theirs: TextEdit[]): [own: TextEdit[], others: TextEdit[]] {
  const others = theirs.filter((edit) => !all.some((own) => continues(own, edit)));
  return [all.filter((edit) => !others.some((other) => continues(other, edit))), others];
}

/**
 * Where both inserted something, the edit that goes on with the word before it stands first, or else the one that comes
 * first in the list.
 */
export function applyEdits(text: string[], edits: TextEdit[]): string[] {
  const edited: string[][] = [];
  let reached = 0;
  const beginsAnew = ({ start, inserted }: TextEdit) => Number(!areInWord(text[start - 1], inserted[0]));
  const sorted = edits.toSorted((a, b) => a.start - b.start || a.end - b.end || beginsAnew(a) - beginsAnew(b));
  for (const { start, end, inserted } of sorted) {
    edited.push(text.slice(reached, start), inserted);
    reached = Math.max(reached, end);
  }
  return joinLists([...edited, text.slice(reached)]);
}

/** All that stands in either of two texts, and once what stands in both. */
export function uniteTexts(ours: RichTextSpan[], theirs: RichTextSpan[]): RichTextSpan[] {
  const text = toCharacters(ours);
  const edits = findEdits(text, toCharacters(theirs));
  return toRuns(
    applyEdits(
      text,
      edits.map((edit) => ({ ...edit, end: edit.start })),
    ),
  );
}

const contradicts = (one: TextEdit, other: TextEdit) =>
  one.start < other.end && other.start < one.end && isRewrite(one) && isRewrite(other);

/**
 * Two versions of a text that were made from a common one, with the edits of both. Null where both rewrote one place.
 * `mayHoldOurs` says that `theirs` may hold what an earlier save of ours has written.
 */
export function mergeText(
  common: RichTextSpan[],
  ours: RichTextSpan[],
  theirs: RichTextSpan[],
  mayHoldOurs = true,
): RichTextSpan[] | null {
  if (dequal(ours, common)) return theirs;
  if (dequal(theirs, common)) return ours;
  const base = toCharacters(common);
  const text = [...base];
  let others = findEdits(base, toCharacters(theirs), text);
  let own = findEdits(base, toCharacters(ours), text);
  if (mayHoldOurs) [own, others] = withoutRepeated(own, others);
  if (own.some((edit) => others.some((other) => contradicts(edit, other)))) return null;
  return toRuns(applyEdits(text, [...own, ...others]));
}

/** Two versions of a text without marks. Where both rewrote one place, the words of both stay. */
export function mergePlainText(common: string, ours: string, theirs: string): string {
  const merged = mergeText([{ text: common }], [{ text: ours }], [{ text: theirs }], false);
  if (merged) return merged.map(({ text }) => text).join('');
  // Whole words, or letters that two words share would stand there once.
  const [words = [], theirWords = []] = [ours, theirs].map((text) => text.match(/\s+|\S+/g) ?? []);
  const added = findEdits(words, theirWords).map((edit) => ({ ...edit, end: edit.start }));
  return applyEdits(words, added).reduce(
    (text, word) => text + (/\S$/.test(text) && /^\S/.test(word) ? ' ' : '') + word,
    '',
  );
}

const countChanges = (before: string, after: string): number =>
  findEdits([...before], [...after]).reduce((sum, { start, end, inserted }) => sum + end - start + inserted.length, 0);

/**
 * What a stored text was made from: the text that is known to have been there, or one of those that were sent since and may
 * have arrived with only the answer lost. The edit of such a one stands in the stored text and can be taken out of it.
 */
export function findOrigin(known: string, sent: readonly string[], stored: string): string {
  let [origin, least] = [known, countChanges(known, stored)];
  for (const text of sent) {
    const changes = countChanges(text, stored);
    const isHeld = () => mergePlainText(text, known, stored).length === stored.length + known.length - text.length;
    if (changes < least && isHeld()) [origin, least] = [text, changes];
  }
  return origin;
}
