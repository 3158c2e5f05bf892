/*
 * Reads, writes, exports and imports the recorder's preferences for the current account. Each read
 * merges the device copy with the account's record and stores the result on the device again. Each
 * write goes to the device first and then, with a user signed in, to the account. An owner mark
 * beside the device copy keeps one account from reading another's preferences.
 */
import { BackendClient } from '../../core/backend/BackendClient';
import type { AuthUser } from '../../core/backend/types';
import { localStore } from '../../core/safeStorage';
import { userSettingsService } from '../../core/settings/UserSettingsService';
import { asRecord, isPlainRecord, type JsonRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { type RecordingOptions, toRecordingOptions } from './recordingOptions';

const STORAGE_KEY = 'screenRecordingSettings';
const OWNER_KEY = 'screenRecordingSettings.owner';
const ROWS_KEPT = 5;

type Settings = RecordingOptions & JsonRecord;
type SettingsWriter = (changes: JsonRecord) => Promise<unknown>;

/**
 * The checked recording options overwrite the raw ones, while keys that are not recording options
 * pass through unchanged.
 */
const checked = (settings: JsonRecord): Settings => ({ ...settings, ...toRecordingOptions(settings) });

/** The recorder's preferences: keys of the user's settings record, with a copy on this device. */
export class ScreenRecordingSettings {
  readonly defaultSettings = toRecordingOptions({});
  /** The settings context's writer while the recorder is on screen, so that the context shows what is saved here. */
  writer: SettingsWriter | null = null;

  async getCurrentUser(): Promise<AuthUser | null> {
    return (await BackendClient.auth.getSession()).data.session?.user ?? null;
  }

  /** The copy on this device; none when another account left it. */
  getLocalSettings(userId = ''): JsonRecord | null {
    const local = localStore.getJson(STORAGE_KEY);
    return (localStore.getText(OWNER_KEY) ?? '') === userId && isPlainRecord(local) ? local : null;
  }

  saveLocalSettings(settings: JsonRecord, userId = ''): void {
    // The owner is marked only after the copy was stored. Otherwise a failed write would leave the
    // old account's copy under the new owner's name.
    if (localStore.setJson(STORAGE_KEY, settings)) localStore.setText(OWNER_KEY, userId);
  }

  async getSettings(): Promise<Settings> {
    const user = await this.getCurrentUser();
    // Later spreads win, so the account's record overrides the device copy: `quality` from the
    // account replaces a different `quality` stored here.
    const settings = checked({
      ...this.getLocalSettings(user?.id),
      ...(user && (await userSettingsService.getSettings())),
    });
    this.saveLocalSettings(settings, user?.id);
    return settings;
  }

  /** Writes only the given keys, over the newest stored record. The local copy is kept when that fails. */
  async saveSettings(changes: JsonRecord): Promise<Settings> {
    const write = this.writer ?? ((given) => userSettingsService.updateSettings(given));
    const user = await this.getCurrentUser();
    const settings = checked({ ...this.getLocalSettings(user?.id), ...changes });
    this.saveLocalSettings(settings, user?.id);
    if (user) {
      // Sends the checked values, not the raw ones, and just for the keys in `changes`. A failure
      // is logged and the promise still resolves, so callers are not told that the account was not
      // updated.
      await write(Object.fromEntries(Object.keys(changes).map((key) => [key, settings[key]]))).catch((error: unknown) =>
        logger.warn('[ScreenRecordingSettings] Failed to save to cloud:', error),
      );
    }
    return settings;
  }

  async resetToDefaults(): Promise<RecordingOptions> {
    // Overwrites the recording options only; other keys in the user's record are not among the
    // changes and stay.
    await this.saveSettings(this.defaultSettings);
    return this.defaultSettings;
  }

  async exportSettings(): Promise<string> {
    const settings = await this.getSettings();
    return JSON.stringify({ version: '1.0', timestamp: new Date().toISOString(), settings }, null, 2);
  }

  async importSettings(file: unknown): Promise<Settings> {
    // Takes JSON text or an object already parsed. Text that is not JSON throws here, and the
    // version and timestamp of an export are not looked at.
    const { settings } = asRecord(typeof file === 'string' ? JSON.parse(file) : file);
    if (!isPlainRecord(settings)) throw new Error('Invalid settings format');
    const imported = checked(settings);
    await this.saveSettings(imported);
    return imported;
  }

  /** Removes surplus rows, which a backend without a unique `user_id` can hold. */
  async cleanupOldSettings(): Promise<{ message: string; deletedCount?: number }> {
    const user = await this.getCurrentUser();
    if (!user) return { message: 'No user authenticated' };
    // A function, so that the select and the delete each start a query of their own.
    const table = () => BackendClient.from<{ id: string }>('user_settings');
    const rows = await table()
      .select('id, updated_at')
      .eq('user_id', user.id)
      .order('updated_at', { ascending: false });
    if (rows.error) throw rows.error;
    // Rows come newest first, so the slice holds the oldest ones: of 7 rows, 5 are kept and 2 are
    // deleted.
    const surplus = (rows.data ?? []).slice(ROWS_KEPT).map(({ id }) => id);
    if (surplus.length === 0) return { message: 'No cleanup needed' };
    const { error } = await table().delete().in('id', surplus);
    if (error) throw error;
    return { message: `Cleaned up ${surplus.length} old settings entries`, deletedCount: surplus.length };
  }
}

/**
 * Shared by its importers, because `writer` is state that has to be the same for each of them.
 */
export const screenRecordingSettings = new ScreenRecordingSettings();
