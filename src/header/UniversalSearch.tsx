/*
 * Runs the search field and its keyboard control, while a separately loaded panel finds and shows
 * the results. The field passes down the text, the active index and whether Enter is pending; the
 * panel returns the number of results and the chosen one. Focus never moves into the list: the
 * active option is announced through its id, built from the list id and the index.
 */
import { Search, X } from 'lucide-react';
import { type KeyboardEvent, useId, useState } from 'react';
import { AppPart, createPart, usePreload } from '../core/app/AppPart';
import { watchScreen } from '../core/app/historyNavigation';
import { navigateInApp } from '../core/links/openLink';
import { makeFocusable } from '../kit/hand/focusHandover';
import type { PageRecord } from '../shared/records';
import type { UniversalSearchResult } from './searchResults';
import styles from './UniversalSearch.module.css';

const searchPanel = createPart(async () => (await import('./SearchPanel')).SearchPanel);
const PARTS = [searchPanel];

interface UniversalSearchProps {
  pages: readonly PageRecord[];
  onOpenPage: (pageId: string) => void;
  onNavigate?: () => void;
}

/** Finds the app's screens and everything in the workspace as somebody types. */
export function UniversalSearch({ pages, onOpenPage, onNavigate }: UniversalSearchProps) {
  const listId = useId();
  const [query, setQuery] = useState('');
  const [isOpen, setOpen] = useState(false);
  const [active, setActive] = useState(0);
  const [count, setCount] = useState(0);
  // The results come after the text, and Enter may come between them.
  const [isChoosing, setChoosing] = useState(false);
  const [hasFocus, setFocus] = useState(false);
  // Text made of spaces alone opens no list.
  const isShown = isOpen && query.trim() !== '';
  usePreload(PARTS);

  // Every change of text starts again at the first result and cancels a pending Enter, which was
  // meant for the earlier text.
  const search = (text: string) => {
    setQuery(text);
    setActive(0);
    setChoosing(false);
  };
  const clear = () => search('');
  const selectSearchResult = (result: UniversalSearchResult) => {
    // Has to begin before the navigation, since it is asked afterwards whether the screen changed.
    const hasLeft = watchScreen();
    if (result.group === 'Apps') navigateInApp(result.path);
    else onOpenPage(result.page.id);
    // After Enter, what is typed next is meant for the chosen screen, which takes the focus once the field has lost it.
    if (isChoosing && document.activeElement instanceof HTMLElement) document.activeElement.blur();
    // When that screen is open already, nothing changes, and the field would get the focus back.
    const openScreen = document.querySelector('main');
    if (isChoosing && !hasLeft() && openScreen) makeFocusable(openScreen).focus({ preventScroll: true });
    clear();
    setOpen(false);
    onNavigate?.();
  };

  const handleKey = (event: KeyboardEvent) => {
    // With an empty field, Escape is left to its default and to whoever else listens.
    if (event.key === 'Escape' && query) {
      event.preventDefault();
      clear();
      setOpen(false);
    }
    if (!isShown) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && count > 0) {
      event.preventDefault();
      // Adding the count keeps the remainder from going negative: with three results, up from 0
      // gives (0 - 1 + 3) % 3 = 2, and down from 2 gives 0.
      setActive((active + step + count) % count);
    }
    if (event.key === 'Enter') {
      event.preventDefault();
      // Only notes the wish. The panel opens the active result once its list matches the text,
      // which may be at once or after a wait.
      setChoosing(true);
    }
  };

  return (
    <div className={styles.search}>
      <Search aria-hidden />
      <input
        type="search"
        aria-label="Universal search"
        aria-controls={isShown ? listId : undefined}
        aria-activedescendant={isShown && active < count ? `${listId}-${active}` : undefined}
        placeholder="Search app..."
        autoComplete="off"
        value={query}
        onFocus={() => {
          setFocus(true);
          setOpen(true);
        }}
        onBlur={() => {
          // The open flag is left alone, so visible results stay after the focus goes; only a
          // pending Enter is dropped.
          setFocus(false);
          setChoosing(false);
        }}
        onChange={(event) => {
          search(event.target.value);
          setOpen(true);
        }}
        onKeyDown={handleKey}
      />
      {query && (
        <button
          type="button"
          className={styles.clear}
          aria-label="Clear universal search"
          onClick={({ currentTarget }) => {
            // Focus goes to the field first, because this button disappears as soon as the text is
            // empty.
            currentTarget.parentElement?.querySelector('input')?.focus();
            clear();
          }}
        >
          <X aria-hidden />
        </button>
      )}
      {(hasFocus || isShown) && (
        <AppPart
          part={searchPanel}
          props={{
            id: listId,
            query,
            pages,
            active,
            isShown,
            isChoosing,
            onFound: setCount,
            onChoose: selectSearchResult,
          }}
        />
      )}
    </div>
  );
}
