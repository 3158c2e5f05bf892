import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import { useTextDraft } from '../../data/autosave/useTextDraft';
import { useUnsavedDraft } from '../../data/autosave/useUnsavedDraft';
import { cx } from '../../kit/cx';
import { isCatchingTyping, isTypingNewName, takeKeysFor, toText, typeAgain } from '../../kit/hand/typedAhead';
import { extractTitle, isUntitledTitle } from '../../shared/titles';
import { useEditor } from '../page/EditorContext';
import type { PageChrome } from '../page/notionPageProps';
import { isOnEdgeLine } from '../text/fieldCaret';
import { hasModifier } from '../text/richTextKeys';
import styles from './PageHeader.module.css';

interface PageHeaderProps {
  chrome: PageChrome;
  onTitleChange?: PageChrome['changeTitle'];
  /** A database shows its description itself. */
  showDescriptionControl?: boolean;
  aboveTitle?: ReactNode;
  /** Shown below the title. */
  children?: ReactNode;
}

/** The name of a page above its text, with its icon and description. */
export function NotionPageHeader({
  chrome,
  onTitleChange = chrome.changeTitle,
  showDescriptionControl = true,
  aboveTitle,
  children,
}: PageHeaderProps) {
  const { description, isLocked } = chrome;
  return (
    <header className={cx('page-header-container', styles.header)}>
      {aboveTitle}
      <Title chrome={chrome} onChange={onTitleChange} />
      {children && <div className={cx('page-header-metadata-slot', styles.metadata)}>{children}</div>}
      {showDescriptionControl && (description || !isLocked) && <Description chrome={chrome} />}
    </header>
  );
}

const shownTitle = (title: string) => (isUntitledTitle(title) ? '' : title);

const asLine = (text: string) => text.replace(/\s*\n\s*/g, ' ');

/** A browser undoes only what it wrote itself, so line breaks go before a pasted or dropped text goes into a title. */
function insertAsLine(event: InputEvent): void {
  if (!event.data?.includes('\n') || !event.cancelable) return;
  event.preventDefault();
  document.execCommand('insertText', false, asLine(event.data.replace(/^[\r\n]+|[\r\n]+$/g, '')));
}

/** The title follows the page, wherever it is renamed. */
function Title({ chrome, onChange }: { chrome: PageChrome; onChange: PageChrome['changeTitle'] }) {
  const pageTitle = shownTitle(extractTitle(chrome.page));
  const field = useRef<HTMLTextAreaElement>(null);
  const draft = useTextDraft(pageTitle, field, { onMerge: onChange, read: (text) => shownTitle(text.trim()) });
  const title = draft.text ?? pageTitle;
  const write = (next: string) => {
    draft.type(next);
    onChange(next);
  };
  const { document: open } = useEditor().editor;

  const isDatabase = chrome.page.type === 'database';
  // A new database has a name already, which typing replaces.
  const isUnnamed = title === '' && !chrome.isLocked;
  const pageId = chrome.page.id;
  const isNew = useRef(isDatabase ? isCatchingTyping(pageId) : isUnnamed || isTypingNewName(pageId));
  const isFirstName = useRef(isNew.current);
  const begin = useRef(() => {
    // A page that has a text but no name is named only when it was opened for that.
    if (chrome.hasContent && !isCatchingTyping(pageId)) return;
    const keys = takeKeysFor(pageId);
    // Somebody types for something else by now.
    if (isCatchingTyping()) return;
    if (isDatabase) {
      field.current?.focus({ preventScroll: true });
      field.current?.select();
      void typeAgain(keys);
      return;
    }
    const [line = '', ...below] = toText(keys).split('\n');
    if (below.length > 0) {
      if (line !== '') onChange(line);
      chrome.beginWith(below);
    } else {
      field.current?.focus({ preventScroll: true });
      // The next key must find this text in the field.
      if (line !== '') flushSync(() => write(line));
      else field.current?.select();
    }
  });
  useEffect(() => {
    if (isNew.current) setTimeout(begin.current);
    isNew.current = false;
  }, []);

  useEffect(() => {
    const input = field.current;
    input?.addEventListener('beforeinput', insertAsLine);
    return () => input?.removeEventListener('beforeinput', insertAsLine);
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    const isLeaving =
      event.key === 'ArrowDown' && !hasModifier(event) && field.current && isOnEdgeLine(field.current, 'last');
    if (event.key !== 'Enter' && !isLeaving) return;
    event.preventDefault();
    event.stopPropagation();
    chrome.focusFirstBlock(isFirstName.current);
  };
  return (
    // The copy of the title behind the field makes it as high as its lines.
    <h1 className={styles.title} data-text={`${title || ' '}\n`}>
      <textarea
        ref={field}
        className="page-title-editable"
        aria-label="Page title"
        data-saved-as-typed
        placeholder="New Page"
        rows={1}
        readOnly={chrome.isLocked}
        value={title}
        onFocus={() => draft.open()}
        onBlur={() => {
          draft.close();
          isFirstName.current = false;
          // The name that tables show of a row must not wait for the text that is typed next.
          void open.queue.flushQueue();
        }}
        onChange={(event) => write(asLine(event.target.value))}
        onKeyDown={onKeyDown}
      />
    </h1>
  );
}

function Description({ chrome }: { chrome: PageChrome }) {
  const { description, isLocked } = chrome;
  const field = useRef<HTMLTextAreaElement>(null);
  const draft = useTextDraft(description, field);
  const text = draft.text ?? description;
  const isDiscarded = useRef(false);
  const endEdit = useUnsavedDraft(description, text, chrome.changeDescription);
  if (draft.text === null && description === '') {
    return (
      <button
        type="button"
        className={cx('page-description-placeholder', styles.description, styles.placeholder)}
        onClick={() => draft.open()}
      >
        Add description
      </button>
    );
  }

  const leave = () => {
    endEdit(isDiscarded.current);
    isDiscarded.current = false;
    draft.close();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return;
    event.preventDefault();
    isDiscarded.current = event.key === 'Escape';
    event.currentTarget.blur();
    if (event.key === 'Enter') chrome.focusFirstBlock();
  };
  return (
    <div className={styles.description} data-text={`${text || ' '}\n`}>
      <textarea
        ref={field}
        className="page-description-editable"
        aria-label="Page description"
        placeholder="Add description"
        rows={1}
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was just pressed
        autoFocus={description === ''}
        readOnly={isLocked}
        value={text}
        onFocus={() => draft.open()}
        onChange={(event) => draft.type(event.target.value)}
        onBlur={leave}
        onKeyDown={onKeyDown}
      />
    </div>
  );
}
