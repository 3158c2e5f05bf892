/*
 * Draws one open document and joins its editor to React. The page record is read by subscription,
 * while the editor, its context and the handlers around it are made once in state and reach the
 * newest props through a ref. Each drawing derives the title, lock and background from the record
 * and hands them with a set of actions to the slots as `chrome`. The block area lies behind `memo`
 * and follows the editor's store by itself, so typing in a block need not redraw the page around
 * it.
 */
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
  useSyncExternalStore,
} from 'react';
import { flushSync } from 'react-dom';
import { SettingsContext } from '../../core/settings/SettingsProvider';
import { useTheme } from '../../core/theme/ThemeProvider';
import { getPageDatabaseId, getPageWidthMode, isSmallTextPage } from '../../data/pages/pageFlags';
import { useShowsProperties } from '../../data/pages/shownProperties';
import { goOnWithRows } from '../../database/cells/addsRow';
import { cx } from '../../kit/cx';
import { useIsPrinting } from '../../kit/useIsPrinting';
import { isBlockContentEmpty } from '../../shared/blockContent';
import { isBlankPage, writeLinesAbove } from '../../shared/blocks/pageBlocks';
import {
  type ColorToken,
  DARK_TEXT,
  getReadableTextColor,
  normalizeColorToken,
  readPageAppearance,
  resolveColorTokenHex,
} from '../../shared/contentColors';
import { asRecord } from '../../shared/json';
import { findPageIcon } from '../../shared/pageIcons';
import type { JsonRecord, PageIcon } from '../../shared/records';
import { extractTitle, isUntitledTitle } from '../../shared/titles';
import { colorTokenToCssValue } from '../colors/colors';
import { changeCover } from '../covers/changeCover';
import { BlockEditingContext, CaretNavigationContext } from '../text/editing';
import { BlockArea } from './BlockArea';
import { EditorContext, type PageLook, PageLookContext, PageTitleContext, useEditorState } from './EditorContext';
import type { NotionPageProps, PageChrome } from './notionPageProps';
import { createPageScreen, isReadOnly } from './pageScreen';

/** From this contrast of the text on, muted text and links have the 4.5 that small text needs. */
const LOWEST_RATIO_FOR_OTHER_TEXT = 7.5;

