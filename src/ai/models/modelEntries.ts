/*
 * Turns the reply of a provider, whose entries come in several shapes, into model options.
 * readModelList unwraps the reply, readEntry reduces each entry to an id, a name and a type, and
 * the provider's own `describe` settles the label and kind before modelOption builds the result.
 */
import type { ModelOption } from '../../core/models';
import type { AiProvider } from '../../shared/aiProviders';
import { asRecord, nonEmptyText } from '../../shared/json';
import { findProvider, getProviderLabel, isImageModel, type ListedModel, PROVIDERS } from './providers';

export function modelOption(provider: string, value: string, label: string, type = 'text'): ModelOption {
  return { id: `${provider}-${value}`, value, label, type, provider, providerName: getProviderLabel(provider) };
}

/** What a provider offers without a list of its own. */
export const builtInModels = (provider: string): ModelOption[] =>
  Object.entries(findProvider(provider)?.builtIn ?? {}).map(([value, label]) =>
    modelOption(provider, value, label, isImageModel(provider, value) ? 'image' : 'text'),
  );

function readEntry(provider: AiProvider, entry: unknown): ListedModel {
  const { id, value, name, label, type } = asRecord(typeof entry === 'string' ? { id: entry } : entry);
  // Both spellings are accepted everywhere; only their precedence differs. For Gemini `value` and
  // `label` win over `id` and `name`.
  const [ids, names] =
    provider === 'gemini'
      ? [
          [value, id],
          [label, name],
        ]
      : [
          [id, value],
          [name, label],
        ];
  // The name is the last resort for an id: { name: 'x' } gets the id 'x'. An entry with no usable
  // text gets '', which readModelList skips.
  const modelId = [...ids, name].map(nonEmptyText).find(Boolean) ?? '';
  return { id: modelId, name: names.map(nonEmptyText).find(Boolean) ?? modelId, type: nonEmptyText(type) };
}

/** The options in a reply, without entries that lack an id or repeat one. */
export function readModelList(provider: AiProvider, reply: unknown): ModelOption[] {
  const list = Array.isArray(reply) ? reply : asRecord(reply).models;
  const options = new Map<string, ModelOption>();
  // A reply that holds no array gives no options instead of an error.
  for (const entry of Array.isArray(list) ? list.map((entry) => readEntry(provider, entry)) : []) {
    if (!entry.id || options.has(entry.id)) continue;
    const { label, type } = PROVIDERS[provider].describe(entry);
    options.set(entry.id, modelOption(provider, entry.id, label, type));
  }
  return [...options.values()];
}
