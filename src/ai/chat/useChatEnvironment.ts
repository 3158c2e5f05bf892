/*
 * Gathers the user id, model settings and notifier into one object for the chat's actions; the id
 * is empty while there is no user.
 */
import { useMemo } from 'react';
import { useAuth } from '../../core/auth/useAuth';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useSettings } from '../../core/settings/SettingsProvider';
import type { ChatEnvironment } from './chatActions';

/** What the chat's actions need from the app around them. */
export function useChatEnvironment(): ChatEnvironment {
  const userId = useAuth().user?.id ?? '';
  const { selectedLLM, defaultModel } = useSettings().settings;
  const { showNotification: notify } = useNotification();
  // Keeps the same object until one of these values changes, so effects depending on it do not
  // rerun.
  return useMemo(
    () => ({ userId, settings: { selectedLLM, defaultModel }, notify }),
    [userId, selectedLLM, defaultModel, notify],
  );
}
