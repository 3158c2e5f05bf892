/*
 * Builds fixed lists of model options from short tables that map a model id to its label. Each
 * table goes through listOf, which takes the provider's type and lets modelOption derive the rest.
 */
import type { ModelOption } from '../../core/models';
import { MODEL_PROVIDERS, type ProviderId } from './providers';

/**
 * The provider is part of `id`, so 'gpt-5' of openai becomes 'openai-gpt-5' and cannot clash with
 * the same value at another provider.
 */
export function modelOption(provider: ProviderId, value: string, label: string, type = 'text'): ModelOption {
  return { id: `${provider}-${value}`, value, label, type, provider, providerName: MODEL_PROVIDERS[provider].name };
}

/**
 * Options come out in the order in which the table is written.
 */
const listOf = (provider: ProviderId, labels: Record<string, string>) =>
  Object.entries(labels).map(([value, label]) => modelOption(provider, value, label, MODEL_PROVIDERS[provider].type));

export const STATIC_MODEL_OPTIONS = {
  openai: listOf('openai', {
    'gpt-5.1': 'GPT-5.1',
    'gpt-5': 'GPT-5',
    'gpt-5-mini': 'GPT-5 Mini',
    'gpt-5-nano': 'GPT-5 Nano',
    'gpt-4.1': 'GPT-4.1',
    'gpt-4-turbo-preview': 'GPT-4 Turbo',
    'gpt-4': 'GPT-4',
    'gpt-3.5-turbo': 'GPT-3.5 Turbo',
  }),
  gemini: listOf('gemini', {
    'gemini-pro': 'Gemini Pro',
    'gemini-1.5-pro-latest': 'Gemini 1.5 Pro',
    'gemini-1.5-flash-latest': 'Gemini 1.5 Flash',
  }),
  claude: listOf('claude', {
    'claude-opus-4-1-20250805': 'Claude Opus 4.1',
    'claude-sonnet-4-20250514': 'Claude Sonnet 4',
    'claude-3-7-sonnet-20250219': 'Claude 3.7 Sonnet',
    'claude-3-opus-20240229': 'Claude 3 Opus',
    'claude-3-sonnet-20240229': 'Claude 3 Sonnet',
    'claude-3-haiku-20240307': 'Claude 3 Haiku',
  }),
  dalle: listOf('dalle', {
    'gpt-image-1': 'GPT Image 1 (Newest)',
    'dall-e-3': 'DALL-E 3',
    'dall-e-2': 'DALL-E 2',
  }),
};

/**
 * Puts the vision model second, between 'gemini-pro' and the 1.5 models. The slices go by
 * position, so reordering the gemini table moves it.
 */
export const DEFAULT_GEMINI_MODELS = [
  ...STATIC_MODEL_OPTIONS.gemini.slice(0, 1),
  modelOption('gemini', 'gemini-pro-vision', 'Gemini Pro Vision', 'image'),
  ...STATIC_MODEL_OPTIONS.gemini.slice(1),
];

export const DEFAULT_XAI_MODELS = listOf('xai', { 'grok-beta': 'Grok Beta', 'grok-2-latest': 'Grok 2' });
