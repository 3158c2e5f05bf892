import { useEffect } from 'react';
import { useLocation, useNavigate, useSearchParams } from 'react-router';
import { chatPathFrom } from './chatPaths';
import { onChatSessionDeleted } from './chatSessionService';
import {
  chatStore,
  findConversation,
  isDraftEmpty,
  openConversation,
  selectCurrent,
  startNewChat,
  useChat,
} from './chatStore';

/** No address names a chat that is not saved, so its history entry remembers it: its id, or null while it is empty. */
const chatOfEntry = new Map<string, string | null>();

/** Shows the chat that a history entry had, and notes the one that it has until the returned function is called. */
function enterEntry(key: string): () => void {
  const id = chatOfEntry.get(key);
  if (id && findConversation(id)) openConversation(id);
  else if (id !== undefined) startNewChat();
  const remember = () => {
    const { currentId, isNewChat } = chatStore.getState();
    if (currentId || isNewChat) chatOfEntry.set(key, currentId);
  };
  remember();
  return chatStore.subscribe(remember);
}

/**
 * Shows the conversation that the address asks for, and keeps the address on the conversation that is shown. False until
 * that one is open: what was typed on the way to it waits.
 */
export function useChatAddress(mainSessionId: string | null): boolean {
  const [query] = useSearchParams();
  const { key } = useLocation();
  const navigate = useNavigate();
  const wantsNewChat = query.has('newChat');
  const askedId = query.get('session');
  const isListed = useChat(({ list }) => list === 'complete' || list === 'partial');
  const isAskedKnown = useChat(({ conversations }) => conversations.some(({ session_id }) => session_id === askedId));
  const storedId = useChat((state) => (selectCurrent(state)?.isStored ? state.currentId : null));
  const isNewChat = useChat((state) => state.isNewChat);
  const isAskedShown = useChat((state) => state.currentId === askedId || state.list === 'failed');
  // A new chat in which something was begun stays open.
  const mayOpenMain = useChat((state) => isListed && !isNewChat && !state.currentId && isDraftEmpty(state));

  useEffect(() => {
    if (!wantsNewChat) return;
    startNewChat();
    void navigate(chatPathFrom(window.location.search, null), { replace: true });
  }, [wantsNewChat, navigate]);

  useEffect(() => {
    if (!askedId || wantsNewChat || !isListed || chatStore.getState().currentId === askedId) return;
    if (isAskedKnown) openConversation(askedId);
    else startNewChat();
  }, [askedId, wantsNewChat, isListed, isAskedKnown]);

  useEffect(
    () =>
      onChatSessionDeleted((id) => {
        if (id === askedId) void navigate(chatPathFrom(window.location.search, null), { replace: true });
      }),
    [askedId, navigate],
  );

  useEffect(() => (askedId || wantsNewChat ? undefined : enterEntry(key)), [key, askedId, wantsNewChat]);

  useEffect(() => {
    if (wantsNewChat || (askedId && (isAskedKnown || !storedId))) return;
    // Back has just opened another chat, and the next render knows it.
    if (storedId && storedId !== chatStore.getState().currentId) return;
    const shownId = storedId ?? (mayOpenMain ? mainSessionId : null);
    if (shownId) void navigate(chatPathFrom(window.location.search, shownId), { replace: true });
  }, [askedId, wantsNewChat, isAskedKnown, storedId, mayOpenMain, mainSessionId, navigate]);

  if (wantsNewChat) return false;
  return askedId ? isAskedShown || (isNewChat && !isAskedKnown) : !(mayOpenMain && mainSessionId);
}
