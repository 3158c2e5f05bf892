/*
 * Renders the start screen from two separate sources, the page store and the recordings query.
 * Recent pages come as ids, and each row reads its own page by id. The row actions hand their work
 * to the shared page actions and report through notices. Either source can fail while the other
 * still shows its content, and one retry refreshes both.
 */
import { Plus } from 'lucide-react';
import { useState } from 'react';
import { Link } from 'react-router';
import { watchWaiting } from '../../core/app/historyNavigation';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { useAuth } from '../../core/auth/useAuth';
import { navigateInApp } from '../../core/links/openLink';
import { Button, buttonVariants } from '../../kit/Button';
import { DropdownMenuItem } from '../../kit/DropdownMenu';
import { ScreenHeader } from '../../kit/ScreenHeader';
import { StateLine, StatePanel } from '../../kit/States';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../../shared/pagePaths';
import type { PageRecord } from '../../shared/records';
import { relativeTime } from '../../shared/relativeTime';
import { createAndOpenPage, duplicatePage, openNewPage, openPage } from '../pages/pageActions';
import { getLastOpenedAt } from '../pages/pageMarks';
import { usePage, usePagesStatus, usePageTree } from '../pages/usePages';
import { notify } from '../pages/workspaceNotices';
import { refreshWorkspace } from '../pages/workspaceSync';
import { PageSymbol } from '../sidebar/PageSymbol';
import { trashPage } from '../trash/trashPage';
import { DashboardItem } from './DashboardItem';
import styles from './DashboardPage.module.css';
import { LatestRecordings } from './LatestRecordings';
import { QuickCapture } from './QuickCapture';
import { useRecordings } from './useRecordings';

/** What notices call a page. */
const nameOf = (page: PageRecord) => page.title || 'Untitled Page';

/**
 * Handles its own errors, because the menu item calls it without awaiting or catching. The title
 * is read before the copy starts, so both notices name the page as it was when the user clicked.
 */
async function duplicateDashboardPage(page: PageRecord): Promise<void> {
  const title = nameOf(page);
  try {
    // duplicatePage returns its pending work, which openNewPage takes over; the success notice
    // waits until that has settled.
    await openNewPage(duplicatePage(page.id, ' Copy'));
    notify(`Duplicated "${title}".`, 'success');
  } catch (error) {
    logger.error('Failed to duplicate dashboard page:', error);
    notify(errorText(error, `Failed to duplicate "${title}".`));
  }
}

/**
 * Looks up one page by id and renders nothing if the store has none for it, so an id in the list
 * without a page leaves no broken row. The facts are passed as a function because DashboardItem
 * asks for them again as time passes, which keeps the relative time current.
 */
function RecentPage({ pageId }: { pageId: string }) {
  const page = usePage(pageId);
  if (!page) return null;
  const title = page.title || 'Untitled page';
  const kind = page.type === 'database' ? 'Database' : 'Page';
  return (
    <DashboardItem
      pageId={pageId}
      title={title}
      symbol={<PageSymbol page={page} />}
      facts={() => `${kind} opened ${relativeTime(getLastOpenedAt(page))}`}
    >
      <DropdownMenuItem onClick={() => openPage(pageId)}>Open</DropdownMenuItem>
      <DropdownMenuItem onClick={() => duplicateDashboardPage(page)}>Duplicate</DropdownMenuItem>
      <DropdownMenuItem destructive onClick={() => trashPage(page)}>
        Move to trash
      </DropdownMenuItem>
    </DashboardItem>
  );
}

/** The start screen: quick actions and recent pages. */
export function DashboardPage() {
  const { user } = useAuth();
  const { roots } = usePageTree('recent');
  const { isLoading, error, isEmpty } = usePagesStatus();
  // Until a user is known the id is undefined; the recordings section below also needs both user
  // and data before it appears.
  const recordings = useRecordings(user?.id);
  // Shared by both create buttons, so that starting a page from one disables the other as well.
  const [isCreating, setIsCreating] = useState(false);
  usePageMetadata({
    title: 'Dashboard',
    description: 'Manage your digital memories, recordings, and AI-powered knowledge base in TalvoMindra.',
    keywords: 'dashboard, memories, recordings, ai, mindra',
  });

  // Creates a page and opens it. If none comes back, the user is taken to the general pages path,
  // provided that isWaiting() still holds by then.
  const create = async () => {
    setIsCreating(true);
    // Must be taken before the await: it starts the watch that is asked afterwards, so a user who
    // has gone elsewhere in the meantime is not pulled away.
    const isWaiting = watchWaiting();
    const page = await createAndOpenPage(() => ({ title: 'New Page', type: 'page' }));
    setIsCreating(false);
    if (!page && isWaiting()) navigateInApp(buildPagePath());
  };

  return (
    <div className={styles.page}>
      <ScreenHeader
        kicker="Your workspace"
        title={`Welcome back, ${user?.email?.split('@')[0] || 'there'}`}
        description="Capture a thought or pick up where you left off."
      >
        <Button disabled={isCreating} onClick={create}>
          <Plus aria-hidden /> New page
        </Button>
      </ScreenHeader>

      {(error || recordings.isError) && (
        <StateLine state="failed" onRetry={() => Promise.all([refreshWorkspace(), recordings.refetch()])}>
          <strong>We couldn't refresh your dashboard.</strong> Your existing content is still available. Check your
          connection and try again.
        </StateLine>
      )}

      <QuickCapture />

      {(!error || roots.length > 0) && (
        <section aria-labelledby="recent-pages">
          <div className={styles.heading}>
            <div>
              <p className={styles.kicker}>Recent pages</p>
              <h2 id="recent-pages">Continue working</h2>
            </div>
            <Link to={buildPagePath()} className={buttonVariants({ variant: 'ghost', size: 'sm' })}>
              Open TalvoDocs
            </Link>
          </div>
          {isLoading && isEmpty ? (
            <StatePanel state="loading" text="Loading your dashboard..." />
          ) : roots.length > 0 ? (
            <ul className={styles.list}>
              {roots.map((pageId) => (
                <RecentPage key={pageId} pageId={pageId} />
              ))}
            </ul>
          ) : (
            <StatePanel
              state="empty"
              heading="h3"
              title="Your next idea starts here"
              text="Create a page for notes, plans, or anything you want to remember."
            >
              <Button variant="outline" size="sm" disabled={isCreating} onClick={create}>
                Create a page
              </Button>
            </StatePanel>
          )}
        </section>
      )}

      {user && recordings.data && (
        <LatestRecordings recordings={recordings.data} userId={user.id} onTrashed={recordings.refetch} />
      )}
    </div>
  );
}
