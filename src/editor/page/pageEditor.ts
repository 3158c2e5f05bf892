import type { PageDocument, TextReader } from '../../data/pages/pageDocument';
import { blockToJson } from '../../shared/blocks/blockIdentity';
import { createBlockOfType, databasesIn, getTextRuns, getToggleContent, isListBlock } from '../../shared/blocks/blocks';
import { editSiblings, findBlock, findBlockPlace, replaceBlock } from '../../shared/blocks/blockTree';
import { blockForCaret } from '../../shared/blocks/columns';
import { followCaret } from '../../shared/blocks/lineBreaks';
import { type BlockTextSelection, caretAt } from '../../shared/blocks/textSelection';
import type { EditorBlock } from '../../shared/records';
import { getBlockIdRange } from '../model/blockLists';
import { findChange, isChangedAt } from '../model/changedPlace';
import {
  applyUndoRedo,
  createEditorHistory,
  type EditorHistory,
  type EditorUndoEntry,
  findCut,
  type HistoryDirection,
  pushUndoEntry,
  type StepSelection,
} from '../model/history';
import {
  indentListBlock,
  type MergeDirection,
  mergeTextBlocks,
  runsLength,
  type StructuralChange,
  splitTextBlock,
} from '../model/splitMerge';
import type { TextRange } from '../model/textRange';
import type { BlockEditingController } from '../text/editing';
import { EditorStore } from './editorStore';

export type NoticeType = 'success' | 'info' | 'warning' | 'error';

export interface PageEditorHost {
  isLocked(): boolean;
  /** What to tell the user when the page is read-only for another reason than its lock. */
  lockReason?(): string | undefined;
  /** With `until`, the notice stays for as long as that work runs. */
  notify(type: NoticeType, message: string, until?: Promise<unknown>): void;
  /** Called when a block that has no text editor takes the focus. */
  focusBlockElement(blockId: string, isInBody?: boolean): void;
  /** Takes what is typed next as the name of a new database. */
  nameDatabase?(databaseId: string): void;
  /** Selects text that reaches over several blocks. */
  selectText(range: TextRange): void;
  /** Scrolls to blocks that lie outside of the window; when not all have room there, to the first of these. */
  showBlocks(blockIds: readonly string[]): void;
  /** Whether the keys go into this block. */
  hasFocus(blockId: string): boolean;
  /** Whether the keys go into any text or field of the page. */
  isWriting(): boolean;
}

export interface ChangeOptions {
  /** Steps with the same key within a second become one. */
  mergeKey?: string;
  /** The next change within a second is part of the same step. */
  takesNext?: boolean;
  /** What the change cut, as the clipboard holds it. */
  cut?: string;
  /** Unless it is the text selected in the block that is written in. */
  selectionBefore?: StepSelection;
  selectionAfter?: StepSelection;
}

const STORE_RETRY_MS = 3000;

const LOCKED_MESSAGE = 'Unlock the page to edit it';

/**
 * One screen of an open page: its caret, selection and history, and everything that may happen to the blocks here. Every
 * operation ends in `change`: one place for the history, the screen and the page's document, which saves it.
 */
export class PageEditor implements BlockEditingController, TextReader {
  readonly store: EditorStore;
  private editHistory: EditorHistory = createEditorHistory();
  private lastSelection: BlockTextSelection | null = null;
  private readonly begunSteps = new Set<{ after: EditorUndoEntry | undefined; callOff: () => void }>();
  private historyGroup = 0;
  private isAmending = false;
  /** What arrives late still changes the text, but the focus is another screen's. */
  private hasLeft = false;
  private focusRequest: BlockTextSelection | null = null;
  private readonly focusListeners = new Set<() => void>();
  historyRevision = 0;

  constructor(
    readonly document: PageDocument,
    private readonly host: PageEditorHost,
  ) {
    this.store = new EditorStore(document.blocks);
  }

  /** Shows what others change of the text until the returned function is called. */
  follow(): () => void {
    this.hasLeft = false;
    this.showText(false);
    const stop = this.document.read(this);
    return () => {
      this.hasLeft = true;
      stop();
    };
  }

  get blocks(): EditorBlock[] {
    return this.document.blocks;
  }

  /** Whether the text holds a block, inside others included. */
  hasBlock(id: string): boolean {
    return findBlock(this.blocks, id) !== null;
  }

  get isLocked(): boolean {
    return this.host.isLocked();
  }

