import { dequal } from 'dequal';
import type { RichTextSpan } from '../../shared/records';

/** What stood from `start` to `end` was replaced by `inserted`. */
interface Edit<Item> {
  start: number;
  end: number;
  inserted: Item[];
}

/** All that differs between two lists, as one replacement. */
function findEdit<Item>(before: Item[], after: Item[]): Edit<Item> {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && dequal(before[start], after[start])) start += 1;
  let tail = 0;
  while (start + tail < shorter && dequal(before.at(-1 - tail), after.at(-1 - tail))) tail += 1;
  return { start, end: before.length - tail, inserted: after.slice(start, after.length - tail) };
}

/** Code and the bodies of toggles are stored as markup, whose tags and escaped characters must stay whole. */
const toCharacters = (runs: RichTextSpan[]) =>
  runs.flatMap((run) => (run.text.match(/<\/?\w[^<>]*>|&#?\w+;|./gsu) ?? []).map((text) => ({ ...run, text })));

function toRuns(characters: RichTextSpan[]): RichTextSpan[] {
  const runs: RichTextSpan[] = [];
  for (const character of characters) {
    const last = runs.at(-1);
    if (last && dequal({ ...last, text: character.text }, character)) last.text += character.text;
    else runs.push({ ...character });
  }
  return runs.length > 0 ? runs : [{ text: '' }];
}

type TextEdit = Edit<RichTextSpan>;

const MOST_COMPARISONS = 1_000_000;
const CERTAIN_LENGTH = 4;
const SAMPLE_LENGTH = 32;

const isSameCharacter = (one: RichTextSpan | undefined, other: RichTextSpan | undefined) =>
  one !== undefined && one.text === other?.text && dequal(one, other);

/** In a long text, comparing each character with each other one takes too long: samples of it are looked up instead. */
function findLongStretch(before: RichTextSpan[], after: RichTextSpan[]) {
  const sampleAt = (characters: RichTextSpan[], at: number) =>
    insertedText({ inserted: characters.slice(at, at + SAMPLE_LENGTH) });
  const places = new Map(after.map((_, at) => [sampleAt(after, at), at]));
  const best = { from: 0, to: 0, length: 0 };
  for (let at = 0; at + SAMPLE_LENGTH <= before.length; at += SAMPLE_LENGTH) {
    const place = places.get(sampleAt(before, at));
    if (place === undefined) continue;
    let [start, end] = [0, 0];
    while (isSameCharacter(before[at + end], after[place + end])) end += 1;
    while (isSameCharacter(before[at + start - 1], after[place + start - 1])) start -= 1;
    if (end - start > best.length) Object.assign(best, { from: at + start, to: place + start, length: end - start });
    at += Math.max(0, end - SAMPLE_LENGTH);
  }
  return best.length > 0 ? best : null;
}

/** The longest stretch that stands in both texts, unless a few letters are the same by chance. */
function findCommonStretch(before: RichTextSpan[], after: RichTextSpan[]) {
  const best = { from: 0, to: 0, length: 0 };
  if (before.length * after.length > MOST_COMPARISONS) return findLongStretch(before, after);
  let lengths: number[] = [];
  for (const [from, character] of before.entries()) {
    const next: number[] = [];
    for (const [to, other] of after.entries()) {
      if (character.text !== other.text || !dequal(character, other)) continue;
      const length = (lengths[to - 1] ?? 0) + 1;
      next[to] = length;
      if (length > best.length) Object.assign(best, { from: from - length + 1, to: to - length + 1, length });
    }
    lengths = next;
  }
  const isWhole = best.length > 1 && best.length === Math.min(before.length, after.length);
  return isWhole || best.length >= CERTAIN_LENGTH ? best : null;
}

/** What differs between two texts, as one replacement for each place. */
function findEdits(before: RichTextSpan[], after: RichTextSpan[], offset = 0): TextEdit[] {
  const { start, end, inserted } = findEdit(before, after);
  if (start === end && inserted.length === 0) return [];
  const removed = before.slice(start, end);
  const common = findCommonStretch(removed, inserted);
  if (!common) return [{ start: offset + start, end: offset + end, inserted }];
  const { from, to, length } = common;
  return [
    ...findEdits(removed.slice(0, from), inserted.slice(0, to), offset + start),
    ...findEdits(removed.slice(from + length), inserted.slice(to + length), offset + start + from + length),
  ];
}

const toUnits = (text: string) => text.split('').map((unit) => ({ text: unit }));

/** Whether nothing is gone from a text, although words may have been added to it. */
export const isWholeIn = (text: string, later: string): boolean =>
  findEdits(toUnits(text), toUnits(later)).every(({ start, end }) => start === end);

/** Whether most of what stands behind `start` in a text is still there. */
export function isMostlyIn(text: string, later: string, start: number): boolean {
  const edits = findEdits(toUnits(text), toUnits(later));
  const removed = edits.reduce((sum, edit) => sum + Math.max(0, edit.end - Math.max(edit.start, start)), 0);
  return 2 * removed < text.length - start;
}

/** Where a caret belongs after its text was changed from outside. */
export function shiftOffset(offset: number, before: string, after: string, isBehindInserted = false): number {
  return findEdits(toUnits(before), toUnits(after))
    .filter(({ start }) => start < offset || (isBehindInserted && start === offset))
    .reduce((shifted, { start, end, inserted }) => shifted + inserted.length - Math.min(offset, end) + start, offset);
}

const insertedText = ({ inserted }: Pick<TextEdit, 'inserted'>) => inserted.map(({ text }) => text).join('');
const isRewrite = ({ start, end, inserted }: TextEdit) => end > start && inserted.length > 0;

/** A save whose answer was lost comes back as the other side's edit, and has been typed on from since. */
const continues = (later: TextEdit, earlier: TextEdit) =>
  later.start === earlier.start &&
  later.end >= earlier.end &&
  (insertedText(later).includes(insertedText(earlier)) || isWholeIn(insertedText(earlier), insertedText(later)));

const contradicts = (one: TextEdit, other: TextEdit) =>
  one.start < other.end && other.start < one.end && (isRewrite(one) || isRewrite(other));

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
  const all = findEdits(base, toCharacters(ours));
  const repeats = (later: TextEdit, earlier: TextEdit) => mayHoldOurs && continues(later, earlier);
  const others = findEdits(base, toCharacters(theirs)).filter((edit) => !all.some((own) => repeats(own, edit)));
  const own = all.filter((edit) => !others.some((other) => repeats(other, edit)));
  if (own.some((edit) => others.some((other) => contradicts(edit, other)))) return null;
  const merged: RichTextSpan[] = [];
  let reached = 0;
  for (const { start, end, inserted } of [...own, ...others].sort((a, b) => a.start - b.start || a.end - b.end)) {
    merged.push(...base.slice(reached, start), ...inserted);
    reached = Math.max(reached, end);
  }
  return toRuns([...merged, ...base.slice(reached)]);
}
