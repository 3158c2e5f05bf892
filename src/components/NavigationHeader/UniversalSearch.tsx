/*
 * Runs a search field whose matches are computed in a child at lower priority and handed back up.
 * The parent owns the text, the highlighted index and the last reported matches, which carry the
 * query they were built for. Comparing that query with the typed text tells whether the matches
 * are current. Enter therefore only raises a flag, and an effect makes the choice once current
 * matches exist. Clicks and Enter end in the same function, which opens the target, clears the
 * text and closes the panel.
 */
import { Database, FileText, type LucideIcon, Rows3, Search, X } from 'lucide-react';
import { type KeyboardEvent, useDeferredValue, useEffect, useEffectEvent, useId, useMemo, useState } from 'react';
import { classifyRetrieval } from '../../core/analytics/retrievals';
import { trackBusinessMetric } from '../../core/analytics/trackBusinessMetric';
import { useAuth } from '../../core/auth/useAuth';
import { navigateInApp } from '../../core/links/openLink';
import { cx } from '../../kit/cx';
import { StateLine } from '../../kit/States';
import type { PageRecord } from '../../shared/records';
import { buildUniversalSearchResults, type UniversalSearchResult } from './searchResults';
import { prepareSearchTexts, type SearchablePage } from './searchText';
import styles from './UniversalSearch.module.css';
import { useWorkspaceRows } from './useWorkspaceRows';

const PAGE_SYMBOLS: Readonly<Record<string, LucideIcon>> = { database: Database, database_row: Rows3 };

/**
 * App results are tested first because the other groups are the ones read through `page`. A
 * missing or unlisted page type falls back to the file symbol.
 */
const symbolOf = (result: UniversalSearchResult): LucideIcon =>
  result.group === 'Apps' ? Search : (PAGE_SYMBOLS[result.page.type ?? ''] ?? FileText);

/**
 * Sends one metric for each event the classification returns, and nothing when it returns none.
 * The calls are not awaited, so opening the page doesn't wait for them.
 */
function recordRetrieval(page: SearchablePage, userId: string | undefined): void {
  for (const event of classifyRetrieval(userId)) {
    void trackBusinessMetric(event, {
      producer: 'navigation_header.universal_search',
      retrieval_surface: 'universal_search',
      source_id: page.id,
      source_type: page.type || 'page',
    });
  }
}

/**
 * The query travels with its results so that the parent can recognise matches that belong to older
 * text.
 */
interface Found {
  query: string;
  results: readonly UniversalSearchResult[];
}

/**
 * `active` is an index into the results this component reports through `onFound`. `id` is the
 * prefix of the option ids, which the input repeats in `aria-activedescendant`; both must be built
 * the same way.
 */
interface ResultsProps {
  id: string;
  query: string;
  pages: readonly PageRecord[];
  active: number;
  onFound: (found: Found) => void;
  onChoose: (result: UniversalSearchResult) => void;
}

/** The results, rendered at a lower priority than the input so that typing never waits for them. */
function Results({ id, query, pages, active, onFound, onChoose }: ResultsProps) {
  const { rows, failed, isSearching } = useWorkspaceRows(query);
  // The first render uses the empty string and the real query follows in a deferred render, so
  // mounting the panel doesn't hold up the first key press.
  const sought = useDeferredValue(query, '');
  // The memo keeps the array identical between renders. A new array each time would fire the
  // effect below, which sets state in the parent, which renders this component again without end.
  const results = useMemo(
    () => buildUniversalSearchResults(sought, pages, { workspaceResults: rows }),
    [sought, pages, rows],
  );
  useEffect(() => onFound({ query: sought, results }), [onFound, sought, results]);

  return (
    <div className={styles.panel}>
      {failed ? (
        <StateLine state="failed" className={styles.note}>
          {results.length > 0 ? 'Some workspace results may be unavailable' : 'Search is temporarily unavailable'}
        </StateLine>
      ) : (
        results.length === 0 && (
          <StateLine state={isSearching ? 'loading' : 'empty'} className={styles.note}>
            {isSearching ? 'Searching...' : 'No results'}
          </StateLine>
        )
      )}
      <div id={id} role="listbox" aria-label="Universal search results">
        {results.map((result, index) => {
          // A heading appears where the group differs from the previous result's; the first result
          // has no predecessor and so gets one. Results of one group must be adjacent, or their
          // heading would repeat.
          const Icon = symbolOf(result);
          return (
            <div key={result.id} role="presentation">
              {result.group !== results[index - 1]?.group && <div className={styles.group}>{result.group}</div>}
              <button
                type="button"
                id={`${id}-${index}`}
                role="option"
                tabIndex={-1}
                className={cx(styles.result, index === active && styles.active)}
                aria-selected={index === active}
                // The text field keeps the focus.
                onPointerDown={(event) => event.preventDefault()}
                onClick={() => onChoose(result)}
              >
                <Icon aria-hidden />
                <span className={styles.label}>{result.label}</span>
                <span className={styles.description}>{result.description}</span>
              </button>
            </div>
          );
        })}
      </div>
    </div>
  );
}

