import { dequal } from 'dequal';
import { generateUuid } from '../ids';
import {
  applyEdits,
  findEdits,
  isRewrite,
  keepWrittenWords,
  shiftPlace,
  type TextEdit,
  toMergedRuns,
  withoutRepeated,
} from '../mergeText';
import { alignMovedText } from '../movedText';
import type { EditorBlock } from '../records';
import { areInWord, isLineBreak, joinLists, toCharacters, toLineBreak } from '../textCharacters';
import { runsToText } from '../textRuns';
import { areSameBlocks, blockIdsOf, isSame, sameIds } from './blockIdentity';
import { getNestedBlocks, getTextRuns, isSplittableTextBlock } from './blocks';
import { findBlockPlace } from './blockTree';
import { traitsOf } from './blockTypes';
import { groupBlocks } from './movedBlocks';
import { type BlockTextSelection, caretAt } from './textSelection';

/*
 * Neighboring lines as one text. Each begins with a character of its own that names it, so splitting a line inserts a
 * character, joining two removes one, and all words stay where they were written.
 */

type Blocks = readonly EditorBlock[];
type ReadLine = (line: EditorBlock) => string[];

const isLine = (block: EditorBlock) => isSplittableTextBlock(block) && getNestedBlocks(block).length === 0;

/** A divider or an image that was put at the start of a line has its id, but is another block than the line. */
const nameOf = (block: EditorBlock) => (traitsOf(block.type).text ? block.id : `${block.id}*`);

const byName = (blocks: Blocks) => new Map(blocks.map((block) => [nameOf(block), block]));

const readRuns: ReadLine = (line) => toCharacters(getTextRuns(line));
const readText: ReadLine = (line) => runsToText(getTextRuns(line)).split('');
/** Of a block that is no line, only its place belongs to the text. */
const toText = (blocks: Blocks, read: ReadLine, isText: (name: string) => boolean = () => true) =>
  joinLists(
    blocks.flatMap((block) => {
      const name = nameOf(block);
      return [[toLineBreak(name)], isLine(block) && isText(name) ? read(block) : []];
    }),
  );

/** A line that one side removed and the other one changed stays. */
function keepChangedLines(
  edits: TextEdit[],
  text: string[],
  isChanged: (name: string) => boolean,
  changes: TextEdit[],
) {
  let kept = edits;
  const starts = [...text.keys()].filter((at) => isLineBreak(text[at]));
  for (const [index, start] of starts.entries()) {
    const end = starts[index + 1] ?? text.length;
    const isRewritten = changes.some((edit) => edit.start > start && edit.start < end && isRewrite(edit));
    const from = start + (isRewritten ? 1 : 0);
    if (!isRewritten && !isChanged(text[start]?.slice(1) ?? '')) continue;
    kept = kept.flatMap((edit) => {
      if (edit.start > from || edit.end < end) return [edit];
      // What was written in its place stands behind it now.
      const space = areInWord(text[end - 1], edit.inserted[0]) ? [' '] : [];
      return [
        { start: edit.start, end: Math.max(edit.start, start), inserted: [] },
        { ...edit, start: end, inserted: [...space, ...edit.inserted] },
      ];
    });
  }
  return kept;
}

/** What was typed at the end of a line stays there when the other side has begun new ones below it. */
function splitEdit({ start, end, inserted }: TextEdit): [TextEdit, TextEdit] {
  const head = inserted.findIndex(isLineBreak);
  const length = head < 0 ? inserted.length : head;
  return [
    { start, end: start, inserted: inserted.slice(0, length) },
    { start, end, inserted: inserted.slice(length) },
  ];
}

function mergeLines(versions: [Blocks, Blocks, Blocks], isText: (name: string) => boolean, mayHoldOurs: boolean) {
  const known = versions.map(byName);
  const isChangedIn = (side: 1 | 2) => (name: string) => {
    const [was, now] = [known[0]?.get(name), known[side]?.get(name)];
    return was !== undefined && now !== undefined && !isSame(now, was);
  };
  const read = (version: Blocks) => toText(version, readRuns, isText);
  const [common, ours, theirs] = alignMovedText([read(versions[0]), read(versions[1]), read(versions[2])]);
  const text = [...common];
  let others = findEdits(common, theirs, text);
  let own = findEdits(common, ours, text);
  if (mayHoldOurs) [own, others] = withoutRepeated(own, others);
  [own, others] = [
    keepChangedLines(own, common, isChangedIn(2), others),
    keepChangedLines(others, common, isChangedIn(1), own),
  ];
  const edits = [...keepWrittenWords(text, own, others), ...keepWrittenWords(text, others, own)].map(splitEdit);
  const merged = applyEdits(text, [...edits.map(([head]) => head), ...edits.map(([, tail]) => tail)]);
  const lines: Array<{ name: string; characters: string[] }> = [];
  let line: (typeof lines)[number] | undefined;
  for (const character of merged) {
    if (isLineBreak(character)) {
      const next = { name: character.slice(1), characters: [] };
      lines.push(next);
      // Words that were joined to the line above stay there, also when something else came between the two.
      if (isText(next.name)) line = next;
      continue;
    }
    if (!line) {
      const removed = [...(known[0]?.keys() ?? [])].find((name) => isText(name) && !merged.includes(toLineBreak(name)));
      line = { name: removed ?? '', characters: [] };
      lines.push(line);
    }
    line.characters.push(character);
  }
  // A line that both sides brought back stands once, where its words are.
  const places = new Map<string, (typeof lines)[number]>();
  for (const next of lines) if (next.characters.length > 0 || !places.has(next.name)) places.set(next.name, next);
  return lines
    .filter((next) => next.characters.length > 0 || places.get(next.name) === next)
    .map(({ name, characters }) => ({ name, children: toMergedRuns(characters) }));
}

