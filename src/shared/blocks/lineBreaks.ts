import { dequal } from 'dequal';
import {
  applyEdits,
  findEdits,
  isLineBreak,
  isRewrite,
  joinLists,
  shiftPlace,
  type TextEdit,
  toCharacters,
  toLineBreak,
  toRuns,
  withoutRepeated,
} from '../mergeText';
import type { EditorBlock } from '../records';
import { runsToText } from '../textRuns';
import { areSameBlocks, blockIdsOf, isSame, sameIds } from './blockIdentity';
import { generateBlockId, getNestedBlocks, getTextRuns, isSplittableTextBlock } from './blocks';
import { findBlockPlace } from './blockTree';
import { traitsOf } from './blockTypes';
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
const toText = (blocks: Blocks, read: ReadLine) =>
  joinLists(blocks.flatMap((block) => [[toLineBreak(nameOf(block))], isLine(block) ? read(block) : []]));

/** Blocks that `isShared`, each with those below it that are not; first those above all of them. */
function groupBlocks(blocks: Blocks, isShared: (name: string) => boolean): Map<string, EditorBlock[]> {
  let group: EditorBlock[] = [];
  const groups = new Map([['', group]]);
  for (const block of blocks) {
    const name = nameOf(block);
    if (isShared(name) && !groups.has(name)) {
      group = [];
      groups.set(name, group);
    }
    group.push(block);
  }
  return groups;
}

/** What differs between two versions of neighboring lines; `text` is a copy of the earlier one, and gets other marks. */
function findLineEdits(before: Blocks, after: Blocks, read: ReadLine, text?: string[]): TextEdit[] {
  const [old, now] = [byName(before), byName(after)];
  const later = groupBlocks(after, (name) => old.has(name));
  let offset = 0;
  return [...groupBlocks(before, (name) => now.has(name))].flatMap(([name, lines]) => {
    const was = toText(lines, read);
    const edits = findEdits(was, toText(later.get(name) ?? [], read), text, offset);
    offset += was.length;
    return edits;
  });
}

/** A line that one side removed and the other one changed stays. */
function keepChangedLines(edits: TextEdit[], common: Blocks, changed: Blocks, changes: TextEdit[]): TextEdit[] {
  const known = byName(changed);
  let start = 0;
  let kept = edits;
  for (const line of common) {
    const end = start + toText([line], readRuns).length;
    const now = known.get(nameOf(line));
    const isRewritten = changes.some((edit) => edit.start > start && edit.start < end && isRewrite(edit));
    const from = start + (isRewritten ? 1 : 0);
    if (isRewritten || (now && !isSame(now, line))) {
      kept = kept.flatMap((edit) =>
        edit.start > from || edit.end < end
          ? [edit]
          : [
              { start: edit.start, end: Math.max(edit.start, start), inserted: [] },
              { ...edit, start: end },
            ],
      );
    }
    start = end;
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

function mergeLines(
  [common = [], ours = [], theirs = []]: Blocks[],
  isText: (name: string) => boolean,
  mayHoldOurs: boolean,
) {
  const text = toText(common, readRuns);
  let others = findLineEdits(common, theirs, readRuns, text);
  let own = findLineEdits(common, ours, readRuns, text);
  if (mayHoldOurs) [own, others] = withoutRepeated(own, others);
  const edits = [...keepChangedLines(own, common, theirs, others), ...keepChangedLines(others, common, ours, own)].map(
    splitEdit,
  );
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
      const removed = common.map(nameOf).find((name) => isText(name) && !merged.includes(toLineBreak(name)));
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
    .map(({ name, characters }) => ({ name, children: toRuns(characters) }));
}

const haveSameIds = ([first = [], ...others]: Blocks[]) =>
  others.every((blocks) => sameIds(blockIdsOf(blocks), blockIdsOf(first)));

/**
 * Three versions of a page in which the lines that either side split or joined are the same ones, with the words of both.
 */
export function mergeLineBreaks(pages: Blocks[], mayHoldOurs: boolean): Blocks[] {
  if (haveSameIds(pages)) return pages;
  const known = pages.map(byName);
  const versions = pages.map((blocks) => groupBlocks(blocks, (name) => known.every((page) => page.has(name))));
  for (const first of versions[0]?.keys() ?? []) {
    const groups = versions.map((version) => version.get(first) ?? []);
    const [common = [], ...sides] = groups;
    if (common.length === 0 || haveSameIds(groups) || sides.some((side) => areSameBlocks(side, common))) continue;
    const blocks = byName(groups.flat());
    const isText = (name: string) => isLine(blocks.get(name) ?? { id: '', type: '' });
    // Moved blocks, and lines that became something else, are merged one by one.
    const isOneText = groups.every(
      (group, at) =>
        group.length === [...blocks.keys()].filter((name) => known[at]?.has(name)).length &&
        group.every((block) => isLine(block) === isText(nameOf(block))),
    );
    if (!isOneText) continue;
    const merged = mergeLines(groups, isText, mayHoldOurs);
    const ids = new Set<string>();
    const newIds = merged.map(({ name }) => {
      const id = blocks.get(name)?.id ?? '';
      const isTaken = ids.has(id);
      ids.add(id);
      return isTaken ? generateBlockId() : id;
    });
    for (const [at, version] of versions.entries()) {
      const same = merged.flatMap(({ name, children }, index) => {
        // Whether any other block stays is decided for each one by itself.
        const block = known[at]?.get(name) ?? (isText(name) && blocks.get(name));
        if (!block) return [];
        const id = newIds[index] ?? block.id;
        const isKept = id === block.id && (!isLine(block) || dequal(getTextRuns(block), children));
        return isKept ? block : { ...block, id, ...(isLine(block) && { children }) };
      });
      version.set(first, same);
    }
  }
  return versions.map((version) => [...version.values()].flat());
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
  const groups = [...groupBlocks(was.siblings, (name) => now.has(name))];
  const [name = '', lines = []] = groups.find(([, group]) => group.includes(was.block)) ?? [];
  const later = groupBlocks(siblings, (line) => old.has(line)).get(name) ?? [];
  const place = toText(lines.slice(0, lines.indexOf(was.block)), readText).length + 1 + start;
  let left = shiftPlace(place, findLineEdits(lines, later, readText));
  for (const line of later) {
    const { length } = toText([line], readText);
    if (left <= length) return line.id === blockId ? null : caretAt(line.id, Math.max(0, left - 1));
    left -= length;
  }
  return null;
}
