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

/** Where a caret belongs after its text was changed from outside. */
export function shiftOffset(offset: number, before: string, after: string): number {
  const { start, end, inserted } = findEdit(before.split(''), after.split(''));
  return offset <= start ? offset : start + inserted.length + Math.max(0, offset - end);
}

const toCharacters = (runs: RichTextSpan[]) =>
  runs.flatMap((run) => Array.from(run.text, (text) => ({ ...run, text })));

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

const insertedText = ({ inserted }: TextEdit) => inserted.map(({ text }) => text).join('');
const isRewrite = ({ start, end, inserted }: TextEdit) => end > start && inserted.length > 0;

/** A save whose answer was lost comes back as the other side's edit, and has been typed on from since. */
const continues = (later: TextEdit, earlier: TextEdit) =>
  later.start === earlier.start && later.end >= earlier.end && insertedText(later).includes(insertedText(earlier));

/** Two versions of a text that were made from a common one, with the edits of both. Null where both rewrote one place. */
export function mergeText(common: RichTextSpan[], ours: RichTextSpan[], theirs: RichTextSpan[]): RichTextSpan[] | null {
  if (dequal(ours, common)) return theirs;
  if (dequal(theirs, common)) return ours;
  const base = toCharacters(common);
  const [own, other] = [findEdit(base, toCharacters(ours)), findEdit(base, toCharacters(theirs))];
  if (continues(own, other)) return ours;
  if (continues(other, own)) return theirs;
  const [first, second] = (other.start - own.start || other.end - own.end) < 0 ? [other, own] : [own, other];
  if (second.start < first.end && (isRewrite(first) || isRewrite(second))) return null;
  return toRuns([
    ...base.slice(0, first.start),
    ...first.inserted,
    ...base.slice(first.end, second.start),
    ...second.inserted,
    ...base.slice(Math.max(first.end, second.end)),
  ]);
}
