import { useParams, useSearchParams } from 'react-router';
import { getAccountId } from '../../components/NavigationHeader';
import { useAuth } from '../../core/auth/useAuth';
import { usePageMetadata } from '../../core/pageMetadata';
import type { PageRecord } from '../../data/records';
import { NotionWorkspace } from '../../editor';
import { Button } from '../../kit/Button';
import { useIsPhone } from '../frame/frameStore';
import { usePageContext } from '../pages/PageContext';
import { createPageAt, openPage, selectPage, updatePage } from '../pages/pageActions';
import { findPage } from '../pages/pageStore';
import { usePage, usePageTree, useSelectedPage, useTeamspaces } from '../pages/usePages';
import { refreshWorkspace } from '../pages/workspaceSync';
import { EmptyState } from './EmptyState';
import styles from './WorkspaceRoute.module.css';

/** The editor with what the workspace holds of the open page. */
function OpenPage() {
  const { user } = useAuth();
  return (
    <NotionWorkspace
      userId={user?.id ?? ''}
      accountId={user && getAccountId(user)}
      selectedPage={useSelectedPage()}
      onPageSelect={selectPage}
      onPageUpdate={updateHeldPage}
      onRetryPages={refreshWorkspace}
      pageContext={usePageContext()}
      isPhone={useIsPhone()}
    />
  );
}

/** Rows that are open beside a page are no part of the list, unless they are favourites. */
function updateHeldPage(page: PageRecord): void {
  if (findPage(page.id)) updatePage(page);
}

function TeamspacePage({ pageId }: { pageId: string }) {
  const page: PageRecord | null = usePage(pageId);
  return (
    <li>
      <Button variant="ghost" onClick={() => openPage(pageId)}>
        {page?.title || 'Untitled'}
      </Button>
    </li>
  );
}

/** The pages of one teamspace. */
function Teamspace({ teamspaceId }: { teamspaceId: string }) {
  const teamspace = useTeamspaces().find(({ id }) => id === teamspaceId);
  const { roots } = usePageTree(`ts-${teamspaceId}`, true);
  usePageMetadata({ title: teamspace?.name });
  if (!teamspace) return <EmptyState title="This teamspace is not available" />;
  return (
    <div className={styles.teamspace}>
      <h1>{teamspace.name}</h1>
      <Button onClick={() => createPageAt({ teamspaceId })}>New Page in {teamspace.name}</Button>
      {roots.length === 0 ? (
        <p>No pages created in this teamspace yet.</p>
      ) : (
        <ul>
          {roots.map((id) => (
            <TeamspacePage key={id} pageId={id} />
          ))}
        </ul>
      )}
    </div>
  );
}

/** The workspace screen: the page of the address, or the teamspace that it asks for. */
export function WorkspaceRoute() {
  const { pageId } = useParams();
  const teamspaceId = useSearchParams()[0].get('teamspace');
  if (pageId) return <OpenPage />;
  return teamspaceId ? <Teamspace teamspaceId={teamspaceId} /> : null;
}
