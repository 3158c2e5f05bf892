/*
 * Draws an editable paragraph and turns typing in it into the state of two menus, the one for "/"
 * commands and the one for "@" mentions. Each text change first opens, updates or closes the slash
 * menu and is then handed to the mention logic. Key presses are looked at separately, so that an
 * open menu gets its keys before the text does. Both menus live in the editor's shared store and
 * carry the id of the block they belong to, so the handlers read the store at the moment of the
 * event.
 */
import type { KeyboardEvent } from 'react';
import { detectSlashCommandTrigger } from '../model/slashCommands';
import { placeBelowText } from '../page/blockGeometry';
import { useEditor, useRowView } from '../page/EditorContext';
import type { PopupPosition } from '../page/editorStore';
import type { TextChange } from '../text/RichTextEditor';
import { TextSurface } from '../text/TextSurface';
import { type BlockComponentProps, textPropsOf } from './blockProps';
import { pasteIntoBlock } from './pasteIntoBlock';

/** A paragraph: the block from which all others are made, by "/" and by pasting. */
export function TextBlock(props: BlockComponentProps) {
  const { data, onChange, onAddBlock, onDeleteBlock } = props;
  const { editor, operations, slots } = useEditor();
  const { store } = editor;
  const { isSlashMenuOpen, isMentionMenuOpen } = useRowView(data.id);
  const closeMention = () => store.closeMenu('mentionMenu');

  const followMention = ({ text, previousText, cursorOffset }: TextChange, menuPlace: () => PopupPosition) => {
    // Read from the store and not from the rendered flag, which may be older than this change.
    const isOpen = store.rowView(data.id).isMentionMenuOpen;
    if (!isOpen) {
      // The sign just typed stands before the caret. With "Hi @" and the caret at 4, start is 3
      // and the space at 2 lets the menu open; with "bob@" the "b" at 2 prevents it. The length
      // check keeps a deletion that leaves the caret behind an old "@" from opening it.
      const start = cursorOffset - 1;
      const isTyped = text.length > previousText.length && text[start] === '@';
      // Within a word it is an email address.
      if (!isTyped || /[\p{L}\p{N}]/u.test(text[start - 1] ?? '') || !slots().renderMentionMenu) return;
      store.setMenu('mentionMenu', { isOpen: true, blockId: data.id, start, query: '', position: menuPlace() });
      return;
    }
    const { start, chosenAt } = store.get().mentionMenu;
    // After Enter has recorded a choice, further typing neither changes the query nor closes the
    // menu.
    if (chosenAt !== null) return;
    if (cursorOffset <= start || text.slice(start, cursorOffset).includes(' ')) closeMention();
    else store.setMenu('mentionMenu', { query: text.slice(start + 1, cursorOffset) });
  };

  const onTextChange = (change: TextChange) => {
    const { isOpen, blockId } = store.get().slashMenu;
    const trigger = detectSlashCommandTrigger({
      // What stands behind the caret was there before, and is no part of a command.
      nextText: change.text.slice(0, change.cursorOffset),
      previousText: change.previousText,
      isMenuOpen: isOpen && blockId === data.id,
    });
    if (trigger?.type === 'open') {
      store.setMenu('slashMenu', { isOpen: true, blockId: data.id, query: trigger.query });
    } else if (trigger?.type === 'update') {
      store.setMenu('slashMenu', { query: trigger.query });
    } else if (trigger?.type === 'close') {
      store.closeMenu('slashMenu');
    }
    // The flag matters when the "@" itself was deleted: the text no longer contains one, yet the
    // menu must still be closed. The position is passed as a function, so it is measured only if a
    // menu opens.
    if (change.text.includes('@') || isMentionMenuOpen)
      followMention(change, () => placeBelowText(change.editorElement));
  };

  const onKeyDown = ({ key }: KeyboardEvent, { text, cursorOffset }: { text: string; cursorOffset: number }) => {
    const { isSlashMenuOpen: slash, isMentionMenuOpen: mention } = store.rowView(data.id);
    if (mention && store.get().mentionMenu.chosenAt === null) {
      // The menu takes it itself once its results are there.
      if (key === 'Enter') store.setMenu('mentionMenu', { chosenAt: text.length });
      if (['Enter', 'ArrowUp', 'ArrowDown', 'Tab'].includes(key)) return true;
      if (key === 'Escape') {
        closeMention();
        return true;
      }
      // With the caret right behind the "@", Backspace is about to delete it, so the menu closes
      // beforehand. Nothing is returned here, and the key goes on to the checks below.
      if (key === 'Backspace' && cursorOffset <= store.get().mentionMenu.start + 1) closeMention();
    }
    if (slash && key === 'Enter') return store.chooseInMenu();
    return slash && ['ArrowUp', 'ArrowDown', 'Escape'].includes(key);
  };

  return (
    <div className="text-block" dir="auto">
      <TextSurface
        {...textPropsOf(props)}
        ariaLabel="Paragraph"
        placeholder="Type '/' for commands..."
        displayPlaceholder=""
        onChange={(children) => onChange({ children })}
        onTextChange={onTextChange}
        onKeyDown={onKeyDown}
        onBreak={() => isSlashMenuOpen && store.chooseInMenu()}
        onPaste={(event, target) => pasteIntoBlock(event, target, data, operations)}
        onEnter={() => onAddBlock('paragraph', data)}
        onBackspaceEmpty={() => onDeleteBlock(data.id, { mergeWithPrevious: true })}
      />
    </div>
  );
}
