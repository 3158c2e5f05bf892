/*
 * Turns the typed text into a list of app screens, pages and workspace rows, and hands the chosen
 * one back. The search field owns the text, the active index and the pending Enter; the list
 * reports its length so the field can move the index. Choosing by click and by Enter run through
 * the same function, which records the retrieval before passing the result on.
 */
import { Database, FileText, type LucideIcon, Rows3, Search } from 'lucide-react';
import { useDeferredValue, useEffect, useEffectEvent, useMemo } from 'react';
import { classifyRetrieval } from '../core/analytics/retrievals';
import { trackBusinessMetric } from '../core/analytics/trackBusinessMetric';
import { useAuth } from '../core/auth/useAuth';
import { cx } from '../kit/cx';
import { StateLine } from '../kit/States';
import type { PageRecord } from '../shared/records';
import { buildUniversalSearchResults, type UniversalSearchResult } from './searchResults';
import { prepareSearchTexts, type SearchablePage } from './searchText';
import styles from './UniversalSearch.module.css';
import { useWorkspaceRows } from './useWorkspaceRows';

/**
 * Page types missing here, and pages without a type, get the plain document icon.
 */
const PAGE_SYMBOLS: Readonly<Record<string, LucideIcon>> = { database: Database, database_row: Rows3 };

const symbolOf = (result: UniversalSearchResult): LucideIcon =>
  result.group === 'Apps' ? Search : (PAGE_SYMBOLS[result.page.type ?? ''] ?? FileText);

function recordRetrieval(page: SearchablePage, userId: string | undefined): void {
  // One retrieval can count as several events, each sent without waiting, so measuring does not
  // delay the opening.
  for (const event of classifyRetrieval(userId)) {
    void trackBusinessMetric(event, {
      producer: 'navigation_header.universal_search',
      retrieval_surface: 'universal_search',
      source_id: page.id,
      source_type: page.type || 'page',
    });
  }
}

interface ResultsProps {
  id: string;
  query: string;
  pages: readonly PageRecord[];
  active: number;
  /** The active result is to be opened as soon as it is known. */
  isChoosing: boolean;
  onFound: (count: number) => void;
  onChoose: (result: UniversalSearchResult) => void;
}

/** The results, rendered at a lower priority than the input so that typing never waits for them. */
function Results({ id, query, pages, active, isChoosing, onFound, onChoose }: ResultsProps) {
  const { rows, failed, isSearching } = useWorkspaceRows(query);
  // Starts as an empty string and then trails the text, so the first render of the list stays
  // cheap.
  const sought = useDeferredValue(query, '');
  // A heading is drawn wherever the group differs from the result before, so results of one group
  // have to be adjacent or their heading repeats.
  const results = useMemo(
    () => buildUniversalSearchResults(sought, pages, { workspaceResults: rows }),
    [sought, pages, rows],
  );
  // Depends on the list, not its length, so a new list of equal length is reported too.
  useEffect(() => onFound(results.length), [onFound, results]);

  const { user } = useAuth();
  // App screens are not workspace content and leave no retrieval record.
  const choose = (result: UniversalSearchResult) => {
    if (result.group !== 'Apps') recordRetrieval(result.page, user?.id);
    onChoose(result);
  };
  // While the list lags behind the text, nothing is chosen: with "plan" typed and results still
  // for "pla", Enter waits instead of opening an outdated result.
  const chosen = sought === query ? results[active] : undefined;
  const chooseActive = useEffectEvent(() => chosen && choose(chosen));
  // Runs when Enter is pressed with the result present, or when the result appears after Enter.
  useEffect(() => {
    if (isChoosing && chosen) chooseActive();
  }, [isChoosing, chosen]);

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
                onClick={() => choose(result)}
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

/** Loaded when the search field first gets the focus. */
export function SearchPanel({ isShown, ...props }: ResultsProps & { isShown: boolean }) {
  const { pages } = props;
  // Build the search texts before the first key press.
  useEffect(() => prepareSearchTexts(pages), [pages]);
  // With no text to search, the list is unmounted while the preparation above still runs.
  return isShown && <Results {...props} />;
}
