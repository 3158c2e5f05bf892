/*
 * Turns what a person does with blocks into edits of one editor. An operation typically asks
 * mayEdit, builds a new list from editor.blocks, hands it to editor.change and then places the
 * caret or shows a notice. The change has to come before the caret, because the block that
 * receives it may exist only in the new list. Edits of a nested block go through editSiblings,
 * which works on the list that holds it, while those of a selection work on the page's own list.
 * The store supplies the selection, the active block and the slash menu's block.
 */
import { isRemovedDatabase } from '../../data/pages/removedDatabases';
import { copyTextToClipboard } from '../../platform/clipboard';
import {
  cloneBlockWithFreshIds,
  createBlockOfType,
  databasesIn,
  getNestedBlocks,
  getTextRuns,
} from '../../shared/blocks/blocks';
import { editSiblings, findBlock, findBlockPlace, findTopBlock, replaceBlock } from '../../shared/blocks/blockTree';
import { traitsOf } from '../../shared/blocks/blockTypes';
import { blockForCaret, columnAround } from '../../shared/blocks/columns';
import { caretAt } from '../../shared/blocks/textSelection';
import type { ColorToken } from '../../shared/contentColors';
import { generateUuid } from '../../shared/ids';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../../shared/pagePaths';
import type { EditorBlock } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import { type AppearanceKey, applyColorToBlocks } from '../colors/colors';
import {
  type Direction,
  insertBlock,
  insertBlocks,
  moveBlockByOne,
  moveBlockSelection,
  moveBlocksBeside,
  type Placement,
  pickBlocksById,
} from '../model/blockLists';
import { moveImageIntoCallout, serializeBlockClipboard } from '../model/clipboard';
import { pasteBlocksIntoText, sanitizePastedBlock } from '../model/pasteBlocks';
import { runsLength, sliceTextRuns } from '../model/splitMerge';
import { copyTextRange, removeTextRange, type TextRange } from '../model/textRange';
import { canTurnInto, contentBeside, turnBlockInto } from '../model/turnInto';
import { copyBlocksToClipboard } from './clipboardAccess';
import type { TextMenu } from './editorStore';
import type { PageEditor } from './pageEditor';

const plural = (count: number) => (count === 1 ? '' : 's');

/** What was typed to choose something is no text of the page. */
export const withoutCommand = (block: EditorBlock, command: string): EditorBlock => ({
  ...block,
  children: [...sliceTextRuns(getTextRuns(block), command.length, Number.MAX_SAFE_INTEGER), ...getNestedBlocks(block)],
});

/** A selection of whole blocks, for the step that changes them. */
const wholeBlocks = (blocks: readonly EditorBlock[]): TextRange => ({
  first: { blockId: blocks[0]?.id ?? '', offset: 0, isWhole: true },
  last: { blockId: blocks.at(-1)?.id ?? '', offset: Number.MAX_SAFE_INTEGER, isWhole: true },
});

export interface AddBlockOptions {
  placement?: Placement;
}

export interface DeleteBlockOptions {
  /** The caret goes to the end of the block before, as after Backspace. */
  mergeWithPrevious?: boolean;
}

/**
 * A title of type 'date' is written as it is, any other with "@" before it. Only type 'page' adds
 * a link, which is built from the id.
 */
export interface MentionItem {
  id: string;
  type: string;
  title: string;
}

