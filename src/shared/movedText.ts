import { findEdits } from './mergeText';
import { areInWord, isLineBreak } from './textCharacters';

/** Words and line breaks that stand only once in a text, and where. */
function findSingleWords(text: string[]): Map<string, number> {
  const places = new Map<string, number>();
  for (let at = 0; at < text.length; at += 1) {
    const start = at;
    let word = text[at] ?? '';
    for (; areInWord(text[at], text[at + 1]); at += 1) word += text[at + 1];
    if (isLineBreak(word) || areInWord(word)) places.set(word, places.has(word) ? -1 : start);
  }
  return places;
}

/** Where each character of an earlier text stands in a later one, also where its word was moved; -1 for those that are gone. */
function findPlaces(before: string[], after: string[]): number[] {
  const places = before.map(() => -1);
  const origins = after.map(() => -1);
  const join = (from: number, to: number) => {
    const [earlier = -1, other = -1] = [places[from], origins[to]];
    if (earlier >= 0) origins[earlier] = -1;
    if (other >= 0) places[other] = -1;
    places[from] = to;
    origins[to] = from;
  };
  const joinSame = (from: number, end: number, to: number, ending: number) => {
    const edits = findEdits(before.slice(from, end), after.slice(to, ending));
    let [was, is] = [from, to];
    for (const { start, end: until, inserted } of [...edits, { start: end - from, end: end - from, inserted: [] }]) {
      for (; was < from + start; was += 1) join(was, is++);
      was = from + until;
      is += inserted.length;
    }
  };
  joinSame(0, before.length, 0, after.length);
  if (!places.includes(-1) || !origins.includes(-1)) return places;
  const words = findSingleWords(after);
  for (const [word, start] of findSingleWords(before)) {
    const place = words.get(word) ?? -1;
    if (start < 0 || place < 0 || places[start] !== -1 || origins[place] !== -1) continue;
    for (let step = 0; step < word.length && before[start + step] === after[place + step]; step += 1) {
      join(start + step, place + step);
      if (isLineBreak(word)) break;
    }
    // The space before a word goes with it, whichever other one it was taken for.
    if (before[start - 1] === ' ' && after[place - 1] === ' ') join(start - 1, place - 1);
  }
  // What stands beside moved words has moved with them, also when it was written on.
  for (let from = 0; from < before.length; from += 1) {
    if (places[from] !== -1) continue;
    let end = from;
    while (places[end] === -1) end += 1;
    const [above = -1, below = -1] = [places[from - 1], places[end]];
    let [to, ending] = [above + 1, above + 1];
    if (above >= 0) while (origins[ending] === -1) ending += 1;
    if (to === ending && below >= 0) for ([to, ending] = [below, below]; origins[to - 1] === -1; to -= 1);
    if (to < ending) joinSame(from, end, to, ending);
    from = end;
  }
  return places;
}

const isMoved = (places: number[]) => {
  const found = places.filter((place) => place >= 0);
  return found.some((place, index) => place < (found[index - 1] ?? -1));
};

/** The places of a text in the order of their ranks; those without one follow the place before them. */
function sortByRank(ranks: number[]): number[] {
  let last = -1;
  const filled = ranks.map((rank) => (last = rank < 0 ? last : rank));
  return [...ranks.keys()].sort((one, other) => (filled[one] ?? 0) - (filled[other] ?? 0) || one - other);
}

/**
 * Three versions of a text, the earlier one first, in one order: that of the side that has moved words, ours if both have.
 * Then only what was written and deleted is left to be merged, and it goes along with the words around it.
 */
export function alignMovedText([common, ours, theirs]: [string[], string[], string[]]): [string[], string[], string[]] {
  const [own, others] = [findPlaces(common, ours), findPlaces(common, theirs)];
  const isOursMoved = isMoved(own);
  if (!isOursMoved && !isMoved(others)) return [common, ours, theirs];
  const [leader, follower, text] = isOursMoved ? [own, others, theirs] : [others, own, ours];
  const order = sortByRank(leader);
  const ranks = text.map(() => -1);
  for (const [rank, from] of order.entries()) {
    const place = follower[from] ?? -1;
    if (place >= 0) ranks[place] = rank;
  }
  const pick = (characters: string[], places: number[]) => places.map((place) => characters[place] ?? '');
  const [base, followed] = [pick(common, order), pick(text, sortByRank(ranks))];
  return isOursMoved ? [base, ours, followed] : [base, followed, theirs];
}
