/*
 * Searches the rows of the whole workspace while somebody types. Each new query starts a timer,
 * and its answer is kept together with the query it belongs to. Changing the query or unmounting
 * cancels the timer, makes a running request's answer void and drops the hold on a failed one.
 */
import { useEffect, useState } from 'react';
import { holdFailedRequest } from '../kit/failedRequests';
import { logger } from '../shared/logger';
import type { SearchablePage } from './searchText';

export const UNIVERSAL_SEARCH_DEBOUNCE_MS = 200;
const MOST_ROWS = 100;

interface FoundRows {
  /** What was searched for. */
  query: string;
  rows: readonly SearchablePage[];
  failed: boolean;
}

const NOTHING: FoundRows = { query: '', rows: [], failed: false };

/**
 * Does not reject: a failed import or request becomes an answer with `failed` set.
 */
async function searchWorkspaceRows(query: string): Promise<FoundRows> {
  try {
    const { queryRows } = await import('../data/databases/databaseRows');
    const { rows } = await queryRows({ scope: 'workspace', search: query, limit: MOST_ROWS });
    return { query, rows, failed: false };
  } catch (error) {
    logger.warn('[UniversalSearch] Row search failed:', error);
    return { query, rows: [], failed: true };
  }
}

/** The debounced server search of the whole workspace; results for an outdated query are never returned. */
export function useWorkspaceRows(text: string): FoundRows & { isSearching: boolean } {
  const query = text.trim();
  const [found, setFound] = useState(NOTHING);
  useEffect(() => {
    if (!query) return;
    let isCurrent = true;
    let forgetFailure = () => {};
    const search = async () => {
      // Lets go of the previous failure before `search` runs again for the same query.
      forgetFailure();
      const answer = await searchWorkspaceRows(query);
      if (!isCurrent) return;
      setFound(answer);
      if (answer.failed) forgetFailure = holdFailedRequest(search);
    };
    const timer = setTimeout(search, UNIVERSAL_SEARCH_DEBOUNCE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      forgetFailure();
      setFound(NOTHING);
    };
  }, [query]);
  // When "ab" follows "a", the first render still holds the answer for "a". The comparison hides
  // it at once, before the effect's cleanup has run.
  const isAnswered = found.query === query;
  return { ...(isAnswered ? found : NOTHING), isSearching: !isAnswered };
}