/** The editor of one page, one database shown as a page, or one database row. */
export function NotionPage(props: NotionPageProps) {
  const { document: open, userId, slots = {}, registerEditorCommands } = props;
  // React compares `open.page` by identity, so the document has to give back the same record until
  // something in it changes.
  const page = useSyncExternalStore(open.subscribe, () => open.page);
  const { isDarkMode: isDarkTheme } = useTheme({ optional: true });
  // Paper has the light theme.
  const isDarkMode = !useIsPrinting() && isDarkTheme;
  const settings = use(SettingsContext)?.settings;
  const isLocked = isReadOnly(open);

  const latest = useRef(props);
  // Runs after each commit, without a dependency list, so the getter handed to `createPageScreen`
  // below answers with the props that are on screen.
  useLayoutEffect(() => {
    latest.current = props;
  });

  const root = useRef<HTMLDivElement>(null);
  /** The last step in the text before the title was changed, and how that was then. */
  const titled = useRef<{ after: unknown; from: string } | null>(null);
  const announcer = useRef<HTMLDivElement>(null);
  // The initializer runs for the mount and not for later props. The editor therefore stays with
  // the `open` it was given first, and another document needs a new mount, for example through a
  // `key`.
  const [{ editor, context, navigate, lockGuard, imageTransfers }] = useState(() =>
    createPageScreen(
      open,
      () => latest.current,
      (message) => {
        // Written straight into the element, so a message causes no redraw. Before the element is
        // mounted, the message is dropped.
        if (announcer.current) announcer.current.textContent = message;
      },
    ),
  );
  useLayoutEffect(() => editor.follow(), [editor]);
  // Given back after the fields of the page have handed over their drafts.
  useEffect(() => open.hold(editor.notify.bind(editor)), [open, editor]);

  // What `registerEditorCommands` returns becomes the cleanup of this effect, so the commands are
  // withdrawn before others are registered and when the page closes.
  useEffect(() => {
    // The browser keeps the steps of the title and other fields.
    const stepInField = (direction: 'undo' | 'redo') => {
      const { activeElement } = document;
      if (activeElement instanceof HTMLElement) activeElement.focus();
      return document.execCommand(direction);
    };
    // The title's steps lie with the browser and those of the blocks with the editor, so this
    // decides which of the two goes first. Title "Plan" was changed to "Plans" and `lastStep` is
    // still the same: the field is asked first. Once the title reads "Plan" again, or the editor
    // has made another step, the editor's history comes first. Each call that answers false passes
    // the step on to the next one.
    const step = (direction: 'undo' | 'redo') => () => {
      const { after, from = null } = titled.current ?? {};
      const isTitleLast = from !== null && after === editor.lastStep && from !== extractTitle(open.page);
      return (isTitleLast && stepInField(direction)) || editor.history(direction) || stepInField(direction);
    };
    const setPageBackground = (color: ColorToken | null): boolean => {
      // Asked at the moment of the call, because a change of the lock does not run this effect
      // again.
      if (isReadOnly(open)) {
        editor.notify('info', 'Unlock the page to change its background');
        return false;
      }
      // `null` is a valid choice and clears the background with an empty appearance. Another value
      // that gives no token is refused before anything is written.
      const token = normalizeColorToken(color);
      if (color !== null && !token) {
        editor.notify('error', 'Choose a valid page background color');
        return false;
      }
      open.changeProperties({ appearance: token ? { pageBackground: token } : {} });
      return true;
    };
    return registerEditorCommands?.({
      undo: step('undo'),
      redo: step('redo'),
      // Either history is enough here, just as `step` falls back from one to the other.
      hasStep: (direction) => editor.hasStep(direction) || document.queryCommandEnabled(direction),
      insertTableOfContents: context.operations.insertTableOfContents,
      setPageBackground,
      saveQueue: open.queue,
    });
  }, [registerEditorCommands, open, editor, context]);

  // Kept in a memo so that the slots receive the same functions at each drawing while the
  // document, editor and context stay the same.
  const actions = useMemo(
    () => ({
      changeTitle: (next: string) => {
        const { lastStep: after } = editor;
        // The first title change after an editor step records the old title, and further
        // keystrokes leave that record alone. Typing "Plan" letter by letter into an empty title
        // thus keeps `from` at the empty title. It has to happen before `changeTitle`, while
        // `open.page` still holds the old text.
        if (titled.current?.after !== after || !titled.current)
          titled.current = { after, from: extractTitle(open.page) };
        open.changeTitle(next);
      },
      changeDescription: (text: string) => {
        const description = text.trim();
        // A missing description counts as an empty one, so leaving the field with nothing but
        // spaces in it writes no change.
        if (description === (asRecord(open.page.properties).description ?? '')) return;
        open.changeProperties({ description });
      },
      changeIcon: (next: PageIcon | null) => open.changeIcon(next),
      changeCover: (change: JsonRecord | null) => changeCover(open, change),
      changeProperties: (properties: JsonRecord) => open.changeProperties(properties),
      changeMetadata: open.changeMetadata.bind(open),
      flushQueue: () => open.queue.flushQueue(),
      focusTitle: () => {
        const title = root.current?.querySelector<HTMLTextAreaElement>('.page-title-editable');
        title?.focus();
        title?.select();
      },
      focusFirstBlock: (isNew = false) => {
        // At once: the next key can arrive before any timer.
        const first = editor.blocks[0];
        // A database page continues in its rows, found through the DOM, and `isNew` matters to
        // this branch alone. Other pages put the caret into their first block, or do nothing when
        // they have none.
        if (open.page.type === 'database' && root.current) goOnWithRows(root.current, isNew);
        else if (first) editor.focusBlock(first.id);
      },
      // Carries text typed before the page had a caret in its blocks over into them. The lines
      // ["Notes", "/tab"] end with the slash menu open on the block at index 1, with the query
      // "tab".
      beginWith: (lines: readonly string[]) => {
        const [first] = editor.blocks;
        if (!first) return;
        // Whoever has pressed Enter and nothing else goes on in the text that is there.
        if (lines.join('') === '') return editor.focusBlock(first.id);
        const blocks = writeLinesAbove(first, lines);
        const last = blocks[lines.length - 1];
        // `flushSync` has React commit the new blocks before the menu is opened, because the slash
        // menu looks up its anchor in the DOM by the block's id.
        flushSync(() => context.operations.replaceByPasted(first.id, blocks, 0, last));
        const [blockId, text] = [last?.id ?? null, lines.at(-1) ?? ''];
        if (!text.startsWith('/')) return;
        editor.store.setMenu('slashMenu', { isOpen: true, blockId, query: text.slice(1) });
      },
    }),
    [open, editor, context],
  );

  const title = extractTitle(page);
  const chrome: PageChrome = {
    ...actions,
    page,
    userId,
    title,
    icon: page && findPageIcon(page),
    isLocked,
    rowDatabaseId: getPageDatabaseId(page),
    description: String(asRecord(page.properties).description ?? ''),
    hasContent: !isBlockContentEmpty(editor.blocks),
  };

  const showsProperties = useShowsProperties(page);
  const { pageBackground } = readPageAppearance(asRecord(page.properties).appearance);
  // This string stands for the color in the dependency lists below, since the record it comes from
  // may be a new object each time. Without a value, the page gets neither inline colors nor the
  // background class.
  const backgroundKey = colorTokenToCssValue(pageBackground, 'background');
  // The color is resolved for the theme in use first, and the text that suits it then decides how
  // the page looks. A dark color in the light theme gives light text, so `isDarkPage` is true and
  // the wrapper takes the class `dark`. A light color in the dark theme gives `light` in the same
  // way.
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
  useLayoutEffect(() => {
    // The room kept for the scroll bar lies outside the page, but takes its color too.
    const scroller = root.current?.closest<HTMLElement>('[data-scrolls]');
    // Nothing needs clearing here when the color is removed: the cleanup of the previous run has
    // already emptied the inline style.
    if (!scroller || !backgroundKey) return;
    scroller.style.background = backgroundKey;
    return () => {
      scroller.style.background = '';
    };
  }, [backgroundKey]);
  // A text contrast of 5 is below 7.5, so muted text and links take the full text color. At 9 they
  // keep their own.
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

  // The order of the spreads counts: where `lockGuard` and `imageTransfers` have a handler of the
  // same name, the one of `lockGuard` replaces the other on a locked page.
  return (
    <EditorContext value={context}>
      <div
        ref={root}
        className={cx(
          'notion-page-wrapper',
          `editor-width-${getPageWidthMode(page, settings?.editorPageWidth)}`,
          isSmallTextPage(page) && 'editor-small-text',
          isLocked && 'editor-page-locked',
          showsProperties && page.type !== 'database_row' && 'has-properties-panel',
          backgroundKey && 'has-page-background',
          isDarkPage !== isDarkMode && (isDarkPage ? 'dark' : 'light'),
        )}
        style={style}
        {...(page.type !== 'database' && imageTransfers)}
        {...(isLocked && lockGuard)}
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
      </div>
    </EditorContext>
  );
}

/** Redrawn by what it subscribes to, never because the page around it was. */
const BlockAreaOfPage = memo(BlockArea);

/** Shown while a page has neither a title nor a text and nobody writes in it. */
function Starter({ title, children }: { title: string; children: ReactNode }) {
  // Both reads give a boolean, so typing redraws this component when an answer flips and not at
  // each key. The children are elements the page has already made; here it is merely decided
  // whether they are mounted.
  const isUntouched = useEditorState('content', ({ blocks }) => isBlankPage(blocks));
  const isWrittenIn = useEditorState('activeId', ({ activeId }) => activeId !== null);
  return isUntouched && !isWrittenIn && isUntitledTitle(title) ? children : null;
}