  notify(...notice: Parameters<PageEditorHost['notify']>): void {
    this.host.notify(...notice);
  }

  /** Shows a notice and returns false when the page is locked. */
  mayEdit(): boolean {
    if (!this.host.isLocked()) return true;
    this.host.notify('info', this.host.lockReason?.() ?? LOCKED_MESSAGE);
    return false;
  }

  /** The one way a block list changes. False when it is the very same list. */
  change(next: EditorBlock[], options: ChangeOptions = {}): boolean {
    const { mergeKey, takesNext, cut, selectionBefore, selectionAfter } = options;
    const before = this.blocks;
    if (next === before) return false;
    if (mergeKey === undefined) this.breakHistoryGroup();
    pushUndoEntry(this.editHistory, before, next, {
      mergeKey: mergeKey === undefined ? null : `${mergeKey}:${this.historyGroup}`,
      joinsLast: this.isAmending,
      takesNext,
      cut,
      selectionBefore: selectionBefore ?? this.selectionToRestore(),
      selectionAfter,
    });
    this.document.edit(next, this);
    return true;
  }

  /** What was just cut comes back as it was when it is pasted at the same place. */
  pasteBack(cut: string, blockId: string, isInText: boolean): boolean {
    const step = this.isLocked ? null : findCut(this.editHistory, cut, this.blocks);
    const place = step?.selectionAfter;
    if (!step || !place || !('start' in place) || place.blockId !== blockId) return false;
    if (isInText && !this.isAt(place)) return false;
    const { before, selectionBefore: selected } = step;
    if (databasesIn(before).some(({ id }) => !this.hasBlock(id) && this.document.databases.hasMovedAway(id)))
      return false;
    const end = selected && 'last' in selected ? selected.last : null;
    const last = end && findBlock(before, end.blockId);
    const block = last && blockForCaret(last, true);
    const caret = block && caretAt(block.id, Math.min(end.offset, runsLength(getTextRuns(block))));
    this.change(before, { selectionAfter: caret });
    if (caret) this.requestFocus(caret);
    return true;
  }

  get lastStep(): EditorUndoEntry | undefined {
    return this.editHistory.undo.at(-1);
  }

  /** Whether the last step cut something. */
  get hasCut(): boolean {
    return this.lastStep?.cut !== undefined;
  }

  /**
   * Something was asked for now that comes into the text later. Until it is there, and the returned function was called, an
   * undo calls it off before it reaches what was done earlier.
   */
  beginStep(callOff: () => void): () => void {
    this.breakHistoryGroup();
    const begun = { after: this.lastStep, callOff };
    this.begunSteps.add(begun);
    return () => this.begunSteps.delete(begun);
  }

  /** Brings back what the last step took out to make room for something else. */
  restoreReplaced(): void {
    const last = this.lastStep;
    if (last?.takesNext && last.cut !== undefined) this.history('undo');
  }

  /** Whoever points at a line wants the blocks that were cut there, and not where they stood. */
  forgetCutBlocks = (): void => {
    const last = this.lastStep;
    if (last?.selectionBefore && 'first' in last.selectionBefore && last.selectionBefore.first.isWhole)
      last.cut = undefined;
  };

  /** A block's own change of itself: the given fields over the old ones, or a whole block of another type. */
  handleBlockChange(blockId: string, changes: Partial<EditorBlock>): void {
    const block = findBlock(this.blocks, blockId);
    if (!block || this.isLocked) return;
    const isReplaced = changes.type !== undefined && changes.type !== block.type;
    const next: EditorBlock = isReplaced
      ? { ...changes, id: blockId, type: changes.type ?? block.type }
      : { ...block, ...changes, id: blockId };
    if (blockToJson(next) === blockToJson(block)) return;
    if (block.type === 'database') {
      // It saves its own changes, which an undo here would overwrite.
      this.document.showText(replaceBlock(this.blocks, blockId, next));
      return;
    }
    this.change(replaceBlock(this.blocks, blockId, next), { mergeKey: blockId });
  }

  /** Runs a change that the user did not make themselves, so that it is no undo step of its own. */
  amend(change: () => void): void {
    this.isAmending = true;
    try {
      change();
    } finally {
      this.isAmending = false;
    }
  }

