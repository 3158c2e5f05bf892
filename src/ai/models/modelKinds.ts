/*
 * Tells from the id of a model which provider it belongs to, and from provider and id together
 * whether it makes images or videos.
 */
import { logger } from '../../shared/logger';
import { STATIC_MODEL_OPTIONS } from './builtInModels';
import type { ProviderId } from './providers';

type Name = string | null | undefined;

/** The first match wins. */
const PROVIDER_KEYWORDS: readonly (readonly [RegExp, ProviderId])[] = [
  [/sora/, 'openai'],
  [/veo/, 'gemini'],
  [/codex/, 'openai-codex'],
  [/dall-e/, 'dalle'],
  [/gpt-|o1-|text-|davinci|curie|babbage|ada/, 'openai'],
  [/gemini/, 'gemini'],
  [/claude/, 'claude'],
  [/mistral/, 'mistral'],
  [/grok/, 'xai'],
  [/llama|mixtral/, 'groq'],
];

export function getProviderForModel(model: Name): string | null {
  if (!model) return null;
  const id = model.trim().toLowerCase();
  // 'anthropic/claude-3.5-sonnet' would also match /claude/, so the slash has to be tested first.
  // 'models/gemini-pro' is let through to the keywords.
  if (id.includes('/') && !id.startsWith('models/')) return 'openrouter';
  const builtIn = Object.values(STATIC_MODEL_OPTIONS)
    .flat()
    .find(({ value }) => value === model);
  // An exact built-in id beats the keywords: 'gpt-image-1' is listed under dalle, though /gpt-/
  // would give openai. Among the keywords 'gpt-5-codex' meets /codex/ before /gpt-/.
  const provider = builtIn?.provider ?? PROVIDER_KEYWORDS.find(([keyword]) => keyword.test(id))?.[1];
  if (!provider) logger.warn('[Frontend Models]', `Could not determine provider for model: ${model}`);
  return provider ?? null;
}

const IMAGE_WORDS = /image|vision|diffusion|dalle|stable|sd|mj|generation/i;
const IMAGE_MODELS = new Map([
  ['dalle', /./],
  ['openai', /dall-e|gpt-image/i],
  ['gemini', /-image-generation|-vision|-preview-image/i],
  ...['openrouter', 'xai', 'groq', 'mistral'].map((provider) => [provider, IMAGE_WORDS] as const),
]);

const VIDEO_MODELS = new Map([
  ['sora', /./],
  ['veo', /./],
  ['openai', /sora/i],
  ['gemini', /veo/i],
]);

/**
 * A missing name, or a provider without a pattern, gives false.
 */
export const isImageModel = (provider: Name, model: Name): boolean =>
  Boolean(provider && model && IMAGE_MODELS.get(provider)?.test(model));

export const isVideoModel = (provider: Name, model: Name): boolean =>
  Boolean(provider && model && VIDEO_MODELS.get(provider)?.test(model));
