import { areSameBlocks, blockIdsOf, diffBlockLists } from '../../shared/blocks/blockIdentity';
import { getTextRuns } from '../../shared/blocks/blocks';
import { findBlock } from '../../shared/blocks/blockTree';
import { mergeBlock, mergeBlocks, withoutRepeatedDatabases } from '../../shared/blocks/mergeBlocks';
import { getBlockPlainText } from '../../shared/blocks/plainText';
import type { BlockTextSelection } from '../../shared/blocks/textSelection';
import { shiftOffset } from '../../shared/mergeText';
import type { EditorBlock } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import type { TextRange } from './textRange';

const UNDO_LIMIT = 100;
const MERGE_WINDOW_MS = 1000;

/** What was selected beside a step: text of one block, or of several. */
export type StepSelection = BlockTextSelection | TextRange | null;

/** One step back or forward: the page on both sides of it. */
export interface EditorUndoEntry {
  before: EditorBlock[];
  after: EditorBlock[];
  selectionBefore: StepSelection;
  selectionAfter: StepSelection;
  mergeKey: string | null;
  takesNext?: boolean;
  /** What the step cut, as the clipboard holds it. */
  cut?: string;
  timestamp: number;
}

export interface EditorHistory {
  undo: EditorUndoEntry[];
  redo: EditorUndoEntry[];
}

export function createEditorHistory(): EditorHistory {
  return { undo: [], redo: [] };
}

export interface UndoStepOptions {
  /** Names a typing group: steps of one group within a second become one. */
  mergeKey?: string | null;
  /** Becomes part of the last step, whatever and however old that is. */
  joinsLast?: boolean;
  /** The next change within a second is part of this step, as what is written over a selection. */
  takesNext?: boolean;
  cut?: string;
  selectionBefore?: StepSelection;
  selectionAfter?: StepSelection;
  timestamp?: number;
}

function pushLimited(list: EditorUndoEntry[], entry: EditorUndoEntry): void {
  list.push(entry);
  if (list.length > UNDO_LIMIT) list.shift();
}

/** The same places between the words after others wrote in the blocks. */
function followText(selection: StepSelection, was: EditorBlock[], is: EditorBlock[]): StepSelection {
  const follow = (blockId: string, offset: number) => {
    const [earlier, later] = [was, is].map((blocks) => findBlock(blocks, blockId));
    // Code is stored with escaped characters, which count as one.
    if (!earlier || !later || earlier === later || later.type === 'code') return offset;
    return shiftOffset(offset, runsToText(getTextRuns(earlier)), runsToText(getTextRuns(later)));
  };
  if (!selection) return null;
  if ('first' in selection) {
    const [first, last] = [selection.first, selection.last].map((place) => ({
      ...place,
      offset: follow(place.blockId, place.offset),
    }));
    return first && last ? { first, last } : null;
  }
  const { blockId, start, end } = selection;
  return { blockId, start: follow(blockId, start), end: follow(blockId, end) };
}

const lengthOf = (block: EditorBlock) => runsToText(getTextRuns(block)).length;

/** What others have written since the step belongs to both of its sides, so that undoing it leaves that in place. */
function rebase(entry: EditorUndoEntry, current: EditorBlock[]): void {
  const { before, after } = entry;
  if (after === current) return;
  const [old, now] = [new Set(blockIdsOf(before)), new Set(blockIdsOf(current))];
  const known = new Map(after.map((block) => [block.id, block]));
  const united = mergeBlocks(after, current, before, false).flatMap((block) => {
    const removed = now.has(block.id) ? undefined : known.get(block.id);
    // What they removed stays removed, unless the step brings words back to it.
    if (removed && lengthOf(block) <= lengthOf(removed)) return [];
    const made = old.has(block.id) ? undefined : known.get(block.id);
    if (!made) return [block];
    // Its proportions only came when it had loaded.
    if (made.type === 'image' && getBlockPlainText(made) === getBlockPlainText(block)) return [];
    // A database changes without steps. Of any other block that the step made, only their words stay.
    const emptied = { ...made, children: getTextRuns(made).map((run) => ({ ...run, text: '' })) };
    return made.type === 'database' ? [] : [mergeBlock(made, block, emptied) ?? block];
  });
  entry.before = withoutRepeatedDatabases(united);
  entry.after = current;
  entry.selectionBefore = followText(entry.selectionBefore, before, entry.before);
  entry.selectionAfter = followText(entry.selectionAfter, after, current);
}

export function pushUndoEntry(
  history: EditorHistory,
  before: EditorBlock[],
  after: EditorBlock[],
  {
    mergeKey = null,
    joinsLast = false,
    takesNext = false,
    cut,
    selectionBefore = null,
    selectionAfter = null,
    timestamp = Date.now(),
  }: UndoStepOptions = {},
): void {
  const { sameOrder, changed } = diffBlockLists(before, after);
  if (sameOrder && changed.length === 0) return;

  const last = history.undo.at(-1);
  const continuesLast =
    last !== undefined &&
    cut === undefined &&
    (joinsLast ||
      ((last.takesNext || (mergeKey !== null && last.mergeKey === mergeKey)) &&
        timestamp - last.timestamp < MERGE_WINDOW_MS));

  if (continuesLast) {
    rebase(last, before);
    last.after = after;
    if (!joinsLast) Object.assign(last, { selectionAfter, mergeKey, takesNext, cut });
    last.timestamp = timestamp;
  } else {
    pushLimited(history.undo, { before, after, selectionBefore, selectionAfter, mergeKey, takesNext, cut, timestamp });
  }
  history.redo.length = 0;
}

/** The page as it was before the last step, when this is what that step cut. */
export function findCut(history: EditorHistory, cut: string, current: EditorBlock[]): EditorUndoEntry | null {
  const last = history.undo.at(-1);
  if (!last || last.cut !== cut) return null;
  rebase(last, current);
  return last;
}

export type HistoryDirection = 'undo' | 'redo';

/** Takes the latest step that still changes something: `before` is the page without it. */
export function applyUndoRedo(
  history: EditorHistory,
  direction: HistoryDirection,
  current: EditorBlock[],
): EditorUndoEntry | null {
  for (let entry = history[direction].pop(); entry; entry = history[direction].pop()) {
    rebase(entry, current);
    const { before, selectionBefore, selectionAfter } = entry;
    if (areSameBlocks(before, current)) continue;
    pushLimited(history[direction === 'undo' ? 'redo' : 'undo'], {
      before: current,
      after: before,
      selectionBefore: selectionAfter,
      selectionAfter: selectionBefore,
      mergeKey: null,
      timestamp: Date.now(),
    });
    return entry;
  }
  return null;
}