  /** When others have changed it, the caret keeps its place between the same words. */
  showText(isOwn: boolean): void {
    const { blocks: before, activeId } = this.store.get();
    const [selection, { blocks }] = [this.lastSelection, this];
    if (blocks === before) return;
    const isWriting = !isOwn && selection?.blockId === activeId && this.host.hasFocus(activeId ?? '');
    const caret = isWriting && selection ? followCaret(before, blocks, selection) : null;
    this.store.setBlocks(blocks);
    if (activeId && !this.hasBlock(activeId)) this.store.setActive(null);
    if (caret) this.requestFocus(caret);
  }

  forgetHistory(): void {
    this.editHistory = createEditorHistory();
  }

  /** Keeps a new database's view waiting until its row is stored: the view would create another one. */
  async prepareDatabase(databaseId: string): Promise<void> {
    this.store.setPreparing(databaseId, true);
    await Promise.resolve();
    while (this.hasBlock(databaseId) && !(await this.document.queue.flushQueue())) {
      await new Promise((resolve) => setTimeout(resolve, STORE_RETRY_MS));
    }
    this.store.setPreparing(databaseId, false);
  }

  // Focus

  /** Puts the caret into a block; "end" is after its last character. */
  focusBlock(blockId: string, offset: number | 'end' = 0): void {
    const block = findBlock(this.blocks, blockId);
    const { id } = block ? blockForCaret(block, offset === 'end') : { id: blockId };
    this.requestFocus(caretAt(id, offset === 'end' ? Number.MAX_SAFE_INTEGER : offset));
  }

  /** Lets the name of a new database be typed, which is not there yet. */
  nameDatabase(databaseId: string): void {
    this.store.setActive(null);
    this.host.nameDatabase?.(databaseId);
  }

  /** Puts the caret behind all that is written in a block: in an open toggle, that is the text below its heading. */
  focusEnd(blockId: string): void {
    this.focusBlock(blockId, 'end');
    const block = findBlock(this.blocks, blockId);
    const last = block && blockForCaret(block, true);
    if (last?.type === 'toggle') this.host.focusBlockElement(last.id, true);
  }

  /** Goes on where the block was last written in, for example after it has moved. */
  returnToBlock(blockId: string): void {
    const block = findBlock(this.blocks, blockId);
    const selection = this.lastSelection;
    if (block && selection && findBlock([block], selection.blockId)) this.requestFocus(selection);
    else this.focusBlock(blockId);
  }

  requestFocus(selection: BlockTextSelection): void {
    if (this.hasLeft) return;
    this.focusRequest = selection;
    this.store.setActive(selection.blockId);
    for (const listener of [...this.focusListeners]) listener();
    this.host.focusBlockElement(selection.blockId);
  }

  takeFocusRequest = (blockId: string): BlockTextSelection | null => {
    const request = this.focusRequest?.blockId === blockId ? this.focusRequest : null;
    if (request) this.focusRequest = null;
    return request;
  };

  subscribeFocus = (listener: () => void): (() => void) => {
    this.focusListeners.add(listener);
    return () => this.focusListeners.delete(listener);
  };

  // What the text editors ask for

  split = (selection: BlockTextSelection): boolean => {
    const place = findBlockPlace(this.blocks, selection.blockId);
    if (!place) return false;
    const newBlock = createBlockOfType(isListBlock(place.block) ? place.block.type : 'paragraph');
    return this.applyStructural(selection.blockId, (siblings) => splitTextBlock(siblings, selection, newBlock));
  };

  merge = (blockId: string, direction: MergeDirection): boolean =>
    this.applyStructural(blockId, (siblings) => mergeTextBlocks(siblings, blockId, direction));

  indent = (blockId: string, delta: 1 | -1): boolean => {
    const place = findBlockPlace(this.blocks, blockId);
    if (!place || this.isLocked) return false;
    const next = indentListBlock(place.siblings, blockId, delta);
    if (!next) return false;
    if (next === place.siblings) return true;
    const selection = this.lastSelection?.blockId === blockId ? this.lastSelection : caretAt(blockId, 0);
    return this.applyStructural(blockId, () => ({ blocks: next, selection }));
  };

  hasStep = (direction: HistoryDirection): boolean =>
    !this.isLocked && (this.editHistory[direction].length > 0 || (direction === 'undo' && this.begunSteps.size > 0));

