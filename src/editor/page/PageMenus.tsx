import { useCallback } from 'react';
import { getNestedBlocks } from '../../shared/blocks/blocks';
import { findBlock, findBlockPlace } from '../../shared/blocks/blockTree';
import type { SlashCommandItem } from '../model/slashCommands';
import { availableCommands, commandActionOf } from './availableCommands';
import type { MentionItem } from './blockOperations';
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
  const registerChoice = useCallback(
    (choose: () => boolean) => {
      store.chooseInMenu = choose;
    },
    [store],
  );
  if (!isOpen || blockId === null) return null;

  const onSelect = (item: SlashCommandItem) => {
    const action = commandActionOf(item);
    if (action === null) {
      operations.replaceByType(blockId, item.type);
      return;
    }
    // The typed command was no text of the page.
    const block = findBlock(editor.blocks, blockId);
    if (block) editor.handleBlockChange(blockId, { children: [{ text: '' }, ...getNestedBlocks(block)] });
    slots().commands?.[action]?.(blockId, context);
  };

  const place = findBlockPlace(editor.blocks, blockId);
  return (
    <SlashCommandMenu
      items={availableCommands(slots(), place?.container !== null)}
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
    if (operations.insertMention(blockId, menu, item)) onMention?.(blockId, item, context);
    onClose();
  };
  const onNothing = () => {
    operations.breakAfterMention(blockId, menu);
    onClose();
  };
  return renderMentionMenu({ query, position, isChoosing: chosenAt !== null, onSelect, onNothing, onClose });
}
