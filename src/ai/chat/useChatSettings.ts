import { useEffect, useEffectEvent, useState } from 'react';
import { useAuth } from '../../core/auth/useAuth';
import { useSettings } from '../../core/settings/SettingsProvider';
import { AI_PROVIDERS } from '../../shared/aiProviders';
import { logger } from '../../shared/logger';
import { choiceOf, lacksOnlyItsKey, pickFallbackModel, readDeviceChoice, saveDeviceChoice } from '../models/savedModel';
import { useModelOptions } from '../models/useModelOptions';
import { pickMainSessionId } from './chatRecords';
import { useChat } from './chatStore';

const CHAT_PROVIDERS = [...AI_PROVIDERS, 'dalle'];

/**
 * Loads the settings and models of the chat page, and replaces a saved model or main session that no longer exists.
 * Nothing is written before the stored settings have been read: until then the values in memory are only defaults.
 */
export function useChatSettings() {
  const userId = useAuth().user?.id ?? '';
  const { settings, loadSettings, setSettings, updateSettings } = useSettings();
  const [stored, setStored] = useState<'loading' | 'loaded' | 'failed'>('loading');
  const [isReady, setReady] = useState(false);
  const offer = useModelOptions(CHAT_PROVIDERS);

  useEffect(() => {
    void loadSettings().then((isLoaded) => {
      if (!isLoaded) logger.error('[AIChat] Error loading settings: the defaults are used.');
      setStored(isLoaded ? 'loaded' : 'failed');
    });
  }, [loadSettings]);

  const onLoaded = useEffectEvent(() => {
    const onDevice = readDeviceChoice(userId);
    // It must not hide a model that was picked elsewhere, and that can answer.
    if (!lacksOnlyItsKey(onDevice, offer)) setSettings((held) => ({ ...held, ...onDevice }));
    setReady(true);
  });
  const isLoaded = stored !== 'loading' && !offer.loading;
  useEffect(() => {
    if (isLoaded) onLoaded();
  }, [isLoaded]);

  const savedModel = settings.defaultModel;
  const isStopgap = readDeviceChoice(userId).defaultModel === savedModel;
  const fallback = stored === 'loaded' && isLoaded && isReady ? pickFallbackModel(settings, offer, isStopgap) : null;
  useEffect(() => {
    if (!fallback) return;
    const choice = choiceOf(fallback);
    logger.warn(
      `[AIChat] Selected model '${savedModel}' not found in available models. Switching to '${choice.defaultModel}'.`,
    );
    saveDeviceChoice(choice, userId);
    updateSettings(choice).catch((error: unknown) => logger.error('[AIChat] Error saving the model:', error));
  }, [fallback, savedModel, userId, updateSettings]);

  const savedMainId = settings.mainChatSessionId;
  const mainSessionId = useChat(({ conversations }) =>
    pickMainSessionId(
      conversations.filter(({ isStored }) => isStored),
      savedMainId,
    ),
  );
  // A saved main session that is missing from a partial list may merely be old.
  const mayReplaceMain = useChat(({ list }) => list === 'complete' || (list === 'partial' && !savedMainId));
  useEffect(() => {
    if (stored !== 'loaded' || !mayReplaceMain || !mainSessionId || mainSessionId === savedMainId) return;
    updateSettings({ mainChatSessionId: mainSessionId }).catch((error: unknown) =>
      logger.error('[AIChat] Error backfilling main chat session:', error),
    );
  }, [stored, mayReplaceMain, mainSessionId, savedMainId, updateSettings]);

  return {
    // Not while lists are loaded again: the chat would be gone for that time, and with it the place where the user writes.
    isReady,
    modelOptions: offer.models,
    mainSessionId: stored === 'loading' ? null : mainSessionId,
  };
}
