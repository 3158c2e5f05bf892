import { dequal } from 'dequal';
import type { EditorBlock } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import { blockIdsOf, blocksToJson, sameBlock, sameIds } from './blockIdentity';
import { getNestedBlocks, getTextRuns, isSplittableTextBlock } from './blocks';
import { findBlockPlace } from './blockTree';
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
} from './mergeText';
import { type BlockTextSelection, caretAt } from './textSelection';

/*
 * Neighboring lines as one text. Each begins with a character of its own that names it, so splitting a line inserts a
 * character, joining two removes one, and all words stay where they were written.
 */

type Blocks = readonly EditorBlock[];
type ReadLine = (line: EditorBlock) => string[];

const isLine = (block: EditorBlock) => isSplittableTextBlock(block) && getNestedBlocks(block).length === 0;

const byId = (blocks: Blocks) => new Map(blocks.map((block) => [block.id, block]));

const readRuns: ReadLine = (line) => toCharacters(getTextRuns(line));
const readText: ReadLine = (line) => runsToText(getTextRuns(line)).split('');
const toText = (lines: Blocks, read: ReadLine) =>
  joinLists(lines.flatMap((line) => [[toLineBreak(line.id)], read(line)]));

/** Blocks that `isShared`, each with those below it that are not; first those above all of them. */
function groupBlocks(blocks: Blocks, isShared: (id: string) => boolean): Map<string, EditorBlock[]> {
  let group: EditorBlock[] = [];
  const groups = new Map([['', group]]);
  for (const block of blocks) {
    if (isShared(block.id) && !groups.has(block.id)) {
      group = [];
      groups.set(block.id, group);
    }
    group.push(block);
  }
  return groups;
}

/** What differs between two versions of neighboring lines; `text` is a copy of the earlier one, and gets other marks. */
function findLineEdits(before: Blocks, after: Blocks, read: ReadLine, text?: string[]): TextEdit[] {
  const [old, now] = [byId(before), byId(after)];
  const later = groupBlocks(after, (id) => old.has(id));
  let offset = 0;
  return [...groupBlocks(before, (id) => now.has(id))].flatMap(([id, lines]) => {
    const was = toText(lines, read);
    const edits = findEdits(was, toText(later.get(id) ?? [], read), text, offset);
    offset += was.length;
    return edits;
  });
}

/** A line that one side removed and the other one changed stays. */
function keepChangedLines(edits: TextEdit[], common: Blocks, changed: Blocks, changes: TextEdit[]): TextEdit[] {
  const known = byId(changed);
  let start = 0;
  let kept = edits;
  for (const line of common) {
    const end = start + 1 + readRuns(line).length;
    const now = known.get(line.id);
    const isRewritten = changes.some((edit) => edit.start > start && edit.start < end && isRewrite(edit));
    const from = start + (isRewritten ? 1 : 0);
    if (isRewritten || (now && !sameBlock(now, line))) {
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

function mergeLines(common: Blocks, ours: Blocks, theirs: Blocks, mayHoldOurs: boolean) {
  const text = toText(common, readRuns);
  let others = findLineEdits(common, theirs, readRuns, text);
  let own = findLineEdits(common, ours, readRuns, text);
  if (mayHoldOurs) [own, others] = withoutRepeated(own, others);
  const edits = [...keepChangedLines(own, common, theirs, others), ...keepChangedLines(others, common, ours, own)].map(
    splitEdit,
  );
  const merged = applyEdits(text, [...edits.map(([head]) => head), ...edits.map(([, tail]) => tail)]);
  const lines: Array<{ id: string; characters: string[] }> = [];
  for (const character of merged) {
    if (isLineBreak(character)) lines.push({ id: character.slice(1), characters: [] });
    else if (lines.length === 0) lines.push({ id: common[0]?.id ?? '', characters: [character] });
    else lines.at(-1)?.characters.push(character);
  }
  return lines.map(({ id, characters }) => ({ id, children: toRuns(characters) }));
}

const haveSameIds = ([first = [], ...others]: Blocks[]) =>
  others.every((blocks) => sameIds(blockIdsOf(blocks), blockIdsOf(first)));

/**
 * Three versions of a page in which the lines that either side split or joined are the same ones, with the words of both.
 */
export function mergeLineBreaks(pages: Blocks[], mayHoldOurs: boolean): Blocks[] {
  if (haveSameIds(pages)) return pages;
  const known = pages.map(byId);
  const versions = pages.map((blocks) => groupBlocks(blocks, (id) => known.every((page) => page.has(id))));
  for (const id of versions[0]?.keys() ?? []) {
    const groups = versions.map((version) => version.get(id) ?? []);
    const runs = groups.map((group) => group.slice(0, [...group.map(isLine), false].indexOf(false)));
    const [common = [], ours = [], theirs = []] = runs;
    if (common.length === 0 || haveSameIds(runs)) continue;
    if ([ours, theirs].some((lines) => blocksToJson(lines) === blocksToJson(common))) continue;
    const lines = byId(runs.flat());
    // Moved ones are merged one by one.
    if (runs.some(({ length }, at) => length !== [...lines.keys()].filter((line) => known[at]?.has(line)).length))
      continue;
    const merged = mergeLines(common, ours, theirs, mayHoldOurs);
    for (const [at, version] of versions.entries()) {
      const same = merged.flatMap(({ id: lineId, children }) => {
        const line = known[at]?.get(lineId) ?? lines.get(lineId);
        return line ? (dequal(getTextRuns(line), children) ? line : { ...line, children }) : [];
      });
      version.set(id, [...same, ...(groups[at]?.slice(runs[at]?.length) ?? [])]);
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
  const id = above.findLast((line) => findBlockPlace(after, line.id))?.id ?? '';
  const siblings = findBlockPlace(after, id)?.siblings ?? after;
  const [old, now] = [byId(was.siblings), byId(siblings)];
  const lines = groupBlocks(was.siblings, (line) => now.has(line)).get(id) ?? [];
  const later = groupBlocks(siblings, (line) => old.has(line)).get(id) ?? [];
  const place = toText(lines.slice(0, lines.indexOf(was.block)), readText).length + 1 + start;
  let left = shiftPlace(place, findLineEdits(lines, later, readText));
  for (const line of later) {
    const { length } = readText(line);
    if (left <= length + 1) return line.id === blockId ? null : caretAt(line.id, Math.max(0, left - 1));
    left -= length + 1;
  }
  return null;
}
