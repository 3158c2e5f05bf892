/*
 * Fills the place of the rows with an explanation when there are none to show. Waiting follows the
 * order in which a database arrives: views, then properties, then the layout's code and the first
 * rows. StatusMessages adds the failures of views and properties with their retry buttons, and the
 * reasons for an empty result once an answer is there. A failed first read of the rows is reported
 * by Waiting itself. Both read the same session stores, and hasLayout comes from the caller.
 */
import { FileText, Lock, Search } from 'lucide-react';
import { useStore } from 'zustand';
import { Button, StatePanel } from '../../../kit';
import { layoutOf } from '../../engine/layouts/layouts';
import { normalizeFilterTree, pruneFilterTree } from '../../engine/query/filter';
import { databaseSetting } from '../../session/databaseBlock';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { LoadingDatabase } from './LoadingDatabase';
import styles from './LoadingDatabase.module.css';

/** What is still on its way. It stays one element, or its mark would fade in anew for each part that arrives. */
function Waiting({ hasLayout }: { hasLayout: boolean }) {
  const { views, schema, rows, paging, actions } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const isLoading = useStore(views, (state) => state.isLoading);
  const error = useStore(views, (state) => state.error);
  const hasProperties = useStore(schema, (state) => state.properties.length > 0);
  const schemaError = useStore(schema, (state) => state.error);
  const hasRows = useStore(rows, (state) => state.order.length > 0);
  const { hasAnswer, hasFailed } = useStore(paging);
  if (!view) {
    // StatusMessages shows this error with a retry button, so a spinner beside it would contradict
    // it. While loading runs, the spinner is shown even if an error is still held.
    if (!isLoading && error) return null;
    const title = isLoading ? undefined : 'No views available';
    return <LoadingDatabase heading="h3" title={title} text="Loading database views..." />;
  }
  if (!hasProperties) {
    // Here too the error has its own panel in StatusMessages, so only a schema without an error
    // counts as being on its way.
    return schemaError ? null : (
      <LoadingDatabase heading="h3" title="Loading database" text="Preparing properties..." />
    );
  }
  // An answer ends the waiting even if it brought no rows; otherwise an empty database would seem
  // to load forever. Rows that are already in the store end it too.
  const isWaiting = !hasRows && !hasAnswer;
  // What passes this line lacks either the layout's code or the first rows. With rows present but
  // no layout code, isWaiting is false, so an earlier failure does not replace the spinner.
  if (!layoutOf(view) || (hasLayout && !isWaiting)) return null;
  // Without this, a database whose rows could not be read would look empty.
  return isWaiting && hasFailed ? (
    <StatePanel
      state="failed"
      heading="h3"
      title="Unable to load database pages"
      text="Check your connection and try again."
      retryText="Retry loading pages"
      onRetry={() => void actions.retryRows()}
    />
  ) : (
    <LoadingDatabase />
  );
}

/** Says why no rows are shown, or what is still on its way. */
export function StatusMessages({ hasLayout }: { hasLayout: boolean }) {
  const { views, schema, rows, paging, display, host, actions } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const layout = layoutOf(view);
  // Trimmed, so that a search of spaces alone does not count as narrowing.
  const search = useStore(views, (state) => state.search.trim());
  const isLoadingViews = useStore(views, (state) => state.isLoading);
  const viewsError = useStore(views, (state) => state.error);
  const hasProperties = useStore(schema, (state) => state.properties.length > 0);
  const schemaError = useStore(schema, (state) => state.error);
  const isRetryingSchema = useStore(schema, (state) => state.isRetrying);
  const loaded = useStore(rows, (state) => state.order.length);
  const accessible = useStore(display, (state) => state.accessibleIds.length);
  const access = useStore(display, (state) => state.access);
  const hasMore = useStore(paging, (state) => state.hasMore);
  // An outdated answer belongs to an earlier question, so it must not be used to call the present
  // view empty.
  const hasAnswer = useStore(paging, (state) => state.hasAnswer && !state.isOutdated);
  const defaultFilter = useStore(host, (state) => databaseSetting(state, 'default_filter'));

  // The view's own filter and the default filter of the database can both hide rows, so both are
  // looked at. A missing view or query simply gives no filter.
  const filters = [view?.query?.filter, defaultFilter].map((filter) => pruneFilterTree(normalizeFilterTree(filter)));
  const isNarrowed = search !== '' || filters.some((filter) => filter !== null && filter.filters.length > 0);
  // The server leaves out the rows that the access settings hide, so none may have arrived at all.
  const isRestricted =
    access.access_level === 'restricted' ||
    (access.access_level === 'workspace' && access.person_property_access_enabled);
  // There are two ways to be locked. With 5 rows loaded and 0 accessible, access must have hidden
  // them. With 0 loaded, access is blamed only if it is restricted and nothing narrows the view,
  // because a search or filter could explain the gap as well.
  const isLocked = accessible === 0 && (loaded > 0 || (isRestricted && !isNarrowed));
  // While the layout's own code loads, the screen says so, and nothing else yet.
  const isShown = hasAnswer && view && hasProperties && hasLayout;
  // Rows left on the server rule out a verdict, so hasMore leads to "More rows to check" instead.
  // The four empty panels exclude each other: that one needs hasMore and the others its absence,
  // and with 0 rows loaded a narrowed view is never locked.
  const isEmpty = isShown && loaded === 0 && !hasMore;
  return (
    <div className={styles.messages}>
      <Waiting hasLayout={hasLayout} />
      {viewsError && (
        <StatePanel
          state="failed"
          heading="h3"
          title="Unable to load database views"
          text={viewsError}
          retryText="Retry loading views"
          isRetrying={isLoadingViews}
          onRetry={actions.retryViews}
        />
      )}
      {view && !hasProperties && schemaError && (
        <StatePanel
          state="failed"
          heading="h3"
          title="Unable to load database properties"
          text={schemaError}
          retryText="Retry loading properties"
          isRetrying={isRetryingSchema}
          onRetry={actions.retryProperties}
        />
      )}
      {isEmpty && !isNarrowed && !isLocked && !layout?.showsEmptiness && (
        <StatePanel
          state="empty"
          heading="h3"
          icon={<FileText aria-hidden />}
          title="No pages inside"
          text='Click "New page" to add your first page'
        >
          <Button variant="outline" size="sm" onClick={() => void actions.addDatabaseRow()}>
            Add your first page
          </Button>
        </StatePanel>
      )}
      {isShown && isLocked && !hasMore && (
        <StatePanel
          state="empty"
          heading="h3"
          icon={<Lock aria-hidden />}
          title="No accessible pages"
          text="This database is restricted by its sharing or People-property access rules."
        />
      )}
      {isEmpty && isNarrowed && layout?.reads !== 'none' && (
        <StatePanel
          state="empty"
          heading="h3"
          icon={<Search aria-hidden />}
          title="No results"
          text="Adjust search, filters, or groups to show pages in this view."
        />
      )}
      {isShown && accessible === 0 && hasMore && layout?.reads !== 'none' && (
        <StatePanel
          state="empty"
          heading="h3"
          icon={<Search aria-hidden />}
          title="More rows to check"
          text="This page has no accessible matches. Load more to check the remaining rows."
        />
      )}
    </div>
  );
}