interface UniversalSearchProps {
  pages: readonly PageRecord[];
  onOpenPage: (pageId: string) => void;
  onNavigate?: () => void;
}

/** Finds the app's screens and everything in the workspace as somebody types. */
export function UniversalSearch({ pages, onOpenPage, onNavigate }: UniversalSearchProps) {
  const { user } = useAuth();
  const listId = useId();
  const [query, setQuery] = useState('');
  const [isOpen, setOpen] = useState(false);
  const [active, setActive] = useState(0);
  const [found, setFound] = useState<Found>({ query: '', results: [] });
  const { results } = found;
  // The results come after the text, and Enter may come between them.
  const [isChoosing, setChoosing] = useState(false);
  const [hasFocus, setFocus] = useState(false);
  const isShown = isOpen && query.trim() !== '';

  // Build the search texts before the first key press.
  useEffect(() => (hasFocus ? prepareSearchTexts(pages) : undefined), [hasFocus, pages]);

  // The highlight and a waiting Enter belonged to the old text, so each new text resets both.
  const search = (text: string) => {
    setQuery(text);
    setActive(0);
    setChoosing(false);
  };
  const clear = () => search('');
  // Shared by click and Enter. Only page results are recorded as retrievals; app screens are just
  // navigated to. Clearing the text also lowers the flag that a pending Enter raised.
  const selectSearchResult = (result: UniversalSearchResult) => {
    if (result.group === 'Apps') {
      navigateInApp(result.path);
    } else {
      recordRetrieval(result.page, user?.id);
      onOpenPage(result.page.id);
    }
    clear();
    setOpen(false);
    onNavigate?.();
  };

  // With 'note' typed and matches reported for 'not', nothing is chosen yet. Once matches for
  // 'note' arrive, this becomes the highlighted one, or stays undefined if the list is empty.
  const chosen = found.query === query ? results[active] : undefined;
  // An effect event sees the latest props and user without being a dependency.
  // `selectSearchResult` is a new function on each render and would otherwise rerun the effect
  // each time.
  const choose = useEffectEvent(() => chosen && selectSearchResult(chosen));
  useEffect(() => {
    if (isChoosing && chosen) choose();
  }, [isChoosing, chosen]);

  // While an input method is composing, arrows and Enter belong to it and must not move or choose
  // a result.
  const handleKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && query) {
      event.preventDefault();
      clear();
      setOpen(false);
    }
    if (!isShown || event.nativeEvent.isComposing) return;
    // Other keys give undefined and skip the move.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step && results.length > 0) {
      event.preventDefault();
      // Adding the length keeps the left side from going negative, since `%` keeps the sign in
      // JavaScript. With 3 results, up from 0 gives (0 - 1 + 3) % 3 = 2, and down from 2 gives 6 %
      // 3 = 0.
      setActive((active + step + results.length) % results.length);
    }
    if (event.key === 'Enter') {
      event.preventDefault();
      // Nothing is opened here, because the matches may still be those of older text; the effect
      // above acts when they are current.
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
        aria-activedescendant={isShown && results[active] ? `${listId}-${active}` : undefined}
        placeholder="Search app..."
        autoComplete="off"
        value={query}
        onFocus={() => {
          setFocus(true);
          setOpen(true);
        }}
        onBlur={() => {
          // Leaving the field cancels a waiting Enter, so late results can't open a page after the
          // user has moved on.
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
            // This button disappears with the text, so the focus goes to the field first and isn't
            // lost with it.
            currentTarget.parentElement?.querySelector('input')?.focus();
            clear();
          }}
        >
          <X aria-hidden />
        </button>
      )}
      {isShown && (
        <Results id={listId} {...{ query, pages, active }} onFound={setFound} onChoose={selectSearchResult} />
      )}
    </div>
  );
}
