import { createContext, type ReactNode, use, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { holdFailedRequest } from '../../kit/failedRequests';
import { logger } from '../../shared/logger';
import { useAuth } from '../auth/useAuth';
import { createHeldSettings, type UnsavedSettings } from './heldSettings';
import { userSettingsService } from './UserSettingsService';
import type { ConversationSettings, SettingsPatch, UserSettings } from './userSettings';

export interface SettingsValue {
  settings: UserSettings;
  /** False while `settings` still holds the defaults because the stored record is on its way. */
  isLoaded: boolean;
  /** Whether any load has succeeded. After a failed one `settings` still holds the defaults. */
  wasRead: boolean;
  /** Reads the stored settings again; resolves to whether that worked. */
  loadSettings: () => Promise<boolean>;
  /** Changes what is held in memory; nothing is saved. */
  setSettings: (settings: UserSettings | ((settings: UserSettings) => UserSettings)) => void;
  /** Shows the changes at once and saves them; rejects when that fails. */
  updateSettings: (changes: SettingsPatch) => Promise<UserSettings>;
  /** What the last save could not store. It stays in `settings`, and is sent again until that works. */
  unsaved: UnsavedSettings | null;
  updateConversationSettings: (changes: Partial<ConversationSettings>) => Promise<UserSettings>;
  updateApiKey: (provider: string, key: string) => Promise<true>;
}

const RETRY_MS = 5000;

export const SettingsContext = createContext<SettingsValue | null>(null);

export function useSettings(): SettingsValue {
  const value = use(SettingsContext);
  if (!value) throw new Error('useSettings must be used within a SettingsProvider');
  return value;
}

async function updateApiKey(provider: string, key: string): Promise<true> {
  try {
    await userSettingsService.saveApiKey(provider, key);
    return true;
  } catch (error) {
    logger.error('Error updating API key:', error);
    throw error;
  }
}

/** Runs `onChange` when another window has saved settings; the returned function says so to the others. */
function useOtherWindows(onChange: () => Promise<unknown>): () => void {
  const channel = useRef<BroadcastChannel>(null);
  useEffect(() => {
    if (typeof BroadcastChannel === 'undefined') return;
    const opened = new BroadcastChannel('talvomindra.settings');
    opened.onmessage = () => void onChange();
    channel.current = opened;
    return () => {
      opened.close();
      channel.current = null;
    };
  }, [onChange]);
  return useCallback(() => channel.current?.postMessage('changed'), []);
}

export function SettingsProvider({ children }: { children: ReactNode }) {
  const { user, loading } = useAuth();
  const userId = user?.id ?? null;
  const [held, setHeld] = useState(() => createHeldSettings(userId, userSettingsService));
  if (held.userId !== userId) setHeld(createHeldSettings(userId, userSettingsService));

  const [loaded, setLoaded] = useState<unknown>(null);
  const [read, setRead] = useState<unknown>(null);
  const loadSettings = useCallback(async () => {
    const worked = await held.load();
    if (worked) setRead(held);
    return worked;
  }, [held]);
  useEffect(() => {
    if (loading || !held.userId) return;
    loadSettings()
      .catch((error: unknown) => logger.error('Failed to load user settings:', error))
      .finally(() => setLoaded(held));
  }, [held, loading, loadSettings]);

  const isUnread = loaded === held && read !== held;
  useEffect(() => (isUnread ? holdFailedRequest(loadSettings) : undefined), [isUnread, loadSettings]);

  const tellOtherWindows = useOtherWindows(loadSettings);
  const updateSettings = useCallback(
    async (changes: SettingsPatch) => {
      const saved = await held.update(changes);
      tellOtherWindows();
      return saved;
    },
    [held, tellOtherWindows],
  );

  const unsaved = useStore(held.unsaved, ({ current }) => current);
  useEffect(() => {
    if (!unsaved) return;
    // No event tells when the server is back. Each failed attempt gives a new object, and so the next attempt.
    const timer = setTimeout(() => void held.retry().then((isSaved) => isSaved && tellOtherWindows()), RETRY_MS);
    return () => clearTimeout(timer);
  }, [held, unsaved, tellOtherWindows]);

  const settings = useStore(held.store);
  const value = useMemo(
    (): SettingsValue => ({
      settings,
      isLoaded: loaded === held,
      wasRead: read === held,
      loadSettings,
      setSettings: (next) => held.store.setState(next, true),
      updateSettings,
      unsaved,
      updateConversationSettings: (conversationSettings) => updateSettings({ conversationSettings }),
      updateApiKey,
    }),
    [settings, held, loaded, read, loadSettings, updateSettings, unsaved],
  );
  return <SettingsContext value={value}>{children}</SettingsContext>;
}
