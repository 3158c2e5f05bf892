/*
 * Prepares models for a picker: one function builds the options, one narrows them by typed text
 * and one finds the selected option. Provider names are normalized before they are compared or
 * used for grouping, so 'OpenAI Codex' and 'openai-codex' count as the same.
 */
import type { ModelOption } from '../../core/models';
import { normalizeProvider } from '../../shared/aiProviders';
import { getProviderLabel, isVideoModel } from './providers';

export interface PickerOption extends ModelOption {
  providerLabel: string;
  displayLabel: string;
  /** The model id. */
  searchValue: string;
}

export const providerOfOption = ({ provider, providerName }: ModelOption): string | null =>
  normalizeProvider(provider || providerName);

/**
 * Without the first check, an empty model would match an option whose `value` is empty.
 */
export const hasModelId = ({ value, id }: ModelOption, model: string | undefined): boolean =>
  Boolean(model) && (value === model || id === model);

/** The models that can be picked, grouped by provider: no video models, and each once for its provider. */
export function buildPickerOptions(models: readonly ModelOption[]): PickerOption[] {
  // Provider, then model id. Maps keep insertion order, so groups appear as first met and the
  // first of two equal ids stays.
  const groups = new Map<string, Map<string, PickerOption>>();
  for (const model of models) {
    const provider = providerOfOption(model) || 'unknown';
    const id = model.value || model.id;
    const group = groups.get(provider) ?? new Map<string, PickerOption>();
    if (!id || group.has(id) || model.type === 'video' || isVideoModel(provider, id)) continue;
    const labels = { providerLabel: getProviderLabel(provider), displayLabel: model.label || id };
    // The group is stored only here, so a provider whose models are all skipped leaves none. The
    // normalized `provider` comes after the spread in order to replace the model's own.
    groups.set(provider, group.set(id, { ...model, ...labels, provider, searchValue: id }));
  }
  return [...groups.values()].flatMap((group) => [...group.values()]);
}

export function filterPickerOptions(options: readonly PickerOption[], query: string): readonly PickerOption[] {
  if (!query.trim()) return options;
  // Trimming only decides whether there is a query; spaces around the text still take part in the
  // match.
  const text = query.toLowerCase();
  return options.filter(({ displayLabel, searchValue, providerLabel }) =>
    [displayLabel, searchValue, providerLabel].some((field) => field.toLowerCase().includes(text)),
  );
}

/** The provider only decides between options that share a model id. */
export function findSelectedModel<Option extends ModelOption>(
  options: readonly Option[],
  model: string | undefined,
  provider?: string,
): Option | null {
  const matching = options.filter((option) => hasModelId(option, model));
  // With an absent or different provider the first match is used, so a known model id is still
  // found.
  return matching.find((option) => providerOfOption(option) === normalizeProvider(provider)) ?? matching[0] ?? null;
}
