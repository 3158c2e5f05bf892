import { flushSync } from 'react-dom';
import type { PageDocument } from '../../data/pages/pageDocument';
import { isPageLocked, isPageTrashed } from '../../data/pages/pageFlags';
import { namePlaceOf } from '../../data/pages/typedTitle';
import { resolveRowOpenMode } from '../../database/engine/values/rowPages';
import { catchTyping, isCatchingTyping } from '../../kit/hand/typedAhead';
import { mobilePlatform } from '../../platform/shells';
import { createImageTransfers } from '../media/imageTransfers';
import { placeFieldCaret } from '../text/fieldCaret';
import { createBlockOperations } from './blockOperations';
import { createCaretNavigator } from './caretNavigation';
import type { EditorContextValue } from './EditorContext';
import { createLockGuard } from './lockGuard';
import type { NotionPageProps } from './notionPageProps';
import { PageEditor } from './pageEditor';
import { selectText } from './selectedText';

const FIELD = ':is(input, textarea, [contenteditable="true"])';

const TRASHED_MESSAGE = 'A deleted page cannot be edited';

export const isReadOnly = ({ page }: PageDocument): boolean => isPageLocked(page) || isPageTrashed(page);

/** What one screen of an open page works with. `props` gives the latest ones. */
export function createPageScreen(
  open: PageDocument,
  props: () => NotionPageProps,
  announce: (message: string) => void,
) {
  const editor: PageEditor = new PageEditor(open, {
    isLocked: () => isReadOnly(open),
    lockReason: () => (isPageTrashed(open.page) ? TRASHED_MESSAGE : undefined),
    notify: (type, message, until) => props().showNotification?.({ type, message, until }),
    focusBlockElement: (...place) => focusBlockElement(editor, ...place),
    nameDatabase: (databaseId) => {
      // Nobody waits for a database that cannot be made yet, and what was typed for one stands below it.
      if (!navigator.onLine) editor.focusBlock(databaseId);
      else {
        const onLeft = (text: string) => context.operations.addLine(text, databaseId);
        catchTyping(namePlaceOf(databaseId), { label: 'Name of the new database', onLeft });
      }
    },
    selectText: (range) => {
      // No selection reaches into the text that is written in.
      flushSync(() => editor.store.setActive(null));
      selectText(range);
    },
    showBlocks: (blockIds) =>
      requestAnimationFrame(() => {
        const [block, last] = [blockIds[0], blockIds.at(-1)].map((id) => document.getElementById(`block-${id}`));
        // The next keys are for the selected blocks, unless a button of theirs was pressed.
        if (block && !document.activeElement?.closest('.block-selection-toolbar')) {
          block.tabIndex = -1;
          block.focus({ preventScroll: true });
        }
        last?.scrollIntoView({ block: 'nearest' });
        block?.scrollIntoView({ block: 'nearest' });
      }),
    isWriting: () => document.activeElement?.matches(`.block-container ${FIELD}`) ?? false,
    hasFocus: (blockId) => document.getElementById(`block-${blockId}`)?.contains(document.activeElement) ?? false,
  });
  const context: EditorContextValue = {
    editor,
    operations: createBlockOperations(editor),
    page: () => open.page,
    userId: () => props().userId,
    slots: () => {
      const { slots = {}, onRequestPageCreation } = props();
      if (!onRequestPageCreation) return slots;
      return { ...slots, commands: { create_page: onRequestPageCreation, ...slots.commands } };
    },
    handleRowClick: (event, row, options = {}) => {
      if (typeof event === 'object' && event !== null && 'stopPropagation' in event) {
        if (typeof event.stopPropagation === 'function') event.stopPropagation();
      }
      const { onDatabaseRowOpen, onPageSelect } = props();
      const openMode = resolveRowOpenMode({
        requestedOpenMode: options.openMode,
        isNativeAndroid: mobilePlatform() === 'android',
      });
      if (onDatabaseRowOpen) onDatabaseRowOpen(event, row, { ...options, openMode });
      else if (row.id) onPageSelect?.(row);
    },
    announce,
  };
  return {
    editor,
    context,
    navigate: createCaretNavigator(editor),
    lockGuard: createLockGuard(() => editor.mayEdit()),
    imageTransfers: createImageTransfers(context),
  };
}

/** A block without a text editor takes the focus with its first field, or as a whole. */
function focusBlockElement({ store }: EditorContextValue['editor'], blockId: string, isInBody = false): void {
  const { activeId } = store.get();
  requestAnimationFrame(() => {
    // Quick keys may have led the caret on before the screen was drawn.
    if (store.get().activeId !== activeId || isCatchingTyping()) return;
    const block = document.getElementById(`block-${blockId}`);
    const body = isInBody ? block?.querySelector<HTMLElement>('.toggle-body') : null;
    if (body && !body.contains(document.activeElement) && block?.contains(document.activeElement)) {
      body.focus();
      placeFieldCaret(body, Number.MAX_SAFE_INTEGER);
      return;
    }
    // An open dialog keeps the focus; its page is marked as hidden.
    if (!block || block.contains(document.activeElement) || block.closest('[aria-hidden="true"], [inert]')) return;
    // The fields of a database are its rows: nobody means to go on writing in one of them.
    const isDatabase = block.dataset.blockType?.startsWith('database');
    const field = block.querySelector<HTMLElement>(
      isDatabase
        ? '[data-block-focus]'
        : '[data-block-focus], input:not([type="range"]), textarea, [contenteditable]:not([contenteditable="false"])',
    );
    if (!field) block.tabIndex = -1;
    (field ?? block).focus({ preventScroll: true });
    block.scrollIntoView({ block: 'nearest' });
  });
}
