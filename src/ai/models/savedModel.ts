import { DEFAULT_AI_MODEL, DEFAULT_AI_PROVIDER } from '../../core/config';
import type { ModelOption } from '../../core/models';
import { localStore } from '../../core/safeStorage';
import type { UserSettings } from '../../core/settings/userSettings';
import { normalizeProvider } from '../../shared/aiProviders';
import { asRecord, firstText } from '../../shared/json';
import type { ModelOffer } from './modelCatalog';
import { hasModelId, providerOfOption } from './pickerOptions';
import { getProviderForModel } from './providers';

export type ModelChoice = Pick<UserSettings, 'selectedLLM' | 'defaultModel'>;

export const choiceOf = (option: ModelOption): ModelChoice => ({
  defaultModel: option.value || option.id,
  selectedLLM: providerOfOption(option) || (getProviderForModel(option.value) ?? ''),
});

/** The account for which the device's choice was made. */
const OWNER_KEY = 'defaultModel.owner';

/** What this device put in place of a model that was not offered. It wins until the user picks a model. */
export function readDeviceChoice(userId: string): Partial<ModelChoice> {
  // Somebody else's would take the place of a model that this user can use.
  if ((localStore.getText(OWNER_KEY) ?? userId) !== userId) return {};
  // Older versions stored the model's whole record.
  const { value, id } = asRecord(localStore.getJson('defaultModel'));
  const defaultModel = firstText(value, id, localStore.getText('defaultModel'));
  const selectedLLM = normalizeProvider(localStore.getText('selectedLLM'));
  return { ...(defaultModel && { defaultModel }), ...(selectedLLM && { selectedLLM }) };
}

export function saveDeviceChoice({ defaultModel, selectedLLM }: ModelChoice, userId: string): void {
  localStore.setText(OWNER_KEY, userId);
  localStore.setText('defaultModel', defaultModel);
  localStore.setText('selectedLLM', selectedLLM);
}

export function forgetDeviceChoice(): void {
  for (const key of ['defaultModel', 'selectedLLM', OWNER_KEY]) localStore.remove(key);
}

const providerOf = ({ selectedLLM, defaultModel }: Partial<ModelChoice>) =>
  normalizeProvider(selectedLLM || getProviderForModel(defaultModel) || DEFAULT_AI_PROVIDER) ?? '';

/** Its provider has no key, but another one has. */
export const lacksOnlyItsKey = (choice: Partial<ModelChoice>, { live, failures }: ModelOffer): boolean =>
  live.length > 0 && ![...live, ...failures.map(({ provider }) => provider)].includes(providerOf(choice));

/**
 * The model to use in place of a saved one that is no longer offered; null when the saved one should stay. A stopgap was
 * put there in this way, not picked: it goes as soon as another model can answer and it still cannot.
 */
export function pickFallbackModel(saved: ModelChoice, offer: ModelOffer, isStopgap = false): ModelOption | null {
  const { models, failures, live } = offer;
  const provider = providerOf(saved);
  const isOutdated = isStopgap && lacksOnlyItsKey(saved, offer);
  const isOffered = models.some((option) => hasModelId(option, saved.defaultModel));
  // A list that failed to load says nothing about the saved model.
  const isUnknown = failures.some((failure) => failure.provider === provider);
  if (!saved.defaultModel || isUnknown || (isOffered && !isOutdated)) return null;
  const own = isOutdated ? [] : models.filter((option) => providerOfOption(option) === provider);
  return (
    own.find(({ value }) => value === DEFAULT_AI_MODEL || value === 'openrouter/auto') ??
    own[0] ??
    models.find((option) => live.includes(option.provider)) ??
    models[0] ??
    null
  );
}