/** What a person can do to the blocks of an open page. All functions keep their identity. */
export function createBlockOperations(editor: PageEditor) {
  // Takes the list as it is after the deletion, with the index the deleted block had. With b gone
  // from a, b, c the index is 1 in a, c: towards the start the caret goes to the end of a,
  // otherwise to c. When the last block was deleted nothing stands at the index, so the new last
  // one is taken.
  const focusAfterDeletion = (siblings: readonly EditorBlock[], index: number, towardsStart: boolean) => {
    const target = towardsStart ? siblings[Math.max(0, index - 1)] : (siblings[index] ?? siblings.at(-1));
    if (!target) return;
    if (towardsStart && index > 0) editor.focusEnd(target.id);
    else editor.focusBlock(target.id);
  };

  // A page emptied by a deletion gets a fresh paragraph, so there is still a block to write in.
  const ensureOneBlock = (blocks: EditorBlock[]) => (blocks.length > 0 ? blocks : [createBlockOfType('paragraph')]);

  // A cut database that is being pasted keeps its id and is skipped here; only copies under new
  // ids are prepared. The callers do not wait for the result and go on with their change.
  const prepareCopiedDatabases = (copies: readonly EditorBlock[]) => {
    for (const { id } of databasesIn(copies)) if (!isRemovedDatabase(id)) void editor.prepareDatabase(id);
  };

  // Climbs from container to container. A synced block does not count as inside itself, and a
  // block on the page's own level, or an id that is not found, gives false.
  const isInSyncedBlock = (blockId: string): boolean => {
    const container = findBlockPlace(editor.blocks, blockId)?.container;
    return !!container && (container.type === 'synced_block' || isInSyncedBlock(container.id));
  };

  // The methods reach each other through this constant and not through `this`, so they keep
  // working when passed on as plain callbacks.
  const operations = {
    handleAddBlock(type: string, anchor?: EditorBlock | null, { placement = 'below' }: AddBlockOptions = {}): void {
      if (!editor.mayEdit()) return;
      const block = createBlockOfType(type);
      // What is added beside a column is another one.
      const added = anchor?.type === 'column' ? columnAround(block) : block;
      // Without an anchor the block goes beside the one the slash menu belongs to. If that id is
      // missing or no longer on the page, the block is put into the page's own list without an
      // anchor.
      const anchorId = anchor?.id ?? editor.store.get().slashMenu.blockId;
      const next =
        anchorId && editor.hasBlock(anchorId)
          ? editSiblings(editor.blocks, anchorId, (siblings) => insertBlock(siblings, added, anchorId, placement))
          : insertBlock(editor.blocks, added);
      // The caret goes to the new block and not to `added`, which may be the column wrapped around
      // it.
      editor.change(next, { selectionAfter: caretAt(block.id, 0) });
      editor.focusBlock(block.id);
    },

    handleDeleteBlock(blockId: string, { mergeWithPrevious = false }: DeleteBlockOptions = {}): void {
      const place = findBlockPlace(editor.blocks, blockId);
      if (!place || !editor.mayEdit()) return;
      // Taking the only entry out would leave a column list with nothing in it, so the list itself
      // is deleted instead. The call starts over with the list's id, so the caret is then placed
      // among the list's own siblings.
      if (place.container?.type === 'column_list' && place.siblings.length === 1) {
        operations.handleDeleteBlock(place.container.id, { mergeWithPrevious });
        return;
      }
      const index = place.siblings.indexOf(place.block);
      const removed = editSiblings(editor.blocks, blockId, (siblings) => siblings.toSpliced(index, 1));
      const blocks = ensureOneBlock(removed);
      editor.change(blocks);
      // `place` still describes the tree before the change, so the container is looked up again to
      // see what is left in it. Only the page as a whole is refilled with a paragraph; a container
      // may end up empty, and then the caret goes to the container itself.
      const containerId = place.container?.id;
      const container = containerId ? findBlock(blocks, containerId) : null;
      const siblings = container ? getNestedBlocks(container) : blocks;
      if (siblings.length > 0) focusAfterDeletion(siblings, index, mergeWithPrevious);
      else if (container) editor.focusBlock(container.id, 'end');
    },

    handleDuplicateBlock(block: EditorBlock): void {
      if (!editor.mayEdit()) return;
      const copy = cloneBlockWithFreshIds(block);
      prepareCopiedDatabases([copy]);
      // The copy is inserted in the list that holds the original, so the copy of a nested block
      // stays in the same container.
      editor.change(editSiblings(editor.blocks, block.id, (siblings) => insertBlock(siblings, copy, block.id)));
      editor.focusBlock(copy.id, 'end');
    },

    handleMoveBlock(blockId: string, direction: Direction): void {
      if (!editor.mayEdit()) return;
      // Only the block's own siblings are handed over, so this move does not take a block out of
      // its container. The caret is left alone when the change reports that nothing moved.
      const moved = editor.change(
        editSiblings(editor.blocks, blockId, (siblings) => moveBlockByOne(siblings, blockId, direction)),
      );
      if (moved) editor.returnToBlock(blockId);
    },

    /** What a drag of this block moves: with a selected one, all that are selected. */
    draggedIds(blockId: string): readonly string[] {
      const { selectedIds } = editor.store.get().selection;
      return selectedIds.includes(blockId) ? selectedIds : [blockId];
    },

    /** The end of a drag: the block now stands directly above or below another one. False when it did not move. */
    dropBlock(blockId: string, besideId: string, placement: Placement): boolean {
      if (!editor.mayEdit()) return false;
      return editor.change(moveBlocksBeside(editor.blocks, operations.draggedIds(blockId), besideId, placement));
    },

    moveImageIntoCallout(imageId: string, calloutId: string): boolean {
      const moved = editor.change(moveImageIntoCallout(editor.blocks, imageId, calloutId));
      // False lets the end of a drag fall back to dropBlock, so that an image the callout did not
      // take still lands beside a block.
      if (!moved) return false;
      editor.focusBlock(calloutId, 'end');
      editor.notify('success', 'Image moved into callout');
      return true;
    },

    turnInto(block: EditorBlock, type: string): void {
      // A fresh block of its own type would lack what it holds besides its text.
      if (block.type === type || !canTurnInto(block) || !editor.mayEdit()) return;
      // The turned block has to keep its id, since the next step finds it by that id to put the
      // content that does not fit into it right behind. Both edits reach the editor as one change.
      const turned = replaceBlock(editor.blocks, block.id, turnBlockInto(block, type));
      const beside = contentBeside(block, type);
      if (editor.change(editSiblings(turned, block.id, (siblings) => insertBlocks(siblings, beside, block.id)))) {
        editor.focusBlock(block.id, 'end');
      }
    },

    async handleCopyBlock(block: EditorBlock): Promise<void> {
      try {
        await copyBlocksToClipboard([block], { isText: true });
        editor.notify('success', 'Block copied');
      } catch (error) {
        logger.warn('Failed to copy block:', error);
        editor.notify('error', 'Failed to copy block');
      }
    },

    async handleCopyBlockLink(block: EditorBlock): Promise<void> {
      const address = new URL(window.location.href);
      // The hash equals the id of the block's element on the page, the same one by which dragging
      // finds it.
      address.hash = `block-${block.id}`;
      try {
        await copyTextToClipboard(address.href);
        editor.notify('success', 'Block link copied');
      } catch (error) {
        logger.warn('Failed to copy block link:', error);
        editor.notify('error', 'Failed to copy block link');
      }
    },

    /** Copied blocks pasted over a stretch of a block's text. `arrange` says how they stand with what is left of it. */
    handlePasteBlocks(
      blockId: string,
      blocks: EditorBlock[],
      at: { start: number; end: number },
      arrange = pasteBlocksIntoText,
    ): void {
      const place = findBlockPlace(editor.blocks, blockId);
      if (!place || blocks.length === 0) return;
      // A database that was cut moves here with its rows; any other block is copied.
      const keepId = ({ id }: EditorBlock) => (isRemovedDatabase(id) ? id : generateUuid());
      // Three cases follow: outside a synced block the blocks go into the text; inside one they do
      // too, but are sanitized for that place; and if a cut database is among them, the whole
      // paste goes below the outermost block. In that last case they are sanitized as for the
      // page, because that is where they will stand.
      const isSynced = isInSyncedBlock(blockId);
      const movesOut = isSynced && databasesIn(blocks).some(({ id }) => isRemovedDatabase(id));
      const adopted = blocks.map((block) => sanitizePastedBlock(block, isSynced && !movesOut, keepId));
      prepareCopiedDatabases(adopted);
      if (movesOut) {
        // A database cannot stand inside a synced block, so it goes below that one.
        const below = findTopBlock(editor.blocks, blockId)?.id;
        if (editor.mayEdit()) editor.change(insertBlocks(editor.blocks, adopted, below));
        return;
      }
      const placed = arrange(place.block, adopted, at.start, at.end);
      // Counts the characters after the replaced stretch. With 11 characters and a paste over 5 to
      // 7, 4 remain behind, and the caret must end up before those 4. With another `arrange` the
      // caret goes to the end of the last pasted block instead, hence the 0 and the explicit
      // block.
      const behind = runsLength(getTextRuns(place.block)) - at.end;
      if (arrange === pasteBlocksIntoText) operations.replaceByPasted(blockId, placed, behind);
      else operations.replaceByPasted(blockId, placed, 0, adopted.at(-1));
    },

    blocksAbove(blockId: string): EditorBlock[] {
      // For an id that is not on the page the siblings are empty, and so is the result, although
      // findIndex then gives -1.
      const siblings = findBlockPlace(editor.blocks, blockId)?.siblings ?? [];
      return siblings.slice(
        0,
        siblings.findIndex(({ id }) => id === blockId),
      );
    },

    /** Puts blocks in place of one whose text they already hold; the last `behind` characters stood after the caret. */
    replaceByPasted(blockId: string, blocks: EditorBlock[], behind: number, last = blocks.at(-1)): void {
      if (!last || !editor.hasBlock(blockId) || !editor.mayEdit()) return;
      // Counted from the end, because the pasted text's length need not be known: if the last
      // block now holds 12 characters and 4 stood behind, the caret goes to 8. A `behind` longer
      // than the text gives 0.
      const caret = caretAt(last.id, Math.max(0, runsLength(getTextRuns(last)) - Math.max(0, behind)));
      const next = editSiblings(editor.blocks, blockId, (siblings) => {
        const index = siblings.findIndex((block) => block.id === blockId);
        return siblings.toSpliced(index, 1, ...blocks);
      });
      editor.change(next, { selectionAfter: caret });
      editor.requestFocus(caret);
    },

    /** The slash menu's choice: the block becomes one of the type. What was typed to choose it, `command`, goes. */
    replaceByType(blockId: string, type: string, command = ''): void {
      const found = findBlock(editor.blocks, blockId);
      if (!found || !editor.mayEdit()) return;
      const block = withoutCommand(found, command);
      // A block that already has the type is kept as it is, only without the command.
      const turned = type === block.type ? block : turnBlockInto(block, type);
      // A database keeps an id of its own, so that undoing never writes a paragraph over it.
      const replacement = type === 'database' ? { ...turned, id: generateUuid() } : turned;
      const beside = contentBeside(block, type);
      let focusId = replacement.id;
      // This callback also sets `focusId`, so it has to run before the change below reads it. For
      // types whose caret belongs below them, the next block serves as the line if it is a
      // paragraph that is empty or came out of the block itself. Otherwise a paragraph is put
      // between: a block followed by a written paragraph q becomes block, new line, q.
      const next = editSiblings(editor.blocks, blockId, (siblings) => {
        const index = siblings.findIndex((entry) => entry.id === blockId);
        const replaced = siblings.toSpliced(index, 1, replacement, ...beside);
        if (traitsOf(type).caret !== 'below') return replaced;
        const following = replaced[index + 1];
        const isLine =
          following?.type === 'paragraph' && (following === beside[0] || runsLength(getTextRuns(following)) === 0);
        const line = isLine ? following : createBlockOfType('paragraph');
        focusId = line.id;
        return isLine ? replaced : replaced.toSpliced(index + 1, 0, line);
      });
      if (type === 'database') void editor.prepareDatabase(replacement.id);
      editor.change(next, { selectionAfter: caretAt(focusId, 0) });
      // A new database is named first, so the focus goes there and not to the line below it.
      if (type === 'database') editor.nameDatabase(replacement.id);
      else editor.focusBlock(focusId);
    },

    /** Goes on in the line below a block when that is empty, or else in a new one. */
    writeBelow(block: EditorBlock): void {
      // The block is looked up again because indexOf compares objects, and the one passed in may
      // be older than the one now in the tree.
      const { siblings, block: found } = findBlockPlace(editor.blocks, block.id) ?? {};
      const next = found && siblings?.[siblings.indexOf(found) + 1];
      if (next?.type === 'paragraph' && runsLength(getTextRuns(next)) === 0) editor.focusBlock(next.id);
      else operations.handleAddBlock('paragraph', block);
    },

    /** A line of text below a block. Gives its id. */
    addLine(text: string, belowId: string): string {
      const line = { ...createBlockOfType('paragraph'), children: [{ text }] };
      editor.change(insertBlock(editor.blocks, line, belowId));
      return line.id;
    },

    insertTableOfContents(): boolean {
      if (!editor.mayEdit()) return false;
      const block: EditorBlock = { ...createBlockOfType('table_of_contents'), properties: { entries: [] } };
      const { activeId } = editor.store.get();
      // Inserted on the page's own level: with the caret inside a nested block, the outermost
      // block around it is the anchor.
      const anchor = activeId ? findTopBlock(editor.blocks, activeId) : null;
      editor.change(insertBlock(editor.blocks, block, anchor?.id));
      editor.focusBlock(block.id);
      editor.notify('success', 'Table of contents added');
      return true;
    },

    /** Replaces the "@" and what was typed after it; all other text and its marks stay. */
    insertMention(
      blockId: string,
      { start, query, chosenAt = null }: Pick<TextMenu, 'start' | 'query'> & Partial<TextMenu>,
      item: MentionItem,
    ): boolean {
      const block = findBlock(editor.blocks, blockId);
      if (!block || !editor.mayEdit()) return false;
      const runs = getTextRuns(block);
      const text = runs.map((run) => run.text).join('');
      // The text may have changed since the menu was opened. If the "@" and the query no longer
      // stand at `start`, nothing is replaced and the caller gets false.
      if (!text.startsWith(`@${query}`, start)) return false;
      const inserted = item.type === 'date' ? item.title : `@${item.title}`;
      const link = item.type === 'page' ? { href: buildPagePath(item.id), page_id: item.id } : null;
      const end = start + 1 + query.length;
      // The first run of what was typed lends its marks to the mention and to the space after it.
      // Runs left empty, such as the one before an "@" at the very start, are filtered out.
      const [typed] = sliceTextRuns(runs, start, end);
      const children = [
        ...sliceTextRuns(runs, 0, start),
        { ...typed, ...link, text: inserted },
        { ...typed, text: ' ' },
        ...sliceTextRuns(runs, end, text.length),
      ].filter((run) => run.text !== '');
      const writtenSince = text.length - (chosenAt ?? text.length);
      const caret = caretAt(blockId, start + inserted.length + 1 + writtenSince);
      editor.change(
        replaceBlock(editor.blocks, blockId, { ...block, children: [...children, ...getNestedBlocks(block)] }),
        { selectionAfter: caret },
      );
      // A choice carried out late must not pull the caret back from another block where the person
      // now writes.
      if (chosenAt === null || editor.store.get().activeId === blockId) editor.requestFocus(caret);
      return true;
    },

    /** Nothing was found for an "@", so the Enter that was to choose breaks the line where it was pressed. */
    breakAfterMention(blockId: string, { start, query, chosenAt }: TextMenu): void {
      const block = findBlock(editor.blocks, blockId);
      // Read before the split, which makes another block the active one.
      const { activeId } = editor.store.get();
      if (!block || chosenAt === null || activeId === null) return;
      const writtenSince = runsToText(getTextRuns(block)).length - chosenAt;
      editor.split(caretAt(blockId, start + 1 + query.length));
      // The caret stays behind what was written since, which may be several lines below.
      const below = editor.store.get().activeId;
      if (activeId !== blockId) editor.returnToBlock(activeId);
      else if (below && writtenSince > 0) editor.requestFocus(caretAt(below, writtenSince));
    },

    /** Takes out text that was selected over several blocks; what is written in its place belongs to the same step. */
    removeText(range: TextRange, takesNext = false, isCut = false): boolean {
      if (!editor.mayEdit()) return false;
      // Serialized before the removal, while the blocks still hold the text that is being cut.
      const cut = isCut ? serializeBlockClipboard(copyTextRange(editor.blocks, range)) : undefined;
      const removed = removeTextRange(editor.blocks, range, takesNext);
      if (!removed) return false;
      // The range goes along as the selection before the step and the collapsed place as the one
      // after it. False means that nothing was removed, so no caret is requested either.
      const selections = { selectionBefore: range, selectionAfter: removed.selection };
      if (!editor.change(removed.blocks, { takesNext, cut, ...selections })) return false;
      editor.requestFocus(removed.selection);
      return true;
    },

    // Several blocks at once

    selectedBlocks(): EditorBlock[] {
      return pickBlocksById(editor.blocks, editor.store.get().selection.selectedIds);
    },

    clearBlockSelection(): void {
      editor.store.clearBlockSelection();
    },

    async copySelection(): Promise<boolean> {
      const blocks = operations.selectedBlocks();
      if (blocks.length === 0) return false;
      try {
        await copyBlocksToClipboard(blocks);
        editor.notify('success', `${blocks.length} block${plural(blocks.length)} copied`);
        return true;
      } catch (error) {
        logger.warn('Failed to copy selected blocks:', error);
        editor.notify('error', 'Failed to copy selected blocks');
        return false;
      }
    },

    async cutSelection(): Promise<void> {
      // The blocks are deleted only after the copy succeeded; a failed one would otherwise lose
      // them. Since copying takes time, deleteSelection reads the selection and asks mayEdit
      // again.
      if (editor.mayEdit() && (await operations.copySelection())) operations.deleteSelection({ isCut: true });
    },

    duplicateSelection(): void {
      const blocks = operations.selectedBlocks();
      if (blocks.length === 0 || !editor.mayEdit()) return;
      const copies = blocks.map((block) => cloneBlockWithFreshIds(block));
      const ids = copies.map((block) => block.id);
      prepareCopiedDatabases(copies);
      const selections = { selectionBefore: wholeBlocks(blocks), selectionAfter: wholeBlocks(copies) };
      // All copies go together behind the last picked block, even if the selection has gaps: a and
      // c picked from a, b, c, d give a, b, c, copy of a, copy of c, d. The copies are selected
      // afterwards, so doing it again duplicates them.
      editor.change(insertBlocks(editor.blocks, copies, blocks.at(-1)?.id), selections);
      editor.selectBlocks(ids);
    },

    moveSelection(direction: Direction): void {
      const { selectedIds } = editor.store.get().selection;
      if (selectedIds.length === 0 || !editor.mayEdit()) return;
      // The same range serves before and after, because moving changes neither the ids nor the
      // content of the blocks.
      const range = wholeBlocks(operations.selectedBlocks());
      const moved = moveBlockSelection(editor.blocks, selectedIds, direction);
      if (editor.change(moved, { selectionBefore: range, selectionAfter: range })) {
        editor.selectBlocks(selectedIds, direction === 'down');
      }
    },

    /** With `line`, that block takes the place of the selected ones: what is pasted next goes into it. */
    deleteSelection({ isCut = false, line }: { isCut?: boolean; line?: EditorBlock } = {}): void {
      const taken = operations.selectedBlocks();
      const selected = new Set(taken.map((block) => block.id));
      if (selected.size === 0 || !editor.mayEdit()) return;
      // No selected block stands before this index, so it stays valid in the list without them.
      // From a, b, c, d with b and c selected it is 1, which is then d, or `line` if one was
      // given. With c and d selected it is 2, past the end of a, b, so the caret goes to b.
      const index = editor.blocks.findIndex((block) => selected.has(block.id));
      const left = editor.blocks.filter((block) => !selected.has(block.id));
      const blocks = ensureOneBlock(line ? left.toSpliced(index, 0, line) : left);
      const next = blocks[index] ?? blocks.at(-1);
      const selectionAfter = next && caretAt(blockForCaret(next, false).id, 0);
      const selectionBefore = wholeBlocks(taken);
      // Replacing the selection by `line` records the taken blocks just as a cut does. Only then
      // is takesNext set, so that the paste that follows belongs to the same step.
      const cut = isCut || line ? serializeBlockClipboard(taken) : undefined;
      editor.change(blocks, { selectionBefore, selectionAfter, cut, takesNext: line !== undefined });
      editor.store.clearBlockSelection();
      if (selectionAfter) editor.requestFocus(selectionAfter);
    },

    colorSelection(key: AppearanceKey, color: ColorToken | null): void {
      // Checks the lock itself instead of asking mayEdit, to give a message of its own about
      // colors.
      if (editor.isLocked) {
        editor.notify('info', 'Unlock the page to change block colors');
        return;
      }
      const { selectedIds } = editor.store.get().selection;
      const { blocks, updatedCount, skippedCount } = applyColorToBlocks(editor.blocks, selectedIds, key, color);
      // Returns before the change when no block took the color, and the notice tells blocks
      // without color support from a selection with nothing to color. With 2 colored and 1 skipped
      // the change is made and the notice names both counts.
      if (updatedCount === 0) {
        editor.notify(
          'info',
          skippedCount > 0
            ? `${skippedCount} selected block${plural(skippedCount)} do not support color`
            : 'Select a supported text block to change its color',
        );
        return;
      }
      editor.change(blocks);
      const applied = `Applied color to ${updatedCount} block${plural(updatedCount)}`;
      if (skippedCount === 0) editor.notify('success', applied);
      else editor.notify('info', `${applied}; ${skippedCount} unsupported block${plural(skippedCount)} skipped`);
    },
  };
  return operations;
}

/**
 * Derived from the object above, so a method added or changed there shows up here without a second
 * declaration.
 */
export type BlockOperations = ReturnType<typeof createBlockOperations>;
