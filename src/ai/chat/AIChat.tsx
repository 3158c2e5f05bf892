/*
 * Sets up the chat page and ties its work to the signed-in user. For each user id an effect loads
 * the saved conversations, then hands over the unsaved ones for saving, and follows other windows
 * until the user changes or the page closes. The chat itself is drawn once the settings are ready
 * and no saved chat is still being waited for.
 */
import { useEffect, useEffectEvent } from 'react';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { useAuth } from '../../core/auth/useAuth';
import { StateLine, StatePanel } from '../../kit';
import { textToSpeech } from '../speech/TextToSpeechService';
import { followDeletion, saveUnsavedConversations } from './chatSaving';
import { followOtherWindows, leaveChatPage, loadConversations, useChat } from './chatStore';
import { MainChat } from './MainChat';
import styles from './MainChat.module.css';
import { useChatAddress } from './useChatAddress';
import { useChatEnvironment } from './useChatEnvironment';
import { useChatSettings } from './useChatSettings';

export function AIChat() {
  usePageMetadata({ title: 'AI Chat' });
  const userId = useAuth().user?.id;
  const hasListFailed = useChat(({ list }) => list === 'failed');
  // A message typed before a saved chat has opened would go into another chat. A new chat has nothing to wait for.
  const isOpening = useChat(({ list, isNewChat }) => list === 'loading' && !isNewChat);
  const { isReady, modelOptions, mainSessionId } = useChatSettings();
  const isSettled = useChatAddress(mainSessionId);

  const environment = useChatEnvironment();
  // As effect events these read the newest environment when they run. If the effect depended on
  // the environment instead, each new one would run the cleanup and load everything again.
  const onLoaded = useEffectEvent(() => saveUnsavedConversations(environment));
  const onDeleted = useEffectEvent((id: string) => followDeletion(environment, id));
  useEffect(() => {
    // The unsaved conversations wait until the load has resolved. Without a user nothing is loaded
    // or followed.
    if (userId) void loadConversations(userId).then(() => onLoaded());
    const stopFollowing = userId ? followOtherWindows(userId, (id) => onDeleted(id)) : undefined;
    // This also runs when the user id changes, before the next user's conversations are loaded.
    return () => {
      stopFollowing?.();
      leaveChatPage();
      textToSpeech.stop();
    };
  }, [userId]);

  return (
    <div className={styles.page}>
      {hasListFailed && userId && (
        <StateLine
          state="failed"
          className={styles.failure}
          retryText="Retry loading saved chats"
          onRetry={() => loadConversations(userId)}
        >
          Unable to load saved chats.
        </StateLine>
      )}
      {isReady && !isOpening ? (
        <MainChat modelOptions={modelOptions} mainSessionId={mainSessionId} isSettled={isSettled} />
      ) : (
        <StatePanel state="loading" text={isReady ? 'Loading chats...' : 'Loading models...'} />
      )}
    </div>
  );
}
