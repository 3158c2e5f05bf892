import { Suspense } from 'react';
import { useParams } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { useCoverOptions } from '../../core/coverOptions';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useOpenPageRecord } from '../../data/pages/openPages';
import { isTouchFirst } from '../../kit/hand/keys';
import { lazyComponent } from '../../kit/lazyComponent';
import type { PageRecord } from '../../shared/records';
import { extractTitle, isUntitledTitle } from '../../shared/titles';
import { NotionPage } from '../page/NotionPage';
import type { NotionPageProps, RegisterEditorCommands } from '../page/notionPageProps';
import { PageOutline } from './PageOutline';
import { rememberPageAccount } from './pageAccountMap';
import { pageSlots } from './pageSlots';
import { RowPeek } from './RowPeek';
import { RoutePageHostContext } from './routePageHost';
import { useOpenPage } from './useOpenPage';
import { useRowOpening } from './useRowOpening';
import { useTypingAhead } from './useTypingAhead';
import { WorkspaceMessage } from './WorkspaceMessage';

const PageAccess = lazyComponent(async () => ({ default: (await import('./PageAccess')).PageAccess }));

export interface NotionWorkspaceProps {
  userId: string;
  /** The signed-in account, remembered for the pages that it opened. */
  accountId: string | null;
  /** The page list's summary of the page, to show while it loads. */
  listedPage: PageRecord | null;
  /** Makes a loaded page the open one. */
  onPageSelect: (page: PageRecord) => void;
  /** Loads the workspace's list of pages again. */
  onRetryPages: () => Promise<void>;
  registerEditorCommands: RegisterEditorCommands;
  /** Where there is no room beside a page, rows open as pages. */
  isPhone: boolean;
  showCoverOptionsForNoCover: boolean;
  onCloseCoverOptions: () => void;
}

/** The page that the address names, with the row that is open beside it. */
export function NotionWorkspace(props: NotionWorkspaceProps) {
  const { pageId } = useParams();
  const { userId, isPhone, listedPage } = props;
  const { showNotification } = useNotification();
  const { peek, openedRow, handleDatabaseRowOpen, openRowFullPage, closePeek } = useRowOpening(isPhone);
  const shared: SharedPageProps = {
    userId,
    showNotification,
    onPageSelect: openRowFullPage,
  };
  const titleOf = (id: string) => {
    const { id: openedId, title, properties } = openedRow.current ?? {};
    return openedId === id ? extractTitle({ title, properties }) : '';
  };
  // On a touch screen nobody types before a field is tapped.
  const isUnnamed = (id: string) => {
    const listedTitle = listedPage?.id === id ? extractTitle(listedPage) : null;
    const title = openedRow.current?.id === id ? titleOf(id) : listedTitle;
    return !isTouchFirst() && title !== null && isUntitledTitle(title);
  };

  return (
    <div className="notion-workspace">
      {pageId ? (
        <RoutePage
          key={pageId}
          {...props}
          pageId={pageId}
          knownTitle={titleOf(pageId)}
          isUnnamed={isUnnamed(pageId)}
          editorProps={shared}
          onDatabaseRowOpen={handleDatabaseRowOpen}
        />
      ) : (
        <WorkspaceMessage state="empty" title="No pages found. Create your first page from the sidebar!" />
      )}
      {peek && (
        <RowPeek
          key={peek.rowId}
          peek={peek}
          title={titleOf(peek.rowId)}
          isUnnamed={isUnnamed(peek.rowId)}
          editorProps={shared}
          onOpenAsPage={(page) => openRowFullPage(page ? { ...page } : { id: peek.rowId })}
          onClose={closePeek}
        />
      )}
    </div>
  );
}

/** What every editor on this screen gets. */
export type SharedPageProps = Pick<NotionPageProps, 'userId' | 'showNotification' | 'onPageSelect'>;

interface RoutePageProps extends NotionWorkspaceProps {
  pageId: string;
  knownTitle: string;
  /** It has no name yet, as far as is known before it is there. */
  isUnnamed: boolean;
  editorProps: SharedPageProps;
  onDatabaseRowOpen: NotionPageProps['onDatabaseRowOpen'];
}

/** One page for as long as the address names it: another page gets another one, so that nothing late can reach it. */
function RoutePage({
  pageId,
  userId,
  accountId,
  listedPage,
  onPageSelect,
  onRetryPages,
  registerEditorCommands,
  knownTitle,
  isUnnamed,
  editorProps,
  onDatabaseRowOpen,
  showCoverOptionsForNoCover,
  onCloseCoverOptions,
}: RoutePageProps) {
  const { onRequestCoverOptions } = useCoverOptions();
  const { document, state, retry } = useOpenPage(pageId, userId, {
    failureLog: 'Error loading page from URL parameter:',
    listedPage,
    onLoaded: (loaded) => {
      rememberPageAccount(pageId, accountId);
      onPageSelect(loaded);
    },
  });
  const page = useOpenPageRecord(pageId);
  useTypingAhead(pageId, isUnnamed, !page && state === 'loading');

  const title = extractTitle(listedPage) || knownTitle;
  const isUnknownYet = state === 'loading' && !page && !title;
  usePageMetadata({ title: isUnknownYet ? undefined : extractTitle(page) || title || 'TalvoDocs' });

  if (document && state !== 'refused') {
    return (
      <RoutePageHostContext
        value={{ reload: retry, showCoverOptionsForNoCover, onRequestCoverOptions, onCloseCoverOptions }}
      >
        <NotionPage
          {...editorProps}
          document={document}
          registerEditorCommands={registerEditorCommands}
          onDatabaseRowOpen={onDatabaseRowOpen}
          slots={pageSlots}
        />
      </RoutePageHostContext>
    );
  }
  if (state === 'refused') {
    return (
      <Suspense fallback={<PageOutline title="" />}>
        <PageAccess pageId={pageId} />
      </Suspense>
    );
  }
  if (state === 'failed') {
    const retryAll = async () => {
      await onRetryPages().catch(() => {});
      retry();
    };
    return (
      <WorkspaceMessage
        state="failed"
        title="Could not load your pages"
        text="Check your connection and try again."
        retryText="Retry loading pages"
        onRetry={retryAll}
      />
    );
  }
  return <PageOutline title={title} icon={listedPage?.icon} isFullWidth={listedPage?.type === 'database'} />;
}
