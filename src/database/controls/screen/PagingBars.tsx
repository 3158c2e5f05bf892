import { useStore } from 'zustand';
import { Button } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import styles from './screen.module.css';

function ServerPaging() {
  const { paging, rows, actions } = useDatabaseSession();
  const { hasMore, limit, isLoadingMore } = useStore(paging);
  const loaded = useStore(rows, (state) => state.order.length);
  if (!hasMore) return null;
  return (
    <div className={styles.bar} role="status">
      <span>Loaded {loaded} rows. More rows are available on the server.</span>
      <Button variant="outline" size="sm" disabled={isLoadingMore} onClick={() => void actions.loadMoreRows()}>
        {isLoadingMore ? 'Loading...' : `Load ${limit} more`}
      </Button>
    </div>
  );
}

/** What is loaded and what is shown of a long database; each bar is there only when it is needed. */
export function PagingBars() {
  const { display, actions } = useDatabaseSession();
  const { enabled, start, end, totalRows, pageIndex, canPrevious, canNext } = useStore(
    display,
    (state) => state.paging,
  );
  return (
    <>
      <ServerPaging />
      {enabled && (
        <nav className={styles.bar} aria-label="Database pages">
          <span>
            Showing {start + 1}-{end} of {totalRows}
          </span>
          <Button variant="outline" size="sm" disabled={!canPrevious} onClick={() => actions.showPage(pageIndex - 1)}>
            Previous
          </Button>
          <Button variant="outline" size="sm" disabled={!canNext} onClick={() => actions.showPage(pageIndex + 1)}>
            Next
          </Button>
        </nav>
      )}
    </>
  );
}
