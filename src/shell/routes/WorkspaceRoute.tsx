import { useCallback, useEffect, useState } from 'react';
import { useParams, useSearchParams } from 'react-router';
import { ApiError } from '../../core/apiRequest';
import { useAuth } from '../../core/auth/useAuth';
import { logger } from '../../core/logger';
import { useNotification } from '../../core/notices/NotificationProvider';
import { usePageMetadata } from '../../core/pageMetadata';
import { PageService } from '../../data/PageService';
import type { PageRecord } from '../../data/records';
import { extractTitle, isUntitledTitle } from '../../data/titles';
import { NotionPage, type PageChrome } from '../../editor';
import { Button } from '../../kit/Button';
import { usePageContext } from '../pages/PageContext';
import { createPageAt, openPage, selectPage, updatePage } from '../pages/pageActions';
import { usePage, usePageTree, useSelectedPage, useTeamspaces } from '../pages/usePages';
import { EmptyState } from './EmptyState';
import styles from './WorkspaceRoute.module.css';

type Loading = 'loading' | 'ready' | 'refused' | 'failed';

/** Reads the page that the address names and makes it the open one. */
function useRoutePage(pageId: string): { state: Loading; retry: () => void } {
  const [attempt, setAttempt] = useState(0);
  const [state, setState] = useState<Loading>('loading');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads again
  useEffect(() => {
    let isCurrent = true;
    setState('loading');
    const _routeRequestStartedAt = performance.now();
    PageService.getPage(pageId).then(
      (page) => {
        if (!isCurrent) return;
        const loaded = { ...page, _routeHydratedAt: Date.now(), _routeRequestStartedAt };
        selectPage(loaded);
        setState('ready');
      },
      (error: unknown) => {
        if (!isCurrent) return;
        logger.error('Error loading the page of the address:', error);
        setState(error instanceof ApiError && [403, 404].includes(error.status) ? 'refused' : 'failed');
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [pageId, attempt]);
  return { state, retry: useCallback(() => setAttempt((count) => count + 1), []) };
}

function PageTitle({ title, isLocked, changeTitle, focusFirstBlock }: PageChrome) {
  return (
    <input
      className={styles.title}
      aria-label="Page title"
      placeholder="Untitled"
      readOnly={isLocked}
      value={isUntitledTitle(title) ? '' : title}
      onChange={(event) => changeTitle(event.target.value)}
      onKeyDown={(event) => event.key === 'Enter' && focusFirstBlock()}
    />
  );
}

const SLOTS = { renderTop: (chrome: PageChrome) => <PageTitle {...chrome} /> };

function OpenPage({ pageId }: { pageId: string }) {
  const { state, retry } = useRoutePage(pageId);
  const { user } = useAuth();
  const { showNotification } = useNotification();
  const pageContext = usePageContext();
  const selected = useSelectedPage();
  const page = selected?.id === pageId && 'content' in selected ? selected : null;
  usePageMetadata({ title: page ? extractTitle(page) || 'Untitled' : undefined });

  if (state === 'refused') {
    return (
      <EmptyState
        role="alert"
        title="This page is not available"
        text="It does not exist, or another account owns it. Try switching accounts."
      />
    );
  }
  if (state === 'failed' && !page) {
    return (
      <EmptyState role="alert" title="Could not load this page" text="Check your connection and try again.">
        <Button variant="outline" onClick={retry}>
          Try again
        </Button>
      </EmptyState>
    );
  }
  if (!page) return <EmptyState role="status" title="Loading..." />;
  return (
    <NotionPage
      page={page}
      addressPageId={pageId}
      userId={user?.id}
      pageContext={pageContext}
      onSaveSuccess={updatePage}
      onPageSelect={(row) => row.id && openPage(row.id)}
      showNotification={showNotification}
      slots={SLOTS}
    />
  );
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
  if (pageId) return <OpenPage key={pageId} pageId={pageId} />;
  return teamspaceId ? <Teamspace teamspaceId={teamspaceId} /> : null;
}
