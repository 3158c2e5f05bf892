import type { ImageModel, LanguageModel } from 'ai';
import { type AiProvider, isAiProvider } from '../../../src/shared/aiProviders';
import { ApiFailure } from '../frame';

/** Always passed in full: a provider package reads whatever is left out from the process environment. */
export interface Connection {
  apiKey: string;
  baseURL: string;
  headers: Record<string, string>;
  /** Reads replies within limits. */
  fetch: typeof fetch;
  /** The address comes from a setting, and may be any compatible server. */
  isCustom: boolean;
}

interface Service {
  name: string;
  publicUrl: string;
}

interface ModelProvider extends Service {
  /** Used when a request names no model. */
  defaultModel: string;
  languageModel(connection: Connection, model: string): Promise<LanguageModel>;
  /** Models that have their own image endpoint. The others return images inside a chat answer. */
  images?: { ids: RegExp; model(connection: Connection, model: string): Promise<ImageModel> };
  /** For requests made without the package; a bearer token by default. */
  authHeaders?(apiKey: string): Record<string, string>;
  modelsPath?: string;
}

// The packages load on first use, so that a server without keys never pays for them.
const openai = async (connection: Connection) => (await import('@ai-sdk/openai')).createOpenAI(connection);
const google = async (connection: Connection) => (await import('@ai-sdk/google')).createGoogleGenerativeAI(connection);
const xai = async (connection: Connection) => (await import('@ai-sdk/xai')).createXai(connection);

export const MODEL_PROVIDERS: Readonly<Record<AiProvider, ModelProvider>> = {
  openai: {
    name: 'OpenAI',
    publicUrl: 'https://api.openai.com/v1',
    defaultModel: 'gpt-4o-mini',
    languageModel: async (connection, model) =>
      connection.isCustom ? (await openai(connection)).chat(model) : (await openai(connection)).responses(model),
    images: { ids: /dall-e|gpt-image/i, model: async (connection, model) => (await openai(connection)).image(model) },
  },
  'openai-codex': {
    name: 'ChatGPT',
    publicUrl: 'https://chatgpt.com/backend-api/codex',
    defaultModel: 'gpt-5.5',
    languageModel: async (connection, model) => (await openai(connection)).responses(model),
  },
  claude: {
    name: 'Anthropic Claude',
    publicUrl: 'https://api.anthropic.com/v1',
    defaultModel: 'claude-sonnet-4-20250514',
    languageModel: async (connection, model) => (await import('@ai-sdk/anthropic')).createAnthropic(connection)(model),
    authHeaders: (apiKey) => ({ 'x-api-key': apiKey, 'anthropic-version': '2023-06-01' }),
    modelsPath: '/models?limit=1000',
  },
  gemini: {
    name: 'Google Gemini',
    publicUrl: 'https://generativelanguage.googleapis.com/v1beta',
    defaultModel: 'gemini-2.5-flash',
    languageModel: async (connection, model) => (await google(connection))(model),
    images: { ids: /imagen/i, model: async (connection, model) => (await google(connection)).image(model) },
    authHeaders: (apiKey) => ({ 'x-goog-api-key': apiKey }),
    modelsPath: '/models?pageSize=1000',
  },
  mistral: {
    name: 'Mistral',
    publicUrl: 'https://api.mistral.ai/v1',
    defaultModel: 'mistral-small-latest',
    languageModel: async (connection, model) => (await import('@ai-sdk/mistral')).createMistral(connection)(model),
  },
  groq: {
    name: 'Groq',
    publicUrl: 'https://api.groq.com/openai/v1',
    defaultModel: 'llama-3.1-8b-instant',
    languageModel: async (connection, model) => (await import('@ai-sdk/groq')).createGroq(connection)(model),
  },
  openrouter: {
    name: 'OpenRouter',
    publicUrl: 'https://openrouter.ai/api/v1',
    defaultModel: 'openrouter/auto',
    languageModel: async (connection, model) =>
      (await import('@openrouter/ai-sdk-provider'))
        .createOpenRouter(connection)
        .chat(model, { usage: { include: true } }),
  },
  xai: {
    name: 'xAI',
    publicUrl: 'https://api.x.ai/v1',
    defaultModel: 'grok-3-mini',
    languageModel: async (connection, model) => (await xai(connection)).chat(model),
    images: { ids: /image/i, model: async (connection, model) => (await xai(connection)).image(model) },
  },
};

export type ProviderId = AiProvider;
/** Whatever a user can store a credential for. */
export type ServiceId = ProviderId | 'elevenlabs';

export const SERVICES: Readonly<Record<ServiceId, Service>> = {
  ...MODEL_PROVIDERS,
  elevenlabs: { name: 'ElevenLabs', publicUrl: 'https://api.elevenlabs.io/v1' },
};

const ALIASES = new Map([
  ['anthropic', 'claude'],
  ['google', 'gemini'],
  ['dalle', 'openai'],
]);

/** The provider that a request or a setting names; refuses an unknown one. */
export function parseProvider(name: string): ProviderId {
  const id = ALIASES.get(name) ?? name;
  if (!isAiProvider(id)) throw new ApiFailure(400, `"${name}" is not a known AI provider.`, 'unknown_provider');
  return id;
}

export const parseService = (name: string): ServiceId => (name === 'elevenlabs' ? name : parseProvider(name));

/** The name of the setting that holds a service's address: `AI_URL_OPENAI_CODEX`. */
export const urlSettingOf = (service: ServiceId): string => `AI_URL_${service.toUpperCase().replaceAll('-', '_')}`;
