/*
 * Renames outdated providers in three stored entries: a plain text, a model as JSON and a list of
 * models. Each entry is handled by itself and written only if something in it changes, so current
 * choices are left untouched.
 */
import { normalizeProvider } from '../../../shared/aiProviders';
import type { JsonRecord } from '../../../shared/json';
import { logger } from '../../../shared/logger';
import { localStore } from '../../safeStorage';

/**
 * The check for null is needed, since its type is "object" too and Reflect.get throws on it.
 */
const isGoogle = (model: unknown): model is JsonRecord =>
  typeof model === 'object' && model !== null && Reflect.get(model, 'provider') === 'google';
/**
 * The new fields come after the spread, so they win over the stored ones and all others are kept.
 */
const asGemini = (model: JsonRecord) => ({ ...model, provider: 'gemini', providerName: 'Gemini' });

const migrated = (key: string) => logger.info(`[Migration] Updated ${key} provider from "google" to "gemini"`);

/** Brings the model choices that older versions stored on this device up to date. */
export function migrateStoredModelSettings(): void {
  const provider = localStore.getText('selectedLLM');
  const name = normalizeProvider(provider);
  if (name && name !== provider) {
    localStore.setText('selectedLLM', name);
    logger.info(`[Migration] Updated selectedLLM from "${provider}" to "${name}"`);
  }

  // A plain model id is no JSON and stays as it is.
  const model = localStore.getJson('defaultModel');
  if (isGoogle(model)) {
    localStore.setJson('defaultModel', asGemini(model));
    migrated('defaultModel');
  }

  // Read as text and parsed here, so that a broken list is logged below and stays as stored.
  const favoritesText = localStore.getText('favoriteModels');
  if (!favoritesText) return;
  try {
    const favorites: unknown = JSON.parse(favoritesText);
    if (!Array.isArray(favorites) || !favorites.some(isGoogle)) return;
    localStore.setJson(
      'favoriteModels',
      favorites.map((favorite) => (isGoogle(favorite) ? asGemini(favorite) : favorite)),
    );
    migrated('favoriteModels');
  } catch (error) {
    logger.error('[Migration] Error migrating favoriteModels:', error);
  }
}
