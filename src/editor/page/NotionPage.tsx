import {
  type CSSProperties,
  memo,
  type ReactNode,
  use,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { SettingsContext } from '../../core/settings/SettingsProvider';
import { useTheme } from '../../core/theme/ThemeProvider';
import { pageTextOf } from '../../data/autosave/autosaveQueues';
import { useAutosaveQueue, useBeforeUnloadGuard } from '../../data/autosave/useAutosaveQueue';
import { registerPageAppendHandler } from '../../data/pages/appendHandlers';
import { getPageWidthMode, isPageLocked, isPageTrashed, isSmallTextPage } from '../../data/pages/pageFlags';
import type { OpenText } from '../../data/pages/pageText';
import { getTitlePropertyId, resolveRowOpenMode } from '../../database/engine/values/schema';
import { toRichText } from '../../database/engine/values/text';
import { cx } from '../../kit/cx';
import { useIsPrinting } from '../../kit/useIsPrinting';
import { mobilePlatform } from '../../platform/shells';
import { isBlockContentEmpty } from '../../shared/blockContent';
import { createBlockOfType } from '../../shared/blocks/blocks';
import { isBlankPage } from '../../shared/blocks/pageBlocks';
import {
  type ColorToken,
  DARK_TEXT,
  getReadableTextColor,
  normalizeColorToken,
  readPageAppearance,
  resolveColorTokenHex,
} from '../../shared/contentColors';
import { applyCoverUpdate, readCover } from '../../shared/coverRules';
import { asRecord } from '../../shared/json';
import type { JsonRecord, PageIcon, PageRecord, TextOrigin } from '../../shared/records';
import { extractTitle, isUntitledTitle } from '../../shared/titles';
import { colorTokenToCssValue } from '../colors/colors';
import { createImageTransfers } from '../media/imageTransfers';
import { BlockEditingContext, CaretNavigationContext } from '../text/editing';
import { placeFieldCaret } from '../text/fieldCaret';
import { appendSharedBlocks } from './appendSharedBlocks';
import { BlockArea } from './BlockArea';
import {
  EditorContext,
  type EditorContextValue,
  type PageLook,
  PageLookContext,
  PageTitleContext,
  useEditorState,
} from './EditorContext';
import { createLockGuard } from './lockGuard';
import type { NotionPageProps, PageChrome } from './notionPageProps';
import { OpenPage } from './openPage';
import { pickEditorPageCopy } from './pageCopies';
import { getPageDatabaseId, pageIconOf, withPagePart } from './pageFlags';
import { pageServices, saveTelemetry } from './pageServices';
import { selectText } from './selectText';
import { storedRowsOf } from './storedRows';
import { useDatabaseRowSync } from './useDatabaseRowSync';
import { PageQueueContext, useSaveState } from './useSaveState';

/** The editor of one page, one database shown as a page, or one database row. */
export function NotionPage(props: NotionPageProps) {
  const page = pickEditorPageCopy(props.pageContext?.page, props.page, props.addressPageId);
  return page ? <OpenNotionPage key={page.id} {...props} page={page} /> : null;
}

/** From this contrast of the text on, muted text and links have the 4.5 that small text needs. */
const LOWEST_RATIO_FOR_OTHER_TEXT = 7.5;

const FIELD = ':is(input, textarea, [contenteditable="true"])';

const TRASHED_MESSAGE = 'Restore the page to edit it';

type OpenNotionPageProps = NotionPageProps & { page: PageRecord };

const idOf = (user: NotionPageProps['userId']) => (typeof user === 'string' ? user : (user?.id ?? ''));

function OpenNotionPage(props: OpenNotionPageProps) {
  const { page, slots = {}, services = pageServices, pageContext } = props;
  const userId = idOf(props.userId);
  const { isDarkMode: isDarkTheme } = useTheme({ optional: true });
  // Paper has the light theme.
  const isDarkMode = !useIsPrinting() && isDarkTheme;
  const settings = use(SettingsContext)?.settings;
  const isLocked = isPageLocked(page) || isPageTrashed(page);

  const latest = useRef({ ...props, userId, isLocked, page });
  useLayoutEffect(() => {
    latest.current = { ...props, userId, isLocked, page };
  });

  const queue = useAutosaveQueue({
    pageId: page.id,
    userId,
    text: (): OpenText | undefined => (page.type === 'database' ? undefined : open.page.text),
    telemetry: saveTelemetry,
    openQueue: services.openQueue,
  });
  const queueRef = useRef(queue);
  queueRef.current = queue;

  const announcer = useRef<HTMLDivElement>(null);
  const [open] = useState(() => {
    const notify: EditorContextValue['editor']['notify'] = (type, message, until) =>
      latest.current.showNotification?.({ type, message, until });
    const opened = new OpenPage(page, {
      page: () => latest.current.page,
      queue: () => queueRef.current,
      databases: () => services.databases,
      storedIds: storedRowsOf(page.id),
      isBusy: () => {
        const { pendingCount, isSaving } = queueRef.current.getState();
        return pendingCount > 0 || isSaving;
      },
      onTextLoaded: () => pageTextOf(queueRef.current)?.markSynced(),
      isLocked: () => latest.current.isLocked,
      lockReason: () => (isPageTrashed(latest.current.page) ? TRASHED_MESSAGE : undefined),
      notify,
      onPageChanged: (changed) => latest.current.onSaveSuccess?.(changed),
      focusBlockElement: (...place) => focusBlockElement(opened.editor, ...place),
      selectText: (range) => {
        // No selection reaches into the text that is written in.
        flushSync(() => opened.editor.store.setActive(null));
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
      editor: opened.editor,
      operations: opened.operations,
      page: () => latest.current.page,
      userId: () => latest.current.userId,
      slots: () => {
        const { slots: current = {}, onRequestPageCreation } = latest.current;
        if (!onRequestPageCreation) return current;
        return { ...current, commands: { create_page: onRequestPageCreation, ...current.commands } };
      },
      handleRowClick: (event, row, options = {}) => {
        if (typeof event === 'object' && event !== null && 'stopPropagation' in event) {
          if (typeof event.stopPropagation === 'function') event.stopPropagation();
        }
        const { onDatabaseRowOpen, onPageSelect } = latest.current;
        const openMode = resolveRowOpenMode({
          requestedOpenMode: options.openMode,
          isNativeAndroid: mobilePlatform() === 'android',
        });
        if (onDatabaseRowOpen) onDatabaseRowOpen(event, row, { ...options, openMode });
        else if (row.id) onPageSelect?.(row);
      },
      announce: (message) => {
        if (announcer.current) announcer.current.textContent = message;
      },
    };
    const lockGuard = createLockGuard(() => opened.editor.mayEdit());
    return { page: opened, context, lockGuard, imageTransfers: createImageTransfers(context) };
  });
  const { editor, saving, operations, navigate } = open.page;

  // Title and icon as they are typed and chosen here; newer ones from outside replace them.
  const [title, setTitle] = useState(() => extractTitle(page));
  const [icon, setIcon] = useState(() => pageIconOf(page));
  const seenPage = useRef(page);
  useLayoutEffect(() => {
    const before = seenPage.current;
    if (before === page) return;
    seenPage.current = page;
    const isWholeCopy = open.page.receive(page);
    const incoming = extractTitle(page);
    setTitle((now) => (isWholeCopy || (!isUntitledTitle(incoming) && isUntitledTitle(now)) ? incoming : now));
    const nextIcon = pageIconOf(page);
    if (JSON.stringify(nextIcon) !== JSON.stringify(pageIconOf(before))) setIcon(nextIcon);
  }, [page, open]);

  useEffect(() => {
    const isBusy = () => queue.getState().pendingCount > 0 || queue.getState().isSaving;
    // It may still save what an earlier editor of the page has left.
    let wasBusy = isBusy();
    return queue.subscribe(() => {
      if (wasBusy && !isBusy()) open.page.lastIdleAt = performance.now();
      wasBusy = isBusy();
    });
  }, [queue, open]);

  // The owner has the latest text before another page takes this one's place.
  useEffect(() => saving.publish, [saving]);

  useEffect(() => {
    if (userId)
      return registerPageAppendHandler(page.id, userId, (blocks) =>
        appendSharedBlocks(editor, latest.current.page, blocks),
      );
  }, [page.id, userId, editor]);

  const registerEditorCommands = pageContext?.registerEditorCommands;
  useEffect(() => {
    const step = (direction: 'undo' | 'redo') => () => {
      if (editor.history(direction)) return true;
      const { activeElement } = document;
      if (activeElement instanceof HTMLElement) activeElement.focus();
      return document.execCommand(direction);
    };
    const setPageBackground = (color: ColorToken | null): boolean => {
      const { isLocked: locked, page: current } = latest.current;
      if (locked) {
        editor.notify('info', 'Unlock the page to change its background');
        return false;
      }
      const token = normalizeColorToken(color);
      if (color !== null && !token) {
        editor.notify('error', 'Choose a valid page background color');
        return false;
      }
      const properties = asRecord(current.properties);
      const appearance = token ? { pageBackground: token } : {};
      const changed = { ...current, properties: { ...properties, appearance } };
      latest.current.page = changed;
      latest.current.pageContext?.setPage(changed);
      saving.queuePageUpdate({ properties: { appearance } });
      return true;
    };
    return registerEditorCommands?.({
      undo: step('undo'),
      redo: step('redo'),
      hasStep: (direction) => editor.hasStep(direction) || document.queryCommandEnabled(direction),
      insertTableOfContents: operations.insertTableOfContents,
      setPageBackground,
      saveQueue: queue,
    });
  }, [registerEditorCommands, editor, operations, saving, queue]);

  useDatabaseRowSync(page);

  const databaseId = getPageDatabaseId(page);
  const actions = useMemo(() => {
    const saveRowTitle = async (rowTitle: string, rowDatabase: string | null, origin?: TextOrigin) => {
      const propertyId = getTitlePropertyId(rowDatabase && (await services.getDatabaseSchema(rowDatabase)));
      // Someone who typed on has queued a newer title already.
      if (latestTitle !== rowTitle) return;
      const value = { type: 'title', title: toRichText(rowTitle) };
      saving.queuePageUpdate({
        properties: { [propertyId]: value },
        ...(origin && { typed_over: { [propertyId]: origin } }),
      });
    };
    let latestTitle = '';
    return {
      changeTitle: (next: string, origin?: TextOrigin) => {
        const { page: current, pageContext: context } = latest.current;
        latestTitle = next;
        editor.forgetHistory();
        setTitle(next);
        context?.onTitleChange?.(next);
        if (current.type === 'database_row') void saveRowTitle(next, getPageDatabaseId(current), origin);
        else saving.queuePageUpdate({ title: next, ...(origin && { typed_over: { title: origin } }) });
      },
      changeDescription: (text: string, origin: TextOrigin) => {
        const { page: current, pageContext: context } = latest.current;
        const description = text.trim();
        const properties = asRecord(current.properties);
        if (description === (properties.description ?? '')) return;
        context?.setPage({ ...current, properties: { ...properties, description } });
        saving.queuePageUpdate({ properties: { description }, typed_over: { description: origin } });
      },
      changeIcon: (next: PageIcon | null) => {
        const { page: current, pageContext: context } = latest.current;
        setIcon(next);
        context?.setPage(withPagePart(current, 'icon', next));
        saving.queuePageUpdate({ icon: next, page_chrome_action: { icon: next ? 'set' : 'remove' } });
      },
      changeCover: (change: JsonRecord | null) => {
        const { page: current, pageContext: context } = latest.current;
        const cover = change && readCover(applyCoverUpdate(current, change));
        context?.setPage(withPagePart(current, 'cover', cover));
        saving.queuePageUpdate({ properties: { cover }, page_chrome_action: { cover: cover ? 'set' : 'remove' } });
      },
      showMetadata: (changes: JsonRecord) => {
        const { page: current, pageContext: context } = latest.current;
        latest.current.page = { ...current, metadata: { ...current.metadata, ...changes } };
        // A save can fail after its page was left.
        context?.setPage((shown) => (shown?.id === current.id ? latest.current.page : null));
      },
      queuePageUpdate: saving.queuePageUpdate.bind(saving),
      flushQueue: () => queueRef.current.flushQueue(),
      focusFirstBlock: () => {
        // At once: the next key can arrive before any timer.
        const first = editor.blocks[0];
        if (first) editor.focusBlock(first.id);
      },
      beginWith: (lines: readonly string[]) => {
        const [first] = editor.blocks;
        if (!first) return;
        const blocks = lines.map((text, at) => ({
          ...(at === 0 ? first : createBlockOfType('paragraph')),
          children: [{ text }],
        }));
        flushSync(() => operations.replaceByPasted(first.id, blocks, 0));
        const [blockId, text] = [blocks.at(-1)?.id ?? null, lines.at(-1) ?? ''];
        if (!text.startsWith('/')) return;
        editor.store.setMenu('slashMenu', { isOpen: true, blockId, query: text.slice(1) });
      },
    };
  }, [editor, operations, saving, services]);

  const chrome: PageChrome = {
    ...actions,
    page,
    userId,
    title,
    icon,
    isLocked,
    rowDatabaseId: databaseId,
    description: String(asRecord(page.properties).description ?? ''),
    hasContent: !isBlockContentEmpty(editor.blocks),
    showPropertiesPanel: props.showPropertiesPanel ?? false,
    onTogglePropertiesPanel: props.onTogglePropertiesPanel,
  };

  const { pageBackground } = readPageAppearance(asRecord(page.properties).appearance);
  const backgroundKey = colorTokenToCssValue(pageBackground, 'background');
  const readable = getReadableTextColor(
    resolveColorTokenHex(pageBackground, 'background', isDarkMode ? 'dark' : 'light'),
  );
  // A custom background can be dark in the light theme: everything on it then takes the colors of the dark one.
  const isDarkPage = readable ? readable.color !== DARK_TEXT : isDarkMode;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the token's value counts, not its record
  const look = useMemo<PageLook>(
    () => ({ readOnly: isLocked, isDarkMode: isDarkPage, pageBackground: pageBackground ?? null }),
    [isLocked, isDarkPage, backgroundKey],
  );
  const root = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // The room kept for the scroll bar lies outside the page, but takes its color too.
    const scroller = root.current?.closest<HTMLElement>('[data-scrolls]');
    if (!scroller || !backgroundKey) return;
    scroller.style.background = backgroundKey;
    return () => {
      scroller.style.background = '';
    };
  }, [backgroundKey]);
  const style: CSSProperties & Record<`--${string}`, string> = backgroundKey
    ? {
        background: backgroundKey,
        color: readable?.color,
        '--page-effective-text-color': readable?.color ?? '',
        // On a medium color, only text of the one color can be read.
        ...(readable &&
          readable.ratio < LOWEST_RATIO_FOR_OTHER_TEXT && { '--muted-share': '100%', '--accent-blue': readable.color }),
        '--surface': backgroundKey,
      }
    : {};

  return (
    <EditorContext value={open.context}>
      <PageQueueContext value={queue}>
        <div
          ref={root}
          className={cx(
            'notion-page-wrapper',
            `editor-width-${getPageWidthMode(page, settings?.editorPageWidth)}`,
            isSmallTextPage(page) && 'editor-small-text',
            isLocked && 'editor-page-locked',
            props.showPropertiesPanel && page.type !== 'database_row' && 'has-properties-panel',
            backgroundKey && 'has-page-background',
            isDarkPage !== isDarkMode && (isDarkPage ? 'dark' : 'light'),
          )}
          style={style}
          {...(page.type !== 'database' && open.imageTransfers)}
          {...(isLocked && open.lockGuard)}
        >
          {slots.renderTop?.(chrome)}
          <PageLookContext value={look}>
            <BlockEditingContext value={editor}>
              <CaretNavigationContext value={navigate}>
                <PageTitleContext value={title}>
                  <BlockAreaOfPage />
                </PageTitleContext>
                {slots.renderStarter && <Starter title={title}>{slots.renderStarter(chrome)}</Starter>}
              </CaretNavigationContext>
            </BlockEditingContext>
          </PageLookContext>
          {slots.renderPanels?.(chrome)}
          <div ref={announcer} className="editor-announcer" role="status" aria-live="polite" />
          <LeaveGuard />
        </div>
      </PageQueueContext>
    </EditorContext>
  );
}

/** Redrawn by what it subscribes to, never because the page around it was. */
const BlockAreaOfPage = memo(BlockArea);

/** Shown while a page has neither a title nor a text and nobody writes in it. */
function Starter({ title, children }: { title: string; children: ReactNode }) {
  const isUntouched = useEditorState('content', ({ blocks }) => isBlankPage(blocks));
  const isWrittenIn = useEditorState('activeId', ({ activeId }) => activeId !== null);
  return isUntouched && !isWrittenIn && isUntitledTitle(title) ? children : null;
}

function LeaveGuard() {
  const { pendingCount, isSaving } = useSaveState();
  useBeforeUnloadGuard(pendingCount > 0 || isSaving);
  return null;
}

/** A block without a text editor takes the focus with its first field, or as a whole. */
function focusBlockElement({ store }: EditorContextValue['editor'], blockId: string, isInBody = false): void {
  const { activeId } = store.get();
  requestAnimationFrame(() => {
    // Quick keys may have led the caret on before the screen was drawn.
    if (store.get().activeId !== activeId) return;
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
