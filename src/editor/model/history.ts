import type { EditorBlock } from '../../shared/records';
import { blockIdsOf, diffBlockLists, sameBlock, sameIds } from './blockIdentity';
import { mergeSyncedBlock } from './mergeBlocks';
import type { BlockTextSelection } from './textSelection';

const UNDO_LIMIT = 100;
const MERGE_WINDOW_MS = 1000;

/** One step back or forward. It restores the blocks it changed and refuses a page that it does not expect. */
export interface EditorUndoEntry {
  blocks: EditorBlock[];
  expectedBlockIds: readonly string[];
  changedBlockIds: readonly string[];
  expectedChangedBlocks: readonly EditorBlock[];
  selection: BlockTextSelection | null;
  expectedSelection: BlockTextSelection | null;
  mergeKey: string | null;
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
  selectionBefore?: BlockTextSelection | null;
  selectionAfter?: BlockTextSelection | null;
  timestamp?: number;
}

function pushLimited(list: EditorUndoEntry[], entry: EditorUndoEntry): void {
  list.push(entry);
  if (list.length > UNDO_LIMIT) list.shift();
}

function holdsExpectedBlocks(entry: EditorUndoEntry, blocks: readonly EditorBlock[]): boolean {
  if (!sameIds(entry.expectedBlockIds, blockIdsOf(blocks))) return false;
  // Both lists are in page order, so one walk finds them all.
  let next = 0;
  for (const block of blocks) {
    const expected = entry.expectedChangedBlocks[next];
    if (!expected) break;
    if (block.id !== expected.id) continue;
    if (!sameBlock(expected, block)) return false;
    next += 1;
  }
  return true;
}

export function pushUndoEntry(
  history: EditorHistory,
  before: EditorBlock[],
  after: EditorBlock[],
  {
    mergeKey = null,
    joinsLast = false,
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
    (joinsLast || (mergeKey !== null && last.mergeKey === mergeKey && timestamp - last.timestamp < MERGE_WINDOW_MS)) &&
    holdsExpectedBlocks(last, before);

  if (continuesLast) {
    const ids = new Set([...last.changedBlockIds, ...changed.map((block) => block.id)]);
    last.changedBlockIds = [...ids];
    last.expectedChangedBlocks = ids.size === changed.length ? changed : after.filter((block) => ids.has(block.id));
    last.expectedBlockIds = blockIdsOf(after);
    if (!joinsLast) last.expectedSelection = selectionAfter;
    last.timestamp = timestamp;
  } else {
    pushLimited(history.undo, {
      blocks: before,
      expectedBlockIds: blockIdsOf(after),
      changedBlockIds: changed.map((block) => block.id),
      expectedChangedBlocks: changed,
      selection: selectionBefore,
      expectedSelection: selectionAfter,
      mergeKey,
      timestamp,
    });
  }
  history.redo.length = 0;
}

/** The entry's blocks in its order: those it changed as they were, the others as they are now. */
function restoreUndoBlocks(
  entryBlocks: readonly EditorBlock[],
  current: readonly EditorBlock[],
  changedIds: readonly string[],
): EditorBlock[] {
  const changed = new Set(changedIds);
  const now = new Map(current.map((block) => [block.id, block]));
  return entryBlocks.map((block) => (changed.has(block.id) ? block : (now.get(block.id) ?? block)));
}

/** Other pages write into a synced block too. A step takes back what it did there, and leaves what they wrote. */
function rebaseSyncedBlocks(entry: EditorUndoEntry, current: readonly EditorBlock[]): void {
  entry.expectedChangedBlocks = entry.expectedChangedBlocks.map((expected) => {
    if (expected.type !== 'synced_block') return expected;
    const isThatBlock = ({ id, type }: EditorBlock) => id === expected.id && type === expected.type;
    const [wanted, now] = [entry.blocks.find(isThatBlock), current.find(isThatBlock)];
    if (!wanted || !now || sameBlock(expected, now)) return expected;
    entry.blocks = entry.blocks.map((block) => (block === wanted ? mergeSyncedBlock(expected, wanted, now) : block));
    return now;
  });
}

export type HistoryDirection = 'undo' | 'redo';

/** The block list one step back or forward, or null. History that no longer fits the page is thrown away. */
export function applyUndoRedo(
  history: EditorHistory,
  direction: HistoryDirection,
  current: EditorBlock[],
): EditorBlock[] | null {
  const entry = history[direction].at(-1);
  if (!entry) return null;
  rebaseSyncedBlocks(entry, current);
  if (!holdsExpectedBlocks(entry, current)) {
    history.undo.length = 0;
    history.redo.length = 0;
    return null;
  }
  history[direction].pop();
  const restored = restoreUndoBlocks(entry.blocks, current, entry.changedBlockIds);
  const changed = new Set(entry.changedBlockIds);
  pushLimited(history[direction === 'undo' ? 'redo' : 'undo'], {
    blocks: current,
    expectedBlockIds: blockIdsOf(restored),
    changedBlockIds: entry.changedBlockIds,
    expectedChangedBlocks: restored.filter((block) => changed.has(block.id)),
    selection: entry.expectedSelection,
    expectedSelection: entry.selection,
    mergeKey: null,
    timestamp: Date.now(),
  });
  return restored;
}
