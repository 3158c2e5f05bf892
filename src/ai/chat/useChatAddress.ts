import { useEffect } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { chatPathFrom } from './chatPaths';
import { chatStore, openConversation, selectCurrent, startNewChat, useChat } from './chatStore';

/** Shows the conversation that the address asks for, and keeps the address on the conversation that is shown. */
export function useChatAddress(mainSessionId: string | null): void {
  const [query] = useSearchParams();
  const navigate = useNavigate();
  const wantsNewChat = query.has('newChat');
  const askedId = query.get('session');
  const isListed = useChat(({ list }) => list === 'complete' || list === 'partial');
  const isAskedKnown = useChat(({ conversations }) => conversations.some(({ session_id }) => session_id === askedId));
  const storedId = useChat((state) => (selectCurrent(state)?.isStored ? state.currentId : null));
  const isNewChat = useChat((state) => state.isNewChat);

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

  useEffect(() => {
    if (wantsNewChat || (askedId && (isAskedKnown || !storedId))) return;
    const mayOpenMain = isListed && !isNewChat && !chatStore.getState().currentId;
    const shownId = storedId ?? (mayOpenMain ? mainSessionId : null);
    if (shownId) void navigate(chatPathFrom(window.location.search, shownId), { replace: true });
  }, [askedId, wantsNewChat, isAskedKnown, storedId, isListed, isNewChat, mainSessionId, navigate]);
}
