/*
 * Draws the chat header, whose heading is the current title and opens a menu to start, switch or
 * mark sessions. Starting and switching only navigate. The list and the open chat come from the
 * chat store, while the main session comes in from the caller and is changed through the settings.
 * An open chat that is not stored is kept out of the list, and the header then presents it as a
 * new session.
 */
import { ChevronDown, Plus, Star } from 'lucide-react';
import { useNavigate } from 'react-router';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useSettings } from '../../core/settings/SettingsProvider';
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../kit';
import { chatPathFrom, newChatPath } from './chatPaths';
import { useChat } from './chatStore';
import styles from './MainChat.module.css';
import { AiAvatar } from './MessageBubble';

/**
 * Takes `false` as well, so that callers can write `condition && 'Text'`; React draws nothing for
 * it.
 */
const Mark = ({ text }: { text: string | false }) => text && <span className={styles.mark}>{text}</span>;

export function SessionMenu({ mainSessionId }: { mainSessionId: string | null }) {
  const navigate = useNavigate();
  const { updateSettings } = useSettings();
  const { showNotification } = useNotification();
  // The filter that follows compares with this id. It stays outside the selector, where it would
  // return a new array at each read and look like a change.
  const currentId = useChat((state) => state.currentId);
  // The sidebar lists only stored chats, so this is the way back to one whose first answer or save failed.
  const sessions = useChat((state) => state.conversations).filter(
    ({ session_id, isStored }) => isStored || session_id !== currentId,
  );
  // Undefined for an open chat that is not stored, because the filter has removed it. The title is
  // then `New Chat`, the mark `Current` moves to the item for a new session, and the item that
  // sets the main session is missing, so an unstored chat cannot be chosen as the main one.
  const current = sessions.find(({ session_id }) => session_id === currentId);
  const currentTitle = current?.title || 'New Chat';
  // Also true when both ids are null, but the item that uses it is drawn only when `current`
  // exists.
  const isMain = currentId === mainSessionId;

  // Both outcomes are handled in one `then`, so the menu item can ignore the returned promise, and
  // an error from showing the success notice is not reported as a failed save.
  const setMain = () =>
    updateSettings({ mainChatSessionId: currentId }).then(
      () => showNotification({ type: 'success', message: 'Main session updated' }),
      () => showNotification({ message: 'Failed to save main session' }),
    );

  // Among the listed chats `Current` wins over `Main` when both apply. The query string is read at
  // the click, so the path is built from the address as it is then and not as it was at the last
  // render.
  return (
    <header className={styles.header}>
      <AiAvatar />
      <DropdownMenu>
        <h1>
          <DropdownMenuTrigger
            aria-label={`Switch chat session: ${currentTitle}`}
            render={<Button variant="ghost" size="sm" className={styles.title} />}
          >
            <span className={styles.ellipsis}>{currentTitle}</span>
            <ChevronDown aria-hidden />
          </DropdownMenuTrigger>
        </h1>
        <DropdownMenuContent className={styles.sessions}>
          <DropdownMenuLabel>Agent sessions</DropdownMenuLabel>
          <DropdownMenuItem onClick={() => navigate(newChatPath())}>
            <Plus aria-hidden />
            New session
            <Mark text={!current && 'Current'} />
          </DropdownMenuItem>
          {current && (
            <DropdownMenuItem disabled={isMain} onClick={setMain}>
              <Star aria-hidden />
              {isMain ? 'Main session' : 'Set current as main session'}
              <Mark text={isMain && 'Default'} />
            </DropdownMenuItem>
          )}
          <DropdownMenuSeparator />
          <DropdownMenuLabel>Switch session</DropdownMenuLabel>
          {sessions.map(({ session_id: id, title, isStored }) => (
            <DropdownMenuItem key={id} onClick={() => navigate(chatPathFrom(window.location.search, id))}>
              <span className={styles.ellipsis}>{title || 'Untitled Chat'}</span>
              <Mark text={id === currentId ? 'Current' : id === mainSessionId && 'Main'} />
              <Mark text={!isStored && 'Not saved'} />
            </DropdownMenuItem>
          ))}
          {sessions.length === 0 && <DropdownMenuItem disabled>No saved sessions yet</DropdownMenuItem>}
        </DropdownMenuContent>
      </DropdownMenu>
    </header>
  );
}
