import { createStore, type StoreApi } from 'zustand/vanilla';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { trackAccountSave } from '../accountSaves';
import { tabStore } from '../safeStorage';
import { createSettingsWriter, pick } from './settingsWriter';
import type { UserSettingsService } from './UserSettingsService';
import { DEFAULT_SETTINGS, mergeSettings, type SettingsPatch, type UserSettings } from './userSettings';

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
}

/** One user's settings in memory. Another user gets another one, so that nothing passes from one to the other. */
export function createHeldSettings(
  userId: string | null,
  service: Pick<UserSettingsService, 'getCurrentUser' | 'getSettings' | 'updateSettings'>,
): HeldSettings {
  const store = createStore<UserSettings>(() => DEFAULT_SETTINGS);
  const unsaved = createStore<{ current: UnsavedSettings | null }>(() => ({ current: null }));
  const writer = createSettingsWriter({
    current: store.getState,
    update: async (change) => {
      const user = await service.getCurrentUser();
      if (user.id !== userId) throw new Error('Another account is signed in now. The change was not saved.');
      await service.updateSettings(change);
    },
  });

  // A reload of this tab must not cost what could not be stored yet.
  const keptKey = `talvomindra.unsavedSettings.${userId}`;
  let kept = asRecord(tabStore.getJson(keptKey));
  const keep = () => {
    const values = { ...kept, ...pick(store.getState(), writer.unsaved()) };
    if (Object.keys(values).length > 0) tabStore.setJson(keptKey, values);
    else tabStore.remove(keptKey);
  };

  const save = async (keys: Iterable<string>) => {
    const saved = writer.save(keys);
    keep();
    try {
      await trackAccountSave(saved);
      unsaved.setState({ current: null });
    } catch (error) {
      unsaved.setState({ current: { keys: writer.unsaved(), reason: errorText(error, 'Unknown error') } });
      throw error;
    } finally {
      keep();
    }
  };
  const retry = () =>
    save([]).then(
      () => true,
      () => false,
    );

  /** The running load, and the changes made since it began: they are applied again over what it brings. */
  let loading: { done: Promise<boolean>; changes: SettingsPatch[] } | null = null;

  async function read(changes: readonly SettingsPatch[]): Promise<boolean> {
    const stored = await service.getSettings();
    if (Object.keys(stored).length === 0) return false;
    const newest = { ...stored, ...kept, ...pick(store.getState(), writer.unsaved()) };
    store.setState(changes.reduce(mergeSettings, mergeSettings(store.getState(), newest)), true);
    const keys = Object.keys(kept);
    kept = {};
    if (keys.length > 0) save(keys).catch((error: unknown) => logger.error('Error updating settings:', error));
    return true;
  }

  return {
    userId,
    store,
    unsaved,
    retry,
    load() {
      const changes: SettingsPatch[] = [];
      loading ??= {
        changes,
        done: read(changes).finally(() => {
          loading = null;
        }),
      };
      return loading.done;
    },
    async update(changes) {
      store.setState(mergeSettings(store.getState(), changes), true);
      if (loading) {
        loading.changes.push(changes);
        // Saving earlier would store the defaults of a changed group over its other settings. The loader logs a failure.
        await loading.done.catch(() => {});
      }
      try {
        await save(Object.keys(changes));
      } catch (error) {
        logger.error('Error updating settings:', error);
        throw error;
      }
      return store.getState();
    },
  };
}
