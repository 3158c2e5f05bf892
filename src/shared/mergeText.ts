import { dequal } from 'dequal';
import { compareWords, countSameEnds } from './compareTexts';
import type { RichTextSpan } from './records';
import { areInWord, isLineBreak, joinLists, toCharacters, toRuns, withoutMarks } from './textCharacters';
import { rejoinAddresses } from './textLinks';

/** What stood from `start` to `end` was replaced by `inserted`. */
export interface TextEdit {
  start: number;
  end: number;
  inserted: string[];
}

/** What stood in the one text from `from` to `at` stands in the other one from `to` to `next`. */
interface Gap {
  from: number;
  at: number;
  to: number;
  next: number;
}

/**
 * "an " typed before "and" may as well be " an" typed inside it. How far to move such an edit so that it stands between two
 * words, and is made of whole ones: what the other side writes there tears none apart.
 */
function shiftToWord(before: string[], after: string[], { from, at, to, next }: Gap, least: number, most: number) {
  if (from < at && to < next) return 0;
  const [text, first, last, other, place] = from < at ? [before, from, at, after, to] : [after, to, next, before, from];
  const isTorn = (characters: string[], end: number) => Number(areInWord(characters[end - 1], characters[end]));
  const countTorn = (shift: number) =>
    2 * isTorn(other, place + shift) + isTorn(text, first + shift) + isTorn(text, last + shift);
  let [best, fewest] = [0, countTorn(0)];
  for (const step of [-1, 1]) {
    for (let shift = step; shift >= least && shift <= most; shift += step) {
      const passed = step < 0 ? shift : shift - 1;
      const isSame = text[first + passed] === text[last + passed] && text[first + passed] === other[place + passed];
      if (!isSame) break;
      const torn = countTorn(shift);
      // All in the same way: the space before a word goes with it.
      if (torn < fewest || (torn === fewest && shift < best)) [best, fewest] = [shift, torn];
    }
  }
  return best;
}

/**
 * What differs between two texts, as one replacement for each place. Words are known again whatever line breaks came into
 * them. Other marks are no edit: `text`, a copy of the earlier one, gets them.
 */
export function findEdits(before: string[], after: string[], text: string[] = []): TextEdit[] {
  let [start, tail] = countSameEnds(before, after);
  // Two words may begin or end alike.
  while (areInWord(before[start - 1]) && (areInWord(before[start]) || areInWord(after[start]))) start -= 1;
  const isEndInWord = () => areInWord(before.at(-tail - 1)) || areInWord(after.at(-tail - 1));
  while (tail > 0 && areInWord(before.at(-tail)) && isEndInWord()) tail -= 1;
  const gaps: Gap[] = [];
  let [from, to] = [start, start];
  const keep = (at: number, next: number) => {
    if (at > from || next > to) gaps.push({ from, at, to, next });
    [from, to] = [at + 1, next + 1];
  };
  const [was = [], is = []] = [before, after].map((text) => text.slice(start, text.length - tail).map(withoutMarks));
  compareWords(was, is, (place, same, length) => {
    for (let step = start; step < start + length; step += 1) {
      const [at, next] = [place + step, same + step];
      keep(at, next);
      if (after[next] !== before[at]) text[at] = after[next] ?? '';
    }
  });
  keep(before.length - tail, after.length - tail);
  const edits: TextEdit[] = [];
  for (const [index, gap] of gaps.entries()) {
    const last = edits.at(-1);
    const [least, most] = [last?.end ?? 0, gaps[index + 1]?.from ?? before.length];
    const shift = shiftToWord(before, after, gap, least - gap.from, most - gap.at);
    const [start, end] = [gap.from + shift, gap.at + shift];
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

/** What one side wrote inside a word that the other one removed brings the whole word back. */
export const keepWrittenWords = (text: string[], edits: TextEdit[], others: TextEdit[]): TextEdit[] =>
  edits.map((edit) => {
    const { start, end, inserted } = edit;
    const removal = others.find((other) => other.start <= start && other.end >= end && other.end > other.start);
    if (!removal || end > start) return edit;
    let [from, to] = [start, start];
    for (; from > removal.start && areInWord(inserted[0], text[from - 1]); from -= 1);
    for (; to < removal.end && areInWord(inserted.at(-1), text[to]); to += 1);
    const isWhole = !areInWord(text[from - 1], text[from]) && !areInWord(text[to - 1], text[to]);
    return isWhole
      ? { start, end, inserted: [...text.slice(from, start), ...inserted, ...text.slice(start, to)] }
      : edit;
  });

/**
 * Where both inserted something, the edit that goes on with the word before it stands first, or else the one that comes
 * first in the list. Words that come to stand side by side only now are kept apart.
 */
export function applyEdits(text: string[], edits: TextEdit[]): string[] {
  const edited: string[][] = [];
  let [reached, last]: [number, string | undefined] = [0, undefined];
  /** Up to where the text stands there with nothing behind it, and what the last insertion was written before. */
  let [kept, followed] = [0, -1];
  const add = (characters: string[], isNeighbor: boolean) => {
    if (characters.length === 0) return false;
    if (!isNeighbor && areInWord(last, characters[0])) edited.push([' ']);
    edited.push(characters);
    last = characters.at(-1);
    return true;
  };
  const isSameWord = (from: number, to: number) =>
    from === to ||
    (from >= 0 && text.slice(from, to).every((character) => isLineBreak(character) || areInWord(character)));
  const beginsAnew = ({ start, inserted }: TextEdit) => Number(!areInWord(text[start - 1], inserted[0]));
  const sorted = edits.toSorted((a, b) => a.start - b.start || a.end - b.end || beginsAnew(a) - beginsAnew(b));
  for (const { start, end, inserted } of [...sorted, { start: text.length, end: text.length, inserted: [] }]) {
    const isNeighbor = followed < 0 || isSameWord(followed, reached);
    if (add(text.slice(reached, start), isNeighbor)) [kept, followed] = [start, -1];
    if (add(inserted, isSameWord(kept, start))) [kept, followed] = [-1, end];
    reached = Math.max(reached, end);
  }
  return joinLists(edited);
}

/** What stands in both of two texts. */
export function intersectTexts(ours: RichTextSpan[], theirs: RichTextSpan[]): RichTextSpan[] {
  const text = toCharacters(ours);
  const edits = findEdits(text, toCharacters(theirs));
  return toRuns(
    applyEdits(
      text,
      edits.map((edit) => ({ ...edit, inserted: [] })),
    ),
  );
}

export function toMergedRuns(characters: string[]): RichTextSpan[] {
  const merged = toRuns(characters);
  const linked = rejoinAddresses(merged);
  return linked === merged ? merged : toRuns(toCharacters(linked));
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
  const edits = [...keepWrittenWords(text, own, others), ...keepWrittenWords(text, others, own)];
  return toMergedRuns(applyEdits(text, edits));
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
