import { apiRequest } from '../../core/backend/apiRequest';
import type { ModelOption } from '../../core/models';
import { createSharedRequest } from '../../core/sharedRequest';
import { type AiProvider, isAiProvider } from '../../shared/aiProviders';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { withTimeout } from '../../shared/withTimeout';
import { builtInModels, readModelList } from './modelEntries';
import { getProviderLabel } from './providers';

export const CREDENTIALS_CHANGED_EVENT = 'talvomindra:provider-credentials-changed';

const CACHE_LIFETIME_MS = 60_000;
/** The chat waits for all lists, so one that hangs must not keep it closed. */
const LOAD_TIMEOUT_MS = 10_000;

interface ModelList {
  models: readonly ModelOption[];
  /** Why the live list could not be loaded. A model that is missing then may well still exist. */
  failure: string | null;
  /** They are the provider's own list. Built-in models stand in for a provider without a key, and cannot answer yet. */
  isLive: boolean;
}

async function fetchModelList(provider: AiProvider): Promise<ModelList> {
  const fallback = builtInModels(provider);
  try {
    const request = apiRequest<unknown>(`/v1/ai/models/${provider}`, {
      query: { force: true },
      isSessionOptional: true,
    });
    const reply = await withTimeout(request, LOAD_TIMEOUT_MS, 'The list took too long.');
    const { warning } = asRecord(reply);
    if (warning) logger.warn('[Frontend Models]', warning);
    const models = readModelList(provider, reply);
    const isLive = models.length > 0;
    return { models: isLive ? models : fallback, failure: null, isLive };
  } catch (error) {
    logger.error('[Frontend Models]', `Error fetching ${getProviderLabel(provider)} models:`, error);
    return { models: fallback, failure: errorText(error, 'Model list unavailable'), isLive: false };
  }
}

const modelLists = createSharedRequest({ load: fetchModelList, lifetime: CACHE_LIFETIME_MS });

export const clearModelOptionsCache = (): void => modelLists.clear();

/** One provider's models, from the cache unless forced. */
async function getModelOptions(provider: string, force: boolean): Promise<ModelList> {
  if (isAiProvider(provider)) return force ? modelLists.refresh(provider) : modelLists.get(provider);
  const models = builtInModels(provider);
  if (models.length === 0) logger.warn('[Frontend Models]', `Unknown model provider: ${provider}`);
  return { models, failure: null, isLive: false };
}

export interface ModelOffer {
  models: ModelOption[];
  failures: { provider: string; message: string }[];
  /** The providers whose models come from a live list. */
  live: string[];
}

/** The models of some providers, in their order, as copies. Never rejects. */
export async function fetchAllModels(providers: readonly string[], { force = false } = {}): Promise<ModelOffer> {
  const lists = await Promise.all(
    providers.map(async (provider) => ({ provider, ...(await getModelOptions(provider, force)) })),
  );
  return {
    models: lists.flatMap(({ models }) => models.map((model) => ({ ...model }))),
    failures: lists.flatMap(({ provider, failure }) => (failure ? [{ provider, message: failure }] : [])),
    live: lists.flatMap(({ provider, isLive }) => (isLive ? [provider] : [])),
  };
}

/** Makes every screen load its model lists again. */
export function announceCredentialChange(provider: string): void {
  clearModelOptionsCache();
  window.dispatchEvent(new CustomEvent(CREDENTIALS_CHANGED_EVENT, { detail: { provider } }));
}
