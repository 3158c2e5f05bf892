/*
 * Draws the slash and mention menus from what the editor's store says is open. The store holds the
 * block and the typed query, and each menu is absent while it is closed or has no block. A choice
 * goes through the block operations or the slots, which also take the typed command out of the
 * text, and the store is then told to close the menu.
 */
import { useCallback } from 'react';
import { findBlock, findBlockPlace } from '../../shared/blocks/blockTree';
import { isBlockType } from '../../shared/blocks/blockTypes';
import { type SlashCommandItem, slashCommandItems } from '../model/slashCommands';
import { type MentionItem, withoutCommand } from './blockOperations';
import { useEditor, useEditorState } from './EditorContext';
import { SlashCommandMenu } from './SlashCommandMenu';

/** The two menus that open while text is typed: "/" for blocks and "@" for mentions. */
export function PageMenus() {
  return (
    <>
      <OpenSlashMenu />
      <OpenMentionMenu />
    </>
  );
}

function OpenSlashMenu() {
  const context = useEditor();
  const { editor, operations, slots } = context;
  const { store } = editor;
  const { isOpen, blockId, query } = useEditorState('slashMenu', ({ slashMenu }) => slashMenu);
  // Leaves the menu's choice on the store, where code outside React can call it. The callback must
  // keep its identity, because the menu sets up its key listener again whenever it changes.
  const registerChoice = useCallback(
    (choose: () => boolean) => {
      store.chooseInMenu = choose;
    },
    [store],
  );
  if (!isOpen || blockId === null) return null;

  const onSelect = (item: SlashCommandItem) => {
    // As it is in the text by now.
    const command = `/${store.get().slashMenu.query}`;
    if (isBlockType(item.id)) {
      operations.replaceByType(blockId, item.id, command);
      return;
    }
    // The typed command leaves the text before the slot's command runs, so that command finds the
    // block without it. If the block is gone, the command still runs.
    const block = findBlock(editor.blocks, blockId);
    if (block) editor.handleBlockChange(blockId, withoutCommand(block, command));
    slots().commands?.[item.id]?.(blockId, context);
  };

  // A new database is made on the page itself, not inside another of its blocks.
  const isNested = findBlockPlace(editor.blocks, blockId)?.container !== null;
  // A block that is not found counts as nested as well, since `undefined` is not `null`.
  const items = isNested
    ? slashCommandItems.filter(({ id }) => id !== 'database' && id !== 'create_page')
    : slashCommandItems;
  return (
    <SlashCommandMenu
      items={items}
      query={query}
      findText={() => document.querySelector(`[data-block-id="${CSS.escape(blockId)}"] .rich-text-editor`)}
      onSelect={onSelect}
      onClose={() => store.closeMenu('slashMenu')}
      registerChoice={registerChoice}
    />
  );
}

function OpenMentionMenu() {
  const context = useEditor();
  const { editor, operations, slots } = context;
  const menu = useEditorState('mentionMenu', ({ mentionMenu }) => mentionMenu);
  const { isOpen, blockId, query, position, chosenAt } = menu;
  const { renderMentionMenu, onMention } = slots();
  if (!isOpen || blockId === null || !renderMentionMenu) return null;
  const onClose = () => editor.store.closeMenu('mentionMenu');
  const onSelect = (item: MentionItem) => {
    // `onMention` is told after a successful insertion, but the menu closes either way.
    if (operations.insertMention(blockId, menu, item)) onMention?.(blockId, item, context);
    onClose();
  };
  const onNothing = () => {
    operations.breakAfterMention(blockId, menu);
    onClose();
  };
  const pageId = context.page()?.id;
  return renderMentionMenu({ pageId, query, position, isChoosing: chosenAt !== null, onSelect, onNothing, onClose });
}
