/*
 * Reads and writes the settings record and the provider API keys of the signed-in user. A settings
 * change is applied to a newly read row and written only if that row's updated_at is still the
 * same; otherwise the cycle starts again with the newer row. The user is taken from the session on
 * each operation, so nothing works without a sign-in. Failures are logged and thrown on, except in
 * getSettings, which answers with an empty record.
 */
import type { JsonRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { resolveRecordingPageDefaults } from '../../shared/recordingPageDefaults';
import { BackendClient } from '../backend/BackendClient';
import type { AuthUser } from '../backend/types';
import { DEFAULT_SETTINGS } from './userSettings';

interface SettingsRow {
  user_id: string;
  settings: JsonRecord | null;
  updated_at: string;
}

interface UserApiKey {
  id: string;
  provider: string;
  api_key: string;
  user_id: string;
  updated_at: string;
}

const MAX_WRITE_ATTEMPTS = 5;
/**
 * PostgREST's error code when a request for a single row does not get one. Here it means that no
 * key is stored yet: saveApiKey then inserts, and getApiKey returns null.
 */
const NO_ROW = 'PGRST116';

async function logged<Result>(heading: string, work: () => Promise<Result>): Promise<Result> {
  try {
    // Without this await, a rejection would pass by the catch and go unlogged.
    return await work();
  } catch (error) {
    logger.error(heading, error);
    throw error;
  }
}

/** The settings record and the provider keys of whoever is signed in. */
export class UserSettingsService {
  async getCurrentUser(): Promise<AuthUser> {
    const { data, error } = await BackendClient.auth.ensureFreshSession();
    if (error) logger.error('Auth error in UserSettingsService:', error);
    // A failed session check and a missing user give callers the same message; only the log tells
    // them apart.
    if (error || !data.session?.user.id) throw new Error('Authentication required');
    return data.session.user;
  }

  /** The stored row; null when the user has none yet. */
  private async readStored(userId: string): Promise<SettingsRow | null> {
    const { data, error } = await BackendClient.from<SettingsRow>('user_settings')
      .select('settings, updated_at')
      .eq('user_id', userId)
      .order('updated_at', { ascending: false })
      .limit(1);
    // The client returns errors instead of throwing them. Unchecked, a failed read would look like
    // a user without a row, and getSettings would go on to write the first settings.
    if (error) throw error;
    return data?.[0] ?? null;
  }

  /** Stores the whole record over the row that was read. False when another window has written in between. */
  private async saveSettings(userId: string, settings: JsonRecord, read: SettingsRow | null): Promise<boolean> {
    // The time serves as the row's version, so it must move on even when this device's clock is behind.
    const updated_at = new Date(Math.max(Date.now(), (Date.parse(read?.updated_at ?? '') || 0) + 1)).toISOString();
    // With a stored time of 12:00:00.500 and a clock still at 11:59, the new version is
    // 12:00:00.501. Without a row the clock's time is used.
    const table = BackendClient.from<SettingsRow>('user_settings');
    // The update matches only while the row still has the updated_at that was read, and the upsert
    // is ignored when a row exists by now. Either way the loser gets no error but an empty list,
    // which becomes false.
    const write = read
      ? table.update({ settings, updated_at }).eq('user_id', userId).eq('updated_at', read.updated_at)
      : table.upsert({ user_id: userId, settings, updated_at }, { onConflict: 'user_id', ignoreDuplicates: true });
    const { data, error } = await write.select('updated_at');
    if (error) throw error;
    return Boolean(data?.length);
  }

  /** The settings as stored, or what a new user starts with; an empty record when they cannot be read. */
  async getSettings(): Promise<JsonRecord> {
    try {
      const user = await this.getCurrentUser();
      let row = await this.readStored(user.id);
      if (!row) {
        // These two fields stay out of the first record, so it has no value for them until an
        // update writes one.
        const { selectedModels: _models, editorPageWidth: _width, ...firstSettings } = DEFAULT_SETTINGS;
        if (await this.saveSettings(user.id, firstSettings, null)) return firstSettings;
        // Another window created the row first, so its record is used instead of the defaults.
        row = await this.readStored(user.id);
      }
      const stored = row?.settings ?? {};
      // The recording defaults are worked out from the stored record on each read and are not
      // written back here.
      return { ...stored, recordingPageDefaults: resolveRecordingPageDefaults(stored) };
    } catch (error) {
      logger.error('Error getting settings:', error);
      return {};
    }
  }

  /** Merges changes into the latest stored record. Nothing is written when that cannot be read. */
  async updateSettings(change: JsonRecord | ((stored: JsonRecord) => JsonRecord)): Promise<JsonRecord> {
    return logged('Error in updateSettings:', async () => {
      logger.info('[UserSettings] updateSettings called', change);
      const user = await this.getCurrentUser();
      for (let attempt = 0; attempt < MAX_WRITE_ATTEMPTS; attempt++) {
        const row = await this.readStored(user.id);
        const stored = row?.settings ?? {};
        // A function can run up to five times, each time on a newly read record, so it should
        // depend on its argument alone. An object replaces whole top-level keys: { a: { x: 1 } }
        // over { a: { y: 2 }, b: 3 } gives { a: { x: 1 }, b: 3 }.
        const settings = typeof change === 'function' ? change(stored) : { ...stored, ...change };
        logger.info('[UserSettings] saving/updating settings', settings);
        if (await this.saveSettings(user.id, settings, row)) return settings;
      }
      throw new Error('The settings keep changing in another window. Please try again.');
    });
  }

  private keys = () => BackendClient.from<UserApiKey>('user_api_keys');

  async saveApiKey(provider: string, apiKey: string): Promise<void> {
    await logged('Error in saveApiKey:', async () => {
      const user = await this.getCurrentUser();
      const existing = await this.keys().select('id').eq('user_id', user.id).eq('provider', provider).single();
      // Any other error stops here, because an insert after a failed lookup could add a second row
      // for the provider.
      if (existing.error && existing.error.code !== NO_ROW) {
        logger.error('Error checking existing API key:', existing.error);
        throw existing.error;
      }
      const { error } = existing.data
        ? await this.keys()
            .update({ api_key: apiKey, updated_at: new Date().toISOString() })
            .eq('user_id', user.id)
            .eq('provider', provider)
        : await this.keys().insert({ provider, api_key: apiKey, user_id: user.id });
      if (error) throw error;
    });
  }

  async getApiKey(provider: string): Promise<string | null> {
    return logged('Error in getApiKey:', async () => {
      const user = await this.getCurrentUser();
      const { data, error } = await this.keys()
        .select('api_key')
        .eq('user_id', user.id)
        .eq('provider', provider)
        .single();
      // Other errors are thrown, so that null means a missing key and not a failed lookup.
      if (error && error.code !== NO_ROW) throw error;
      return data?.api_key ?? null;
    });
  }

  async getAllApiKeys(): Promise<Record<string, string>> {
    return logged('Error in getAllApiKeys:', async () => {
      const user = await this.getCurrentUser();
      const { data, error } = await this.keys().select('*').eq('user_id', user.id);
      if (error) throw error;
      // Without any rows this gives an empty object.
      return Object.fromEntries((data ?? []).map(({ provider, api_key }) => [provider, api_key]));
    });
  }

  async getElevenLabsApiKey(): Promise<string> {
    const key = await this.getApiKey('elevenlabs');
    // Unlike getApiKey, this treats a missing or empty key as an error, so callers get a usable
    // string or a message to show.
    if (!key) throw new Error('ElevenLabs API key not found. Please add it in settings.');
    return key;
  }
}

/**
 * The shared instance keeps no user between calls, so it needs no reset when another account signs
 * in.
 */
export const userSettingsService = new UserSettingsService();
