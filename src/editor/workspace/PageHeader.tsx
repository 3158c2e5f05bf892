import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { isCatchingTyping, takeTypedAhead } from '../../core/typedAhead';
import { useUnsavedDraft } from '../../data/autosave/useUnsavedDraft';
import { cx } from '../../kit/cx';
import { extractTitle, isUntitledTitle } from '../../shared/titles';
import type { PageChrome } from '../page/notionPageProps';
import styles from './PageHeader.module.css';

interface PageHeaderProps {
  chrome: PageChrome;
  onTitleChange?: (title: string) => void;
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
      {showDescriptionControl && (description || !isLocked) && (
        <Description
          key={description}
          description={description}
          isLocked={isLocked}
          onSave={chrome.changeDescription}
        />
      )}
    </header>
  );
}

const shownTitle = (title: string) => (isUntitledTitle(title) ? '' : title);

/** The title follows the page, wherever it is renamed, except while it is written here. */
function Title({ chrome, onChange }: { chrome: PageChrome; onChange: (title: string) => void }) {
  const [typed, setTyped] = useState<string | null>(null);
  const title = typed ?? shownTitle(extractTitle(chrome.page));
  const field = useRef<HTMLTextAreaElement>(null);
  const write = (next: string) => {
    setTyped(next);
    onChange(next);
  };

  const isDatabase = chrome.page.type === 'database';
  // A new database has a name already, which typing replaces.
  const isRow = chrome.page.type === 'database_row';
  const isBlank = title === '' && !chrome.isLocked && (isRow || !chrome.hasContent);
  const isNew = useRef(isDatabase ? isCatchingTyping() : isBlank);
  const begin = useRef(() => {
    // A row that has a text but no name is named only when it was opened for that.
    if (isRow && chrome.hasContent && !isCatchingTyping()) return;
    const typed = takeTypedAhead();
    const [line = '', ...below] =
      isDatabase || chrome.hasContent ? [typed.replaceAll('\n', ' ').trim()] : typed.split('\n');
    if (below.length > 0) {
      onChange(line);
      chrome.beginWith(below);
    } else {
      field.current?.focus({ preventScroll: true });
      if (line !== '') write(line);
      else field.current?.select();
    }
  });
  useEffect(() => {
    if (isNew.current) setTimeout(begin.current);
    isNew.current = false;
  }, []);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    if (title !== title.trim()) write(title.trim());
    chrome.focusFirstBlock();
  };
  return (
    // The copy of the title behind the field makes it as high as its lines.
    <h1 className={styles.title} data-text={`${title || ' '}\n`}>
      <textarea
        ref={field}
        className="page-title-editable"
        aria-label="Page title"
        placeholder="New Page"
        rows={1}
        readOnly={chrome.isLocked}
        value={title}
        onFocus={() => setTyped(title)}
        onBlur={() => setTyped(null)}
        onChange={(event) => {
          write(event.target.value.replace(/\s*\n\s*/g, ' '));
        }}
        onKeyDown={onKeyDown}
      />
    </h1>
  );
}

interface DescriptionProps {
  description: string;
  isLocked: boolean;
  onSave: (description: string) => void;
}

function Description({ description, isLocked, onSave }: DescriptionProps) {
  const [text, setText] = useState<string | null>(description || null);
  const isDiscarded = useRef(false);
  const [isTyping, setTyping] = useState(false);
  useUnsavedDraft(isTyping, () => onSave(text?.trim() ?? ''));
  if (text === null) {
    return (
      <button
        type="button"
        className={cx('page-description-placeholder', styles.description, styles.placeholder)}
        onClick={() => setText('')}
      >
        Add description
      </button>
    );
  }

  const leave = () => {
    const next = isDiscarded.current ? description : text.trim();
    isDiscarded.current = false;
    setTyping(false);
    if (next !== description.trim()) onSave(next);
    setText(next || null);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    isDiscarded.current = event.key === 'Escape';
    event.currentTarget.blur();
  };
  return (
    <div className={styles.description} data-text={`${text || ' '}\n`}>
      <textarea
        className="page-description-editable"
        aria-label="Page description"
        placeholder="Add description"
        rows={1}
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was just pressed
        autoFocus={description === ''}
        readOnly={isLocked}
        value={text}
        onChange={(event) => {
          setText(event.target.value);
          setTyping(true);
        }}
        onBlur={leave}
        onKeyDown={onKeyDown}
      />
    </div>
  );
}