  history = (direction: HistoryDirection): boolean => {
    if (this.isLocked) return false;
    const begun = [...this.begunSteps].at(-1);
    if (direction === 'undo' && begun && begun.after === this.lastStep) {
      this.begunSteps.delete(begun);
      begun.callOff();
      return true;
    }
    const before = this.blocks;
    const step = applyUndoRedo(this.editHistory, direction, before);
    if (!step) return false;
    const { before: restored, selectionBefore: selection, selectionAfter: left } = step;
    // Whoever has gone on writing elsewhere means the next Backspace for that text, not for the blocks that come back.
    const isElsewhere = this.host.isWriting() && !(left && 'start' in left && this.isAt(left));
    this.breakHistoryGroup();
    this.historyRevision += 1;
    // The keys go to what was restored, no longer to the selected blocks.
    this.store.clearBlockSelection();
    this.document.edit(restored, this);
    const isRange = selection && 'first' in selection;
    const ends = !selection ? [] : isRange ? [selection.first, selection.last] : [selection];
    const isThere = ends.every(({ blockId }) => this.hasBlock(blockId));
    if (isRange && isThere) this.selectRange(selection, isElsewhere);
    else if (selection && !isRange && isThere && isChangedAt(selection.blockId, before, restored)) {
      this.requestFocus(selection);
    } else this.goToChange(before, restored);
    return true;
  };

  /** For a change that was made without the caret, as by a menu, a drag or a checkbox. */
  private goToChange(before: EditorBlock[], after: EditorBlock[]): void {
    const changed = findChange(before, after);
    if (!changed) return;
    const earlier = findBlock(before, changed.id);
    // In a database the keys would undo nothing more of the page.
    const isText = ({ type }: EditorBlock) => type !== 'database';
    const { siblings = [] } = findBlockPlace(after, changed.id) ?? {};
    const nearest = siblings.slice(0, siblings.indexOf(changed) + 1).findLast(isText);
    const text = nearest ?? after.find(isText);
    const { lastSelection: selection } = this;
    if (earlier && getToggleContent(earlier) !== getToggleContent(changed)) {
      // It may have lost the focus to the toggle's own line.
      this.host.focusBlockElement(changed.id, true);
    } else if (text && !this.host.hasFocus(text.id)) this.focusEnd(text.id);
    // It may have scrolled out of sight.
    else if (this.host.isWriting() && selection && selection.blockId === text?.id) this.requestFocus(selection);
  }

  selectionChanged = (selection: BlockTextSelection | null, contentChanged: boolean): void => {
    this.lastSelection = selection;
    const newest = this.lastStep;
    if (contentChanged && newest) newest.selectionAfter = selection;
  };

  private isAt({ blockId, start, end }: BlockTextSelection): boolean {
    const { lastSelection: at } = this;
    return at?.blockId === blockId && at.start === start && at.end === end;
  }

  private selectRange(range: TextRange, isElsewhere: boolean): void {
    const { first, last } = range;
    const ids = first.isWhole && last.isWhole ? getBlockIdRange(this.blocks, first.blockId, last.blockId) : [];
    if (ids.length > 0 && isElsewhere) this.focusBlock(last.blockId, 'end');
    else if (ids.length > 0) this.selectBlocks(ids);
    else this.host.selectText(range);
  }

  /** Selects whole blocks, and scrolls to the first of them or to the last. */
  selectBlocks(ids: readonly string[], isLastShown = false): void {
    const [first, last] = [ids[0] ?? null, ids.at(-1) ?? null];
    this.store.setActive(null);
    this.store.setSelection({
      anchorId: first,
      focusId: last,
      selectedIds: [...ids],
      isDragging: false,
      isSelecting: false,
    });
    this.host.showBlocks(isLastShown ? ids.toReversed() : ids);
  }

  /** In a text that was left, an undo restores only the caret: the next key would replace a selection. */
  private selectionToRestore(): BlockTextSelection | null {
    const { lastSelection: last } = this;
    return last && last.blockId !== this.store.get().activeId ? caretAt(last.blockId, last.end) : last;
  }

  breakHistoryGroup = (): void => {
    this.historyGroup += 1;
  };

  private applyStructural(blockId: string, work: (siblings: EditorBlock[]) => StructuralChange | null): boolean {
    if (this.isLocked) return false;
    let selection: BlockTextSelection | null = null;
    const next = editSiblings(this.blocks, blockId, (siblings) => {
      const result = work(siblings);
      selection = result?.selection ?? null;
      return result?.blocks ?? siblings;
    });
    if (!selection || !this.change(next, { selectionAfter: selection })) return false;
    this.requestFocus(selection);
    return true;
  }
}
