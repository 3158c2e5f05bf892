import { areInWord, isLineBreak } from './textCharacters';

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

/** The words and line breaks of a text, where they begin, and how many characters they have. */
function findWords(characters: string[]) {
  const [words, starts, lengths]: [string[], number[], number[]] = [[], [], []];
  for (const [at, character] of characters.entries()) {
    const isWord = areInWord(character);
    const last = words.length - 1;
    if (isWord && at > 0 && areInWord(characters[at - 1])) {
      words[last] += character;
      lengths[last] = at + 1 - (starts[last] ?? at);
    } else if (isWord || isLineBreak(character)) {
      words.push(character);
      starts.push(at);
      lengths.push(1);
    }
  }
  return { words, starts, lengths };
}

/** Texts that differ in more words are compared by their longest common stretches. */
const MOST_CHANGED_WORDS = 400;

/**
 * Where words stand in both texts, with as few changes as possible: their places in each, the last first. Null when there
 * are too many. (Each round allows one change more, and notes how far it gets on each diagonal.)
 */
function findSameWords(before: string[], after: string[]): Array<[was: number, is: number]> | null {
  const rounds: Array<Map<number, number>> = [];
  const reached = new Map([[1, 0]]);
  const isDown = (round: number, diagonal: number, ends: Map<number, number>) =>
    diagonal === -round || (diagonal !== round && (ends.get(diagonal - 1) ?? 0) < (ends.get(diagonal + 1) ?? 0));
  const startOf = (round: number, diagonal: number, ends: Map<number, number>) =>
    isDown(round, diagonal, ends) ? (ends.get(diagonal + 1) ?? 0) : (ends.get(diagonal - 1) ?? 0) + 1;
  for (let round = 0; round <= MOST_CHANGED_WORDS; round += 1) {
    rounds.push(new Map(reached));
    for (let diagonal = -round; diagonal <= round; diagonal += 2) {
      let was = startOf(round, diagonal, reached);
      while (was < before.length && was - diagonal < after.length && before[was] === after[was - diagonal]) was += 1;
      reached.set(diagonal, was);
      if (was < before.length || was - diagonal < after.length) continue;
      const same: Array<[number, number]> = [];
      for (let [back, line] = [round, diagonal]; back >= 0; back -= 1) {
        const ends = rounds[back] ?? reached;
        const start = startOf(back, line, ends);
        for (; was > start; was -= 1) same.push([was - 1, was - 1 - line]);
        if (back === 0) break;
        const down = isDown(back, line, ends);
        line += down ? 1 : -1;
        was = down ? start : start - 1;
      }
      return same;
    }
  }
  return null;
}

/** What stands in both of two texts. */
interface Run {
  place: number;
  copy: number;
  length: number;
}

/**
 * Whether one of two texts holds all letters of the other one, and not here and there by chance: between two parts of a word
 * stand only letters.
 */
function holdsWords(one: string[], other: string[], runs: Run[]): boolean {
  const countLetters = (text: string[]) => text.filter((character) => areInWord(character)).length;
  const common = runs.reduce((sum, { place, length }) => sum + countLetters(one.slice(place, place + length)), 0);
  if (common < Math.min(countLetters(one), countLetters(other))) return false;
  const isEdge = (place: number, copy: number) =>
    !areInWord(one[place - 1], one[place]) || !areInWord(other[copy - 1], other[copy]);
  return runs.every(({ place, copy, length }, index) => {
    const [end, ending] = [place + length, copy + length];
    const next = runs[index + 1];
    if (!next || isEdge(end, ending) || isEdge(next.place, next.copy)) return true;
    return areInWord(...one.slice(end, next.place), ...other.slice(ending, next.copy));
  });
}

/** Where all but line breaks stand in a part of a text. */
function findLetters(characters: string[], from: number, to: number): number[] {
  const places: number[] = [];
  for (let at = from; at < to; at += 1) if (!isLineBreak(characters[at])) places.push(at);
  return places;
}

/**
 * As `compare`, but words that stand in both texts are known first. Letters between them count only where one side holds all
 * of the other's: a word in the place of another one has some of them by chance.
 */
export function compareWords(before: string[], after: string[], keep: Parameters<typeof compare>[2]): void {
  const [old, now] = [findWords(before), findWords(after)];
  const same = findSameWords(old.words, now.words);
  if (!same) {
    compare(before, after, keep);
    return;
  }
  let [from, to] = [0, 0];
  for (const [was, is] of [...same.toReversed(), [old.words.length, now.words.length] as const]) {
    const [at, next] = [old.starts[was] ?? before.length, now.starts[is] ?? after.length];
    // Whatever line breaks came between them.
    const [removed, inserted] = [findLetters(before, from, at), findLetters(after, to, next)];
    const [own, others] = [removed.map((place) => before[place] ?? ''), inserted.map((place) => after[place] ?? '')];
    const kept: Run[] = [];
    compare(own, others, (place, copy, length) => {
      if (length === 0) return;
      const last = kept.at(-1);
      const [isNext, isNextCopy] = [
        last && last.place + last.length === place,
        last && last.copy + last.length === copy,
      ];
      // The first letters of a word may as well stand right before the others.
      let shift = 0;
      while (last && isNext !== isNextCopy && own[place - shift - 1] === others[copy - shift - 1]) shift += 1;
      if (last && shift >= last.length) {
        kept.pop();
        kept.push({ place: place - last.length, copy: copy - last.length, length: length + last.length });
      } else kept.push({ place, copy, length });
    });
    const isWhole = holdsWords(own, others, kept);
    for (const { place, copy, length } of kept) {
      for (let step = 0; step < length; step += 1) {
        if (isWhole || !areInWord(own[place + step])) keep(removed[place + step] ?? 0, inserted[copy + step] ?? 0, 1);
      }
    }
    const length = old.lengths[was] ?? 0;
    keep(at, next, length);
    [from, to] = [at + length, next + length];
  }
}
