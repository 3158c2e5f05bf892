export const MODEL_PROVIDERS = {
  openai: { name: 'OpenAI', type: 'text' },
  'openai-codex': { name: 'OpenAI Codex', type: 'text' },
  claude: { name: 'Claude', type: 'text' },
  gemini: { name: 'Gemini', type: 'text' },
  mistral: { name: 'Mistral', type: 'text' },
  groq: { name: 'Groq', type: 'text' },
  openrouter: { name: 'OpenRouter', type: 'text' },
  xai: { name: 'xAI', type: 'text' },
  dalle: { name: 'DALL-E', type: 'image' },
  sora: { name: 'Sora', type: 'video' },
  veo: { name: 'Veo', type: 'video' },
} as const;

export type ProviderId = keyof typeof MODEL_PROVIDERS;

export const isProviderId = (name: string): name is ProviderId => Object.hasOwn(MODEL_PROVIDERS, name);

const OTHER_NAMES: Partial<Record<ProviderId, string[]>> = {
  openai: ['oai', 'ai'],
  'openai-codex': ['openai codex', 'openai_codex', 'openaicodex', 'codex'],
  claude: ['anthropic', 'anthropic claude'],
  gemini: ['google', 'google gemini'],
  openrouter: ['openrouter ai', 'openrouter.ai'],
  xai: ['x ai', 'grok', 'x.ai'],
  dalle: ['dall e', 'dall-e'],
};

const PROVIDER_ALIASES = new Map(
  Object.keys(MODEL_PROVIDERS)
    .filter(isProviderId)
    .flatMap((id) => [id, ...(OTHER_NAMES[id] ?? [])].map((alias) => [alias, id] as const)),
);

/** The id of a provider written in any form; an unknown name comes back in lower case with hyphens. */
export function normalizeProvider(name: unknown): string | null {
  if (!name) return null;
  const text = String(name).trim().toLowerCase();
  const words = text
    .replace(/[._]+/g, '-')
    .replace(/[^a-z0-9-]+/g, ' ')
    .trim();
  const hyphenated = words.replaceAll(' ', '-');
  return PROVIDER_ALIASES.get(text) ?? PROVIDER_ALIASES.get(words) ?? PROVIDER_ALIASES.get(hyphenated) ?? hyphenated;
}

export function getProviderLabel(provider: string): string {
  if (provider === 'dalle') return 'DALL·E';
  return isProviderId(provider) ? MODEL_PROVIDERS[provider].name : provider.charAt(0).toUpperCase() + provider.slice(1);
}