/** Whether no words can have left their line: all versions have the same ones, and no side that changed several did so where the other one wrote. */
function areApart([common, ours, theirs]: [Blocks, Blocks, Blocks]): boolean {
  const sides = [ours, theirs];
  if (!sides.every((side) => sameIds(blockIdsOf(side), blockIdsOf(common)))) return false;
  const changed = sides.map((side) => common.flatMap((block, at) => (isSame(side[at] ?? block, block) ? [] : at)));
  const [own = [], others = []] = changed;
  return changed.every(({ length }) => length < 2) || !own.some((at) => others.includes(at));
}

/** How many blocks all versions have in common from one end on. */
function countSameBlocks([common = [], ...sides]: Blocks[], step: 1 | -1): number {
  const at = (blocks: Blocks, index: number) => blocks[step > 0 ? index : blocks.length - 1 - index];
  let count = 0;
  for (; count < common.length; count += 1) {
    const block = at(common, count);
    const isKept = sides.every((side) => {
      const same = at(side, count);
      return block && same && block.id === same.id && isSame(block, same);
    });
    if (!isKept) break;
  }
  return count;
}

/**
 * Three versions of a page in which the lines that either side split or joined are the same ones, with the words of both.
 */
export function mergeLineBreaks(pages: [Blocks, Blocks, Blocks], mayHoldOurs: boolean): Blocks[] {
  const [common, ...sides] = pages;
  if (areApart(pages) || sides.some((side) => areSameBlocks(side, common))) return pages;
  const start = countSameBlocks(pages, 1);
  const end = Math.min(countSameBlocks(pages, -1), ...pages.map(({ length }) => length - start));
  const cut = (page: Blocks) => page.slice(start, page.length - end);
  const versions: [Blocks, Blocks, Blocks] = [cut(common), cut(pages[1]), cut(pages[2])];
  const known = versions.map(byName);
  const blocks = byName(versions.flat());
  // Only the places count of lines that all sides have left as they were, and of those that became something else.
  const texts = new Set<string>();
  for (const [name, block] of blocks) {
    const lines = known.map((version) => version.get(name));
    const isKept = lines.every((line) => line && isSame(line, block));
    if (!isKept && lines.every((line) => !line || isLine(line))) texts.add(name);
  }
  const isText = (name: string) => texts.has(name);
  const merged = mergeLines(versions, isText, mayHoldOurs);
  const ids = new Set<string>();
  const newIds = merged.map(({ name }) => {
    const id = blocks.get(name)?.id ?? '';
    const isTaken = ids.has(id);
    ids.add(id);
    return isTaken ? generateUuid() : id;
  });
  return pages.map((page, at) => {
    const lines = merged.flatMap(({ name, children }, index) => {
      // Whether any other block stays is decided for each one by itself.
      const block = known[at]?.get(name) ?? (isText(name) && blocks.get(name));
      if (!block) return [];
      const id = newIds[index] ?? block.id;
      const isKept = id === block.id && (!isText(name) || dequal(getTextRuns(block), children));
      return isKept ? block : { ...block, id, ...(isText(name) && { children }) };
    });
    return [...page.slice(0, start), ...lines, ...page.slice(page.length - end)];
  });
}

/** Where the caret belongs when its line was split, joined or removed from outside; null when it can stay. */
export function followCaret(
  before: EditorBlock[],
  after: EditorBlock[],
  { blockId, start }: BlockTextSelection,
): BlockTextSelection | null {
  const was = findBlockPlace(before, blockId);
  if (!was || !isLine(was.block)) return null;
  const above = was.siblings.slice(0, was.siblings.indexOf(was.block) + 1);
  const first = above.findLast((line) => findBlockPlace(after, line.id));
  const siblings = (first && findBlockPlace(after, first.id)?.siblings) ?? after;
  const [old, now] = [byName(was.siblings), byName(siblings)];
  const groups = [...groupBlocks(was.siblings, (line) => now.has(line), nameOf)];
  const [name = '', lines = []] = groups.find(([, group]) => group.includes(was.block)) ?? [];
  const later = groupBlocks(siblings, (line) => old.has(line), nameOf).get(name) ?? [];
  const place = toText(lines.slice(0, lines.indexOf(was.block)), readText).length + 1 + start;
  let left = shiftPlace(place, findEdits(toText(lines, readText), toText(later, readText)));
  for (const line of later) {
    const { length } = toText([line], readText);
    if (left <= length) return line.id === blockId ? null : caretAt(line.id, Math.max(0, left - 1));
    left -= length;
  }
  return null;
}
