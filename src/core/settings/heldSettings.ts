import { createStore, type StoreApi } from 'zustand/vanilla';
import { errorText } from '../../shared/errorText';
import { asRecord, type JsonRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { runSerially } from '../../shared/runSerially';
import { trackAccountSave } from '../accountSaves';
import { tabStore } from '../safeStorage';
import type { UserSettingsService } from './UserSettingsService';
import { DEFAULT_SETTINGS, layOver, mergeSettings, type SettingsPatch, type UserSettings } from './userSettings';

/** Settings that are shown, and that the server has not taken. */
export interface UnsavedSettings {
  keys: ReadonlySet<string>;
  /** Why the last attempt failed, in a sentence for the user. */
  reason: string;
}

export interface HeldSettings {
  userId: string | null;
  store: StoreApi<UserSettings>;
  /** Null unless the last save failed. */
  unsaved: StoreApi<{ current: UnsavedSettings | null }>;
  /** Resolves to whether the stored settings could be read. */
  load: () => Promise<boolean>;
  /** Shows the changes at once; resolves when they are stored. */
  update: (changes: SettingsPatch) => Promise<UserSettings>;
  /** Sends again what is unsaved; resolves to whether that worked. */
  retry: () => Promise<boolean>;
  /** Gives up what could not be stored of these settings, and gives them all without it. Null when there is nothing. */
  takeBack: (keys: readonly string[]) => UserSettings | null;
}

const pick = (record: JsonRecord, keys: readonly string[]): JsonRecord =>
  Object.fromEntries(keys.map((key) => [key, record[key]]));

/** One user's settings in memory. Another user gets another one, so that nothing passes from one to the other. */
export function createHeldSettings(
  userId: string | null,
  service: Pick<UserSettingsService, 'getCurrentUser' | 'getSettings' | 'updateSettings'>,
  /** Called whenever the server has taken changes. */
  onSaved: () => void = () => {},
): HeldSettings {
  const store = createStore<UserSettings>(() => DEFAULT_SETTINGS);
  /** As the server has them. */
  let stored: UserSettings = DEFAULT_SETTINGS;
  const unsaved = createStore<{ current: UnsavedSettings | null }>(() => ({ current: null }));
  const inOrder = <Result>(work: () => Promise<Result>) => runSerially(`settings ${userId}`, work);

  // What the server does not have yet. A reload of this tab must not lose it.
  const keptKey = `talvomindra.unsavedSettings.${userId}`;
  let changes: SettingsPatch = asRecord(tabStore.getJson(keptKey));
  let sent: SettingsPatch = {};
  const hold = (sending: SettingsPatch, waiting: SettingsPatch) => {
    sent = sending;
    changes = waiting;
    const kept = layOver(sent, changes);
    if (Object.keys(kept).length > 0) tabStore.setJson(keptKey, kept);
    else tabStore.remove(keptKey);
  };

  async function write(): Promise<void> {
    nextWrite = null;
    hold(changes, {});
    try {
      if (Object.keys(sent).length > 0) {
        const user = await service.getCurrentUser();
        if (user.id !== userId) throw new Error('Another account is signed in now. The change was not saved.');
        await service.updateSettings((record) => {
          const changed: JsonRecord = mergeSettings({ ...DEFAULT_SETTINGS, ...record }, sent);
          return { ...record, ...pick(changed, Object.keys(sent)) };
        });
        stored = mergeSettings(stored, sent);
        onSaved();
      }
      hold({}, changes);
      unsaved.setState({ current: null });
    } catch (error) {
      logger.error('Error updating settings:', error);
      // They stay on screen, and the next write takes them along.
      hold({}, layOver(sent, changes));
      unsaved.setState({ current: { keys: new Set(Object.keys(changes)), reason: errorText(error, 'Unknown error') } });
      throw error;
    }
  }
  /** Changes that are made until it begins travel together. */
  let nextWrite: Promise<void> | null = null;
  const save = () => {
    nextWrite ??= trackAccountSave(inOrder(write));
    return nextWrite;
  };
  const retry = () =>
    save().then(
      () => true,
      () => false,
    );

  return {
    userId,
    store,
    unsaved,
    retry,
    takeBack(keys) {
      const { current } = unsaved.getState();
      if (!current || !keys.some((key) => current.keys.has(key))) return null;
      const isLeft = (key: string) => !keys.includes(key);
      const others = (patch: SettingsPatch) => pick(patch, Object.keys(patch).filter(isLeft));
      hold(others(sent), others(changes));
      unsaved.setState({ current: { ...current, keys: new Set([...current.keys].filter(isLeft)) } });
      store.setState(pick(stored, keys));
      return store.getState();
    },
    load: () =>
      inOrder(async () => {
        const record = await service.getSettings();
        if (Object.keys(record).length === 0) return false;
        stored = mergeSettings(stored, record);
        store.setState(mergeSettings(mergeSettings(store.getState(), record), changes), true);
        if (Object.keys(changes).length > 0) void retry();
        return true;
      }),
    async update(patch) {
      hold(sent, layOver(changes, patch));
      store.setState(mergeSettings(store.getState(), patch), true);
      await save();
      return store.getState();
    },
  };
}
