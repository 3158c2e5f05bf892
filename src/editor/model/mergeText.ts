import { dequal } from 'dequal';
import type { RichTextSpan } from '../../shared/records';

/** What stood from `start` to `end` was replaced by `inserted`. */
export interface TextEdit {
  start: number;
  end: number;
  inserted: string[];
}

/** Stands between a character and its marks. */
const MARKS = '\0';

/**
 * Each character with its marks, as one string, which is quickly compared. Code and the bodies of toggles are stored as
 * markup, whose tags and escaped characters must stay whole.
 */
export const toCharacters = (runs: RichTextSpan[]): string[] =>
  runs.flatMap(({ text, ...others }) => {
    const characters = text.match(/<\/?\w[^<>]*>|&#?\w+;|./gsu) ?? [];
    const marks = JSON.stringify(Object.fromEntries(Object.entries(others).sort()));
    return marks === '{}' ? characters : characters.map((character) => character + MARKS + marks);
  });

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

/** Fewer characters may be the same by chance. */
const CERTAIN_LENGTH = 4;
/** Looking at each place of a frequent word would take too long. */
const MOST_PLACES = 20;

/** The longest stretch that stands in both texts. */
function findCommonStretch(before: string[], after: string[]) {
  const size = Math.min(CERTAIN_LENGTH, before.length, after.length);
  const sampleAt = (characters: string[], at: number) => {
    let sample = '';
    for (let next = at; next < at + size; next += 1) sample += characters[next];
    return sample;
  };
  const places = new Map<string, number[]>();
  for (let to = 0; to + size <= after.length; to += 1) {
    const sample = sampleAt(after, to);
    const known = places.get(sample);
    if (!known) places.set(sample, [to]);
    else if (known.length < MOST_PLACES) known.push(to);
  }
  const best = { from: 0, to: 0, length: 0 };
  let lengths = new Map<number, number>();
  for (let from = 0; from + size <= before.length; from += 1) {
    const next = new Map<number, number>();
    for (const to of places.get(sampleAt(before, from)) ?? []) {
      const length = (lengths.get(to - 1) ?? size - 1) + 1;
      next.set(to, length);
      if (length > best.length) Object.assign(best, { from: from + size - length, to: to + size - length, length });
    }
    lengths = next;
  }
  return best;
}

/** What differs between two texts, as one replacement for each place. */
export function findEdits(before: string[], after: string[], offset = 0): TextEdit[] {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start += 1;
  let tail = 0;
  while (start + tail < shorter && before.at(-1 - tail) === after.at(-1 - tail)) tail += 1;
  const removed = before.slice(start, before.length - tail);
  const inserted = after.slice(start, after.length - tail);
  const place = offset + start;
  if (removed.length + inserted.length === 0) return [];
  const { from, to, length } = findCommonStretch(removed, inserted);
  if (length === 0) return [{ start: place, end: place + removed.length, inserted }];
  return [
    ...findEdits(removed.slice(0, from), inserted.slice(0, to), place),
    ...findEdits(removed.slice(from + length), inserted.slice(to + length), place + from + length),
  ];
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

const withoutMarks = ({ inserted }: TextEdit) => inserted.map((character) => character.split(MARKS)[0] ?? '');

/** A save whose answer was lost comes back as the other side's edit, and has been typed on from since. */
const continues = (later: TextEdit, earlier: TextEdit) =>
  later.start === earlier.start &&
  later.end >= earlier.end &&
  findEdits(withoutMarks(earlier), withoutMarks(later)).every(({ start, end }) => start === end);

/** The edits of both sides, without those of either that the other one's go on from. */
export function withoutRepeated(all: TextEdit[], theirs: TextEdit[]): [own: TextEdit[], others: TextEdit[]] {
  const others = theirs.filter((edit) => !all.some((own) => continues(own, edit)));
  return [all.filter((edit) => !others.some((other) => continues(other, edit))), others];
}

/** Where both inserted something, the edit that comes first in the list stands first. */
export function applyEdits(text: string[], edits: TextEdit[]): string[] {
  const edited: string[][] = [];
  let reached = 0;
  for (const { start, end, inserted } of edits.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    edited.push(text.slice(reached, start), inserted);
    reached = Math.max(reached, end);
  }
  return [...edited, text.slice(reached)].flat();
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
  let [own, others] = [findEdits(base, toCharacters(ours)), findEdits(base, toCharacters(theirs))];
  if (mayHoldOurs) [own, others] = withoutRepeated(own, others);
  if (own.some((edit) => others.some((other) => contradicts(edit, other)))) return null;
  return toRuns(applyEdits(base, [...own, ...others]));
}
