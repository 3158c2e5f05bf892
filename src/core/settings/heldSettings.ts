import { createStore, type StoreApi } from 'zustand/vanilla';
import { logger } from '../../shared/logger';
import { trackAccountSave } from '../accountSaves';
import { createSettingsWriter, pick } from './settingsWriter';
import type { UserSettingsService } from './UserSettingsService';
import { DEFAULT_SETTINGS, mergeSettings, type SettingsPatch, type UserSettings } from './userSettings';

export interface HeldSettings {
  userId: string | null;
  store: StoreApi<UserSettings>;
  /** Resolves to whether the stored settings could be read. */
  load: () => Promise<boolean>;
  /** Shows the changes at once; resolves when they are stored. */
  update: (changes: SettingsPatch) => Promise<UserSettings>;
}

/** One user's settings in memory. Another user gets another one, so that nothing passes from one to the other. */
export function createHeldSettings(
  userId: string | null,
  service: Pick<UserSettingsService, 'getCurrentUser' | 'getSettings' | 'updateSettings'>,
): HeldSettings {
  const store = createStore<UserSettings>(() => DEFAULT_SETTINGS);
  const writer = createSettingsWriter({
    current: store.getState,
    update: async (change) => {
      const user = await service.getCurrentUser();
      if (user.id !== userId) throw new Error('Another account is signed in now. The change was not saved.');
      await service.updateSettings(change);
    },
  });

  /** The running load, and the changes made since it began: they are applied again over what it brings. */
  let loading: { done: Promise<boolean>; changes: SettingsPatch[] } | null = null;

  async function read(changes: readonly SettingsPatch[]): Promise<boolean> {
    const stored = await service.getSettings();
    if (Object.keys(stored).length === 0) return false;
    const unsaved = pick(store.getState(), writer.unsaved());
    store.setState(changes.reduce(mergeSettings, mergeSettings(store.getState(), { ...stored, ...unsaved })), true);
    return true;
  }

  return {
    userId,
    store,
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
      try {
        if (loading) {
          loading.changes.push(changes);
          // Saving earlier would store the defaults of a changed group over its other settings. The loader logs a failure.
          await loading.done.catch(() => {});
        }
        await trackAccountSave(writer.save(Object.keys(changes)));
      } catch (error) {
        logger.error('Error updating settings:', error);
        throw error;
      }
      return store.getState();
    },
  };
}
