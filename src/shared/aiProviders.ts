/** The services that answer, each with a key of its own, in the order in which they are offered. */
export const AI_PROVIDERS = [
  'openai',
  'openai-codex',
  'claude',
  'gemini',
  'mistral',
  'openrouter',
  'groq',
  'xai',
] as const;

export type AiProvider = (typeof AI_PROVIDERS)[number];

export const isAiProvider = (name: string): name is AiProvider => AI_PROVIDERS.some((id) => id === name);

const OTHER_NAMES = new Map(
  Object.entries({
    oai: 'openai',
    ai: 'openai',
    codex: 'openai-codex',
    openaicodex: 'openai-codex',
    anthropic: 'claude',
    'anthropic-claude': 'claude',
    google: 'gemini',
    'google-gemini': 'gemini',
    'openrouter-ai': 'openrouter',
    'x-ai': 'xai',
    grok: 'xai',
    'dall-e': 'dalle',
  }),
);

/** The id of a provider written in any form; an unknown name comes back in lower case with hyphens. */
export function normalizeProvider(name: unknown): string | null {
  if (!name) return null;
  const id = String(name)
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, ' ')
    .trim()
    .replaceAll(' ', '-');
  return OTHER_NAMES.get(id) ?? id;
}
