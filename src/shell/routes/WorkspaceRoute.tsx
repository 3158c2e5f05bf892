/*
 * Turns the address into the content of the workspace. A page id in the path opens the editor,
 * which `OpenPage` supplies with the user, the listed page and the state and callbacks of the
 * shell. Otherwise the `teamspace` parameter is looked up among the known teamspaces, and its hub,
 * a spinner or a failure is shown.
 */
import { Suspense } from 'react';
import { useParams, useSearchParams } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { getAccountId } from '../../core/auth/accountLabels';
import { useAuth } from '../../core/auth/useAuth';
import { NotionWorkspace } from '../../editor';
import { LoadingSpinner } from '../../kit/LoadingSpinner';
import { lazyComponent } from '../../kit/lazyComponent';
import { StatePanel } from '../../kit/States';
import { useIsPhone } from '../../kit/viewport';
import { closeCoverOptions, useFrame } from '../frame/frameStore';
import { useRegisterEditorCommands } from '../pages/PageContext';
import { handlePageSelect } from '../pages/pageActions';
import { usePage, usePagesStatus, useTeamspaces } from '../pages/usePages';
import { refreshWorkspace } from '../pages/workspaceSync';

/**
 * The hub is exported by name, so it is wrapped as the default export. Its code is imported
 * separately, hence the `Suspense` where it is drawn.
 */
const TeamspaceHub = lazyComponent(async () => ({ default: (await import('./TeamspaceHub')).TeamspaceHub }));

/**
 * Some hooks are called right inside the props. That works because they run in the same order on
 * each draw, so none of them may move behind a condition.
 */
function OpenPage({ pageId }: { pageId: string }) {
  const { user } = useAuth();
  const listed = usePage(pageId);
  return (
    <NotionWorkspace
      userId={user?.id ?? ''}
      accountId={user && getAccountId(user)}
      listedPage={listed}
      onPageSelect={handlePageSelect}
      onRetryPages={refreshWorkspace}
      registerEditorCommands={useRegisterEditorCommands()}
      isPhone={useIsPhone()}
      showCoverOptionsForNoCover={useFrame((state) => state.showCoverOptionsForNoCover)}
      onCloseCoverOptions={closeCoverOptions}
    />
  );
}

function Teamspace({ teamspaceId }: { teamspaceId: string }) {
  const teamspace = useTeamspaces().find(({ id }) => id === teamspaceId);
  const { isLoading } = usePagesStatus();
  // A found teamspace gets its title from the hub, and a loading one has none yet; the fixed title
  // is for a missing teamspace only.
  usePageMetadata({ title: teamspace || isLoading ? undefined : 'TalvoDocs' });
  // Comes before the loading test, so that a known teamspace stays on screen while the list loads
  // again.
  if (teamspace) {
    return (
      <Suspense fallback={<LoadingSpinner />}>
        <TeamspaceHub teamspace={teamspace} />
      </Suspense>
    );
  }
  // A teamspace that is not found may still arrive while loading, so the failure has to wait for
  // the end of it.
  if (isLoading) return <LoadingSpinner />;
  return (
    <StatePanel
      state="failed"
      heading="h1"
      title="This teamspace is not available"
      text="It was deleted, or it could not be loaded."
      onRetry={refreshWorkspace}
    />
  );
}

/** The workspace screen: the page of the address, or the teamspace that it asks for. */
export function WorkspaceRoute() {
  const { pageId } = useParams();
  const teamspaceId = useSearchParams()[0].get('teamspace');
  // The page wins when the address has both; with neither, nothing is drawn.
  if (pageId) return <OpenPage pageId={pageId} />;
  return teamspaceId ? <Teamspace teamspaceId={teamspaceId} /> : null;
}
