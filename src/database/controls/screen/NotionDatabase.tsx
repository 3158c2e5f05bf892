import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { useLocation, useNavigate, useParams } from 'react-router';
import { useStore } from 'zustand';
import { usePlace } from '../../../core/app/usePlace';
import { useAuth } from '../../../core/auth/useAuth';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { useDatabaseOperations } from '../../../data/databases/useDatabaseOperations';
import { StatePanel } from '../../../kit/States';
import { getViewIdFromSearch, setViewInSearch } from '../../../shared/pagePaths';
import { createSession } from '../../session/createSession';
import { withoutAccess } from '../../session/databaseBlock';
import { databaseIdOf } from '../../session/databaseId';
import { type DatabaseRecord, initializeDatabase, setupState, subscribeToSetup } from '../../session/databaseSetup';
import { DatabaseSessionContext, useDatabaseSession } from '../../session/session';
import type { DatabasePlace, DatabaseProps } from '../../session/stores/hostStore';
import { DatabaseScreen } from './DatabaseScreen';
import { LoadingDatabase } from './LoadingDatabase';
import styles from './LoadingDatabase.module.css';

/** Keeps the view in the URL and the current view in sync. */
function ViewUrlSync() {
  const { databaseId, views, viewList } = useDatabaseSession();
  const { pageId } = useParams();
  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  const isOwnPage = pageId === databaseId;
  const requested = isOwnPage ? getViewIdFromSearch(search) : null;
  const currentViewId = useStore(views, (state) => state.currentViewId);
  const count = useStore(views, (state) => state.views.length);
  // Until the list has loaded, the views are the remembered ones, which may lack the one that the URL names.
  const isAwaited = useStore(views, (state) => state.isLoading && requested !== null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a loaded list may hold the wanted view at last
  useEffect(() => viewList.follow(requested), [viewList, requested, currentViewId, count]);

  // Runs only when the view changes; a changed URL is handled above.
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    if (!isOwnPage || !currentViewId || isAwaited) return;
    // The next screen may be on its way while this one still stands: do not pull the user back.
    if (window.location.pathname !== pathname) return;
    // The effect above may just have followed the URL. Writing this render's view back would make the two swap forever.
    const next = setViewInSearch(search, views.getState().currentViewId);
    if (next !== search) void navigate(`${pathname}${next}`, { replace: true });
  }, [isOwnPage, currentViewId, isAwaited]);
  return null;
}

function OpenDatabase(props: DatabaseProps & { database: DatabaseRecord }) {
  const { showNotification: notify } = useNotification();
  const { user } = useAuth();
  const userId = props.userId || user?.id || null;
  const operations = useDatabaseOperations(userId, notify);
  const { before: place, note } = usePlace<DatabasePlace>(props.data.id);
  const [{ session, start, stop }] = useState(() => createSession({ ...props, userId, operations, place }, notify));

  useEffect(() => {
    const { data, onChange, onRowClick, isLocked, parentPageTitle, database } = props;
    session.host.setState(({ database: known, saved }) => ({
      ...{ data, onChange, onRowClick, isLocked, parentPageTitle, userId, operations, database },
      saved: known && known.metadata !== database.metadata ? withoutAccess(saved) : saved,
    }));
  }, [session, props, userId, operations]);
  useEffect(() => {
    start();
    return stop;
  }, [start, stop]);
  useEffect(() => {
    const { scrolled } = session;
    const remember = ({ currentViewId, search, pageIndex, calendarDay }: DatabasePlace['view']) =>
      note({ view: { currentViewId, search, pageIndex, calendarDay }, scrolled });
    remember(session.views.getState());
    return session.views.subscribe(remember);
  }, [session, note]);

  return (
    <DatabaseSessionContext value={session}>
      <ViewUrlSync />
      <DatabaseScreen />
    </DatabaseSessionContext>
  );
}

/** Finds the database or sets it up, and opens it then. */
function FoundDatabase(props: DatabaseProps) {
  const { showNotification: notify } = useNotification();
  const databaseId = databaseIdOf(props.data);
  const { database, isLoading, error } = useSyncExternalStore(
    (listener) => subscribeToSetup(databaseId, listener),
    () => setupState(databaseId),
  );
  const initialize = (isRetry = false) => {
    const { data: block } = props;
    void initializeDatabase(databaseId, { block, isReferenced: databaseId !== block.id, isRetry, notify });
  };
  const find = useEffectEvent(() => initialize());
  useEffect(() => find(), []);

  if (database && !isLoading) return <OpenDatabase {...props} database={database} />;
  if (!error) return <LoadingDatabase />;
  return (
    <div className={styles.room}>
      <div className={styles.messages}>
        <StatePanel state="failed" text={`Error loading database: ${error}`} onRetry={() => initialize(true)} />
      </div>
    </div>
  );
}

/** A database with its views: a page of its own, or a block of another page. */
export function NotionDatabase(props: DatabaseProps) {
  return <FoundDatabase key={databaseIdOf(props.data)} {...props} />;
}
