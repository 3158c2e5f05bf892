import type { ReactNode } from 'react';
import { useStore } from 'zustand';
import { Button } from '../../../kit';
import { normalizeFilterTree, pruneFilterTree } from '../../engine/query/filter';
import { databaseSetting } from '../../session/databaseBlock';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import styles from './screen.module.css';

function Message({ icon, title, text, children }: { icon: string; title: string; text: string; children?: ReactNode }) {
  return (
    <div className={styles.message}>
      <span className={styles.messageIcon} aria-hidden>
        {icon}
      </span>
      <h3>{title}</h3>
      <p>{text}</p>
      {children}
    </div>
  );
}

/** Says why no rows are shown, or what is still on its way. */
export function StatusMessages() {
  const { views, schema, rows, paging, display, host, actions } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const search = useStore(views, (state) => state.search.trim());
  const isLoadingViews = useStore(views, (state) => state.isLoading);
  const viewsError = useStore(views, (state) => state.error);
  const hasProperties = useStore(schema, (state) => state.properties.length > 0);
  const loaded = useStore(rows, (state) => state.order.length);
  const accessible = useStore(display, (state) => state.accessibleIds.length);
  const access = useStore(display, (state) => state.access);
  const hasMore = useStore(paging, (state) => state.hasMore);
  const hasAnswer = useStore(paging, (state) => state.hasAnswer);
  const defaultFilter = useStore(host, (state) => databaseSetting(state, 'default_filter'));

  const filters = [view?.query?.filter, defaultFilter].map((filter) => pruneFilterTree(normalizeFilterTree(filter)));
  const isNarrowed = search !== '' || filters.some((filter) => filter !== null && filter.filters.length > 0);
  // The server leaves out the rows that the access settings hide, so none may have arrived at all.
  const isRestricted =
    access.access_level === 'restricted' ||
    (access.access_level === 'workspace' && access.person_property_access_enabled);
  const isLocked = accessible === 0 && (loaded > 0 || (isRestricted && !isNarrowed));
  const isShown = hasAnswer && view && hasProperties;
  return (
    <>
      {viewsError && (
        <div className={styles.message} role="alert">
          <h3>Unable to load database views</h3>
          <p>{viewsError}</p>
          <Button variant="outline" disabled={isLoadingViews} data-hands-over-focus onClick={actions.retryViews}>
            Retry loading views
          </Button>
        </div>
      )}
      {isLoadingViews && !view && (
        <div className={styles.notice} role="status">
          Loading database views...
        </div>
      )}
      {!hasProperties && (
        <div role="status">
          <Message icon="🔧" title="Loading database" text="Preparing properties..." />
        </div>
      )}
      {!isLoadingViews && !viewsError && !view && (
        <Message icon="⚠️" title="No views available" text="Loading database views..." />
      )}
      {isShown && loaded === 0 && !isNarrowed && !isLocked && !hasMore && (
        <Message icon="📊" title="No pages inside" text='Click "New page" to add your first page'>
          <Button variant="outline" onClick={() => void actions.addDatabaseRow()}>
            Add your first page
          </Button>
        </Message>
      )}
      {isShown && isLocked && !hasMore && (
        <Message
          icon="🔒"
          title="No accessible pages"
          text="This database is restricted by its sharing or People-property access rules."
        />
      )}
      {isShown && loaded === 0 && isNarrowed && !hasMore && (
        <Message icon="🔍" title="No results" text="Adjust search, filters, or groups to show pages in this view." />
      )}
      {isShown && accessible === 0 && hasMore && (
        <Message
          icon="🔍"
          title="More rows to check"
          text="This page has no accessible matches. Load more to check the remaining rows."
        />
      )}
    </>
  );
}
