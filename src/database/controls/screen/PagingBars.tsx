/*
 * Tells how much of a long database is here and gives access to the rest, on two levels.
 * ServerPaging asks the server for further rows, while the page buttons only move through rows
 * that are already loaded. LoadingRows reports apart from them on rows that are outdated or still
 * arriving. All of them read the session's stores and change the rows or the page through its
 * actions.
 */
import { type MouseEvent, useLayoutEffect } from 'react';
import { useStore } from 'zustand';
import { Button, Spinner } from '../../../kit';
import { useIsPrinting } from '../../../kit/useIsPrinting';
import { layoutOf } from '../../engine/layouts/layouts';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import styles from './screen.module.css';

function ServerPaging() {
  const { paging, rows, actions } = useDatabaseSession();
  const { hasMore, limit, isLoadingMore, isLoadingRest, hasAnswer } = useStore(paging);
  const loaded = useStore(rows, (state) => state.order.length);
  // An emptied table can still carry hasMore from its last answer. With 0 rows and no answer the
  // bar is hidden; with 100 rows and no answer it stays.
  const isWaiting = loaded === 0 && !hasAnswer;
  if (!hasMore || isLoadingRest || isWaiting) return null;
  return (
    <div className={styles.bar} role="status">
      <span>Loaded {loaded} rows. More rows are available on the server.</span>
      <Button variant="outline" size="sm" disabled={isLoadingMore} onClick={() => void actions.loadMoreRows()}>
        {isLoadingMore ? 'Loading...' : `Load ${limit} more`}
      </Button>
    </div>
  );
}

/**
 * Says that the rows are not yet what the view asks for, or not all of them. It lies over the view, so that nothing moves
 * when it goes.
 */
export function LoadingRows() {
  const { paging, rows, actions } = useDatabaseSession();
  const { isLoadingRest, isOutdated, hasFailed, totalCount } = useStore(paging);
  const loaded = useStore(rows, (state) => state.order.length);
  const total = totalCount === undefined ? '' : ` of ${totalCount.toLocaleString('en-US')}`;
  // The status element is there even with nothing to say, since screen readers announce a live
  // region reliably only if it existed before its text changed.
  return (
    <div className={styles.loadingRows} role="status">
      {isOutdated && hasFailed ? (
        <span>
          These rows are not up to date.
          <Button variant="link" size="sm" onClick={() => void actions.retryRows()}>
            Try again
          </Button>
        </span>
      ) : (
        (isOutdated || isLoadingRest) && (
          <span>
            <Spinner /> {isOutdated ? 'Loading...' : `Loading rows: ${loaded.toLocaleString('en-US')}${total}`}
          </span>
        )
      )}
    </div>
  );
}

/** What is loaded and what is shown of a long database; each bar is there only when it is needed. */
export function PagingBars() {
  const { display, views, paging, actions } = useDatabaseSession();
  const isPrinting = useIsPrinting();
  // While the flag is set, the display holds all loaded rows instead of one page. A layout effect
  // passes it on before the browser paints.
  useLayoutEffect(() => views.setState({ isPrinting }), [views, isPrinting]);
  // The server's count matters only while it has more rows. With 101 rows loaded of 301 the bar
  // says "of 301"; once all are loaded this is 0 and totalRows decides.
  const storedRows = useStore(paging, ({ hasMore, totalCount }) => (hasMore && totalCount) || 0);
  const { enabled, start, end, totalRows, pageIndex, canPrevious, canNext } = useStore(
    display,
    (state) => state.paging,
  );
  const turnTo = (index: number) => (event: MouseEvent) => {
    actions.showPage(index);
    // The buttons stand below the last row, and one reads on from the first.
    const database = event.currentTarget.closest('section');
    // A negative top means that the start of the database has scrolled out above the window. If it
    // is still in sight, the page does not jump.
    if (database && database.getBoundingClientRect().top < 0) database.scrollIntoView();
  };
  const readsRows = useStore(views, (state) => layoutOf(currentViewOf(state))?.reads !== 'none');
  if (!readsRows) return null;
  return (
    <>
      <ServerPaging />
      {enabled && (
        <nav className={styles.bar} aria-label="Database pages">
          <span>
            Showing {start + 1}-{end} of {Math.max(totalRows, storedRows)}
          </span>
          <Button variant="outline" size="sm" disabled={!canPrevious} onClick={turnTo(pageIndex - 1)}>
            Previous
          </Button>
          <Button variant="outline" size="sm" disabled={!canNext} onClick={turnTo(pageIndex + 1)}>
            Next
          </Button>
        </nav>
      )}
    </>
  );
}
