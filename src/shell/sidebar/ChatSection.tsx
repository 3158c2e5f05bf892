/*
 * Lists the AI chats of the user in the sidebar, with a search, deletion and a way to start a new
 * chat. The chats live in the query cache: outside updates make the query fetch again, while a
 * deletion edits the cached list directly. The search filters what is loaded and asks the server
 * nothing. The surrounding section opens or closes by the address, and hands down a navigation
 * that also closes the sidebar on a phone.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { ArrowUpRight, Plus, Trash2, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useLocation } from 'react-router';
import {
  CHAT_PATH,
  CHAT_SESSIONS_UPDATED_EVENT,
  chatSessionPath,
  deleteChatSession,
  followChatSessions,
  listChatSessions,
  openChat,
  openNewChat,
} from '../../ai';
import { useAuth } from '../../core/auth/useAuth';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { ConfirmTrashDialog } from '../../kit/ConfirmTrashDialog';
import { StateLine } from '../../kit/States';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { closeSidebarOnPhone } from '../frame/frameStore';
import styles from './ChatSection.module.css';
import { Section, SectionAction } from './Section';
import { CHAT_SECTION, sidebarStore, toggleSection } from './sidebarStore';

function Chats({ go }: { go: (path: string) => void }) {
  const userId = useAuth().user?.id;
  const { showNotification } = useNotification();
  const { pathname, search } = useLocation();
  const [query, setQuery] = useState('');
  const searchField = useRef<HTMLInputElement>(null);
  // Null while the dialog is closed. The title is kept with the id, so the dialog and the notice
  // can name the chat without looking it up again.
  const [chatToDelete, setChatToDelete] = useState<{ id: string; title: string } | null>(null);
  const queries = useQueryClient();
  // The user id keeps the lists of different users apart in the cache. `remove` has to use this
  // same key to reach the list on screen.
  const queryKey = ['sidebarChats', userId];
  const { data, error, isError, refetch } = useQuery({
    queryKey,
    // Leaves the messages out, since the rows need only ids and titles.
    queryFn: () => listChatSessions(userId, { messages: false }),
    retry: false,
  });

  useEffect(() => {
    // The promise is dropped on purpose: a failed fetch shows through `isError` of the query.
    const reload = () => void refetch();
    window.addEventListener(CHAT_SESSIONS_UPDATED_EVENT, reload);
    // Following needs a user; without one, the window event is the only trigger set up here.
    const stopFollowing = userId ? followChatSessions(userId, reload, reload) : undefined;
    // Runs also when the user changes; otherwise the subscription of the former user would go on
    // causing fetches.
    return () => {
      window.removeEventListener(CHAT_SESSIONS_UPDATED_EVENT, reload);
      stopFollowing?.();
    };
  }, [refetch, userId]);

  useEffect(() => {
    if (error) logger.error('Error fetching chat sessions:', error);
  }, [error]);

  const remove = ({ id, title }: { id: string; title: string }) => {
    // Closes the dialog before the server answers; the outcome is told by a notice. The chat
    // leaves the list only after success, so a failure needs nothing restored.
    setChatToDelete(null);
    deleteChatSession(id).then(
      () => {
        // Removes the row without another fetch. If no list is cached, the updater returns
        // undefined, and the cache stays as it is.
        queries.setQueryData<typeof data>(queryKey, (chats) => chats?.filter((chat) => chat.session_id !== id));
        showNotification({ message: `Deleted "${title}".`, type: 'success' });
      },
      (error: unknown) => showNotification({ message: errorText(error, 'Could not delete the chat.') }),
    );
  };

  const clearSearch = () => {
    // The clear button vanishes along with the text, so the focus is moved to the field and not
    // lost.
    setQuery('');
    searchField.current?.focus();
  };

  // A failed fetch keeps the data of an earlier one, so old chats can stay listed below the
  // failure message.
  const chats = data ?? [];
  // Ignores case, so "pla" finds "Plan", and an empty search matches every chat. It looks at the
  // stored title: a chat without one is not found by the "Untitled Chat" that its row shows.
  const matches = chats.filter(({ title }) => title.toLowerCase().includes(query.toLowerCase()));
  return (
    <>
      <div className={styles.search}>
        <input
          ref={searchField}
          type="search"
          aria-label="Search chats"
          placeholder="Search chats..."
          value={query}
          onChange={({ target }) => setQuery(target.value)}
        />
        {query && (
          <SectionAction label="Clear search" onClick={clearSearch}>
            <X aria-hidden />
          </SectionAction>
        )}
      </div>
      {!data && !isError && (
        <StateLine state="loading" className={styles.note}>
          Loading chats...
        </StateLine>
      )}
      {isError && (
        <StateLine state="failed" className={styles.note} retryText="Retry loading chats" onRetry={refetch}>
          Unable to load chats.
        </StateLine>
      )}
      {chats.length === 0 && (data || isError) && (
        <p className={styles.note}>{isError ? 'Your chats are unavailable until loading succeeds.' : 'No chats yet'}</p>
      )}
      {chats.length > 0 && matches.length === 0 && <p className={styles.note}>No matching chats</p>}
      <ul className={styles.chats} aria-label="Chats">
        {matches.map(({ session_id: id, title }) => (
          <li key={id} className={styles.row}>
            <button
              type="button"
              aria-current={pathname + search === chatSessionPath(id)}
              onClick={() => go(chatSessionPath(id))}
            >
              {title || 'Untitled Chat'}
            </button>
            <SectionAction
              label="Delete chat"
              data-hands-over-focus
              onClick={() => setChatToDelete({ id, title: title || 'Untitled Chat' })}
            >
              <Trash2 aria-hidden />
            </SectionAction>
          </li>
        ))}
      </ul>
      <ConfirmTrashDialog
        isOpen={chatToDelete !== null}
        onClose={() => setChatToDelete(null)}
        onConfirm={() => chatToDelete && remove(chatToDelete)}
        variant="delete"
        title="Delete chat"
        itemName={chatToDelete?.title}
        confirmButtonText="Delete"
      />
      <button
        type="button"
        className={styles.newChat}
        onClick={() => {
          openNewChat();
          closeSidebarOnPhone();
        }}
      >
        <Plus aria-hidden />
        New Chat
      </button>
    </>
  );
}

/** The list of AI chats. It opens on the chat page, and makes room for the pages in the editor. */
export function ChatSection() {
  const { pathname } = useLocation();

  useEffect(() => {
    // Reads the store without subscribing, so that a click on the section does not run this effect
    // and get undone. What the user chose holds at least until the path changes.
    const isClosed = sidebarStore.getState().closedSections.has(CHAT_SECTION);
    // Toggles only when the address wants the other state: a closed section opens on a chat path,
    // an open one closes on a path with `/files`. Other paths leave it alone.
    if (pathname.includes(isClosed ? CHAT_PATH : '/files')) toggleSection(CHAT_SECTION);
  }, [pathname]);

  const go = (path: string) => {
    navigateInApp(path);
    closeSidebarOnPhone();
  };

  return (
    <div className={styles.area}>
      <Section
        id={CHAT_SECTION}
        title="Chat with AI"
        actions={
          <SectionAction
            label="Go to AI Chat"
            onClick={() => {
              openChat(CHAT_PATH);
              closeSidebarOnPhone();
            }}
          >
            <ArrowUpRight aria-hidden />
          </SectionAction>
        }
      >
        <Chats go={go} />
      </Section>
    </div>
  );
}
