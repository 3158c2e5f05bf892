import type { JsonRecord } from '../../../shared/json';
import { logger } from '../../../shared/logger';
import { localStore } from '../../safeStorage';

const PROVIDER_NAMES: Readonly<Record<string, string>> = {
  google: 'gemini',
  'openai codex': 'openai-codex',
  openaicodex: 'openai-codex',
};

/** The present name of a provider that was stored under an older one; any other name as it came. */
function normalizeProviderName(name: string): string {
  return (
    PROVIDER_NAMES[
      name
        .trim()
        .toLowerCase()
        .replace(/[_\-\s]+/g, ' ')
    ] ?? name
  );
}

const isGoogle = (model: unknown): model is JsonRecord =>
  typeof model === 'object' && model !== null && Reflect.get(model, 'provider') === 'google';
const asGemini = (model: JsonRecord) => ({ ...model, provider: 'gemini', providerName: 'Gemini' });

const migrated = (key: string) => logger.info(`[Migration] Updated ${key} provider from "google" to "gemini"`);

/** Brings the model choices that older versions stored on this device up to date. */
export function migrateStoredModelSettings(): void {
  const provider = localStore.getText('selectedLLM');
  if (provider) {
    const name = normalizeProviderName(provider);
    if (name !== provider) {
      localStore.setText('selectedLLM', name);
      logger.info(`[Migration] Updated selectedLLM from "${provider}" to "${name}"`);
    }
  }

  // A plain model id is no JSON and stays as it is.
  const model = localStore.getJson('defaultModel');
  if (isGoogle(model)) {
    localStore.setJson('defaultModel', asGemini(model));
    migrated('defaultModel');
  }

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
