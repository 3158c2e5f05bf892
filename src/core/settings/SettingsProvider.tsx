import {
  createContext,
  type ReactNode,
  type RefObject,
  use,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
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
  /** Gives up what could not be stored of these settings, and gives them all without it. Null when there is nothing. */
  takeBack: (keys: readonly string[]) => UserSettings | null;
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

type Channel = RefObject<BroadcastChannel | null>;

/** Runs `onChange` when another window says on the channel that it has saved settings. */
function useOtherWindows(channel: Channel, onChange: () => Promise<unknown>): void {
  useEffect(() => {
    if (typeof BroadcastChannel === 'undefined') return;
    const opened = new BroadcastChannel('talvomindra.settings');
    opened.onmessage = () => void onChange();
    channel.current = opened;
    return () => {
      opened.close();
      channel.current = null;
    };
  }, [channel, onChange]);
}

const openSettings = (userId: string | null, channel: Channel) =>
  createHeldSettings(userId, userSettingsService, () => channel.current?.postMessage('changed'));

export function SettingsProvider({ children }: { children: ReactNode }) {
  const { user, loading } = useAuth();
  const userId = user?.id ?? null;
  const channel = useRef<BroadcastChannel>(null);
  const [held, setHeld] = useState(() => openSettings(userId, channel));
  if (held.userId !== userId) setHeld(openSettings(userId, channel));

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

  useOtherWindows(channel, loadSettings);

  const unsaved = useStore(held.unsaved, ({ current }) => current);
  useEffect(() => {
    if (!unsaved) return;
    // No event tells when the server is back. Each failed attempt gives a new object, and so the next attempt.
    const timer = setTimeout(() => void held.retry(), RETRY_MS);
    return () => clearTimeout(timer);
  }, [held, unsaved]);

  const settings = useStore(held.store);
  const value = useMemo(
    (): SettingsValue => ({
      settings,
      isLoaded: loaded === held,
      wasRead: read === held,
      loadSettings,
      setSettings: (next) => held.store.setState(next, true),
      updateSettings: held.update,
      unsaved,
      takeBack: held.takeBack,
      updateConversationSettings: (conversationSettings) => held.update({ conversationSettings }),
      updateApiKey,
    }),
    [settings, held, loaded, read, loadSettings, unsaved],
  );
  return <SettingsContext value={value}>{children}</SettingsContext>;
}
