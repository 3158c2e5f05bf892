/*
 * Keeps what is known of each provider in one table and answers lookups by name or by model id.
 * PROVIDERS and FAMILIES are merged into SOURCES, which the lookups read and whose order decides
 * between overlapping patterns. The `describe` functions turn a listed model into a label and a
 * type, and some of them use isImageModel and isVideoModel from further down. That works because
 * they run only when a model is described, after the module has loaded.
 */
import type { AiProvider } from '../../shared/aiProviders';
import { logger } from '../../shared/logger';

/** A model as the provider's list has it. */
export interface ListedModel {
  id: string;
  name: string;
  /**
   * Null when the list gives no type, which lets `describe` fall back to the id.
   */
  type: string | null;
}

type Describe = (model: ListedModel) => { label: string; type: string };

/**
 * Shared by providers and families. Only the name is required: Sora and Veo have no `models`
 * pattern, so an id alone never leads to them.
 */
interface ModelSource {
  name: string;
  /** From the palette of the theme. */
  color?: string;
  /** Tells its models by their ids, where nothing says whose they are. */
  models?: RegExp;
  /**
   * This and `videoModels` are tested against the id as given, so patterns with letters need the
   * `i` flag. `models` is tested against a lower-cased id.
   */
  imageModels?: RegExp;
  videoModels?: RegExp;
  /** The label of each model that is offered while it lists none, as without a key. */
  builtIn?: Readonly<Record<string, string>>;
}

interface Provider extends ModelSource {
  /** How a model of its list is offered. */
  describe: Describe;
  /** What the settings ask for. */
  credential: { label: string; description: string };
  /** Its names in the diagnostics, where operators see its requests and check its key. */
  diagnostics?: { label: string; name: string };
}

/**
 * Matches anywhere in the id: 'stability/sdxl' counts as an image model through 'sd'.
 */
const IMAGE_WORDS = /image|vision|diffusion|dalle|stable|sd|mj|generation/i;

/**
 * '3-5-sonnet-20240620' becomes '3 5 Sonnet 20240620': the hyphens go first, then each word gets a
 * capital.
 */
const titleCase = (id: string) => id.replaceAll('-', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase());
/**
 * Text is the normal case and goes unmarked; 'sora-2' as a video becomes 'sora-2 (video)'.
 */
const withKind = (label: string, type: string) => ({ label: type === 'text' ? label : `${label} (${type})`, type });

/**
 * Null means that neither pattern matched, not that the model makes text, so callers can still use
 * the listed type.
 */
const kindOf = (provider: AiProvider, id: string) =>
  isVideoModel(provider, id) ? 'video' : isImageModel(provider, id) ? 'image' : null;

const describeByName =
  (provider: AiProvider): Describe =>
  ({ id, name, type }) => {
    // The id outranks the listed type here. A type that comes only from the list is passed on
    // without a suffix in the label.
    const kind = kindOf(provider, id);
    return kind ? withKind(name, kind) : { label: name, type: type ?? 'text' };
  };

/**
 * Ignores the listed name and type. `shorten` affects only the label, while the kind is read from
 * the whole id: OpenRouter's 'stability/sdxl' becomes 'Sdxl (image)'.
 */
const describeById =
  (shorten: (id: string) => string): Describe =>
  ({ id }) =>
    withKind(titleCase(shorten(id)), /image|vision|diffusion|dalle|stable|sd|mj/i.test(id) ? 'image' : 'text');

/** Everything that the client knows of each provider. */
export const PROVIDERS: Readonly<Record<AiProvider, Provider>> = {
  openai: {
    name: 'OpenAI',
    color: 'var(--option-green-strong)',
    models: /sora|gpt-|o1-|text-|davinci|curie|babbage|ada/,
    imageModels: /dall-e|gpt-image/i,
    videoModels: /sora/i,
    builtIn: {
      'gpt-5.1': 'GPT-5.1',
      'gpt-5': 'GPT-5',
      'gpt-5-mini': 'GPT-5 Mini',
      'gpt-5-nano': 'GPT-5 Nano',
      'gpt-4.1': 'GPT-4.1',
      'gpt-4-turbo-preview': 'GPT-4 Turbo',
      'gpt-4': 'GPT-4',
      'gpt-3.5-turbo': 'GPT-3.5 Turbo',
    },
    describe: describeByName('openai'),
    credential: { label: 'OpenAI API Key', description: 'OpenAI platform API billing and models.' },
    diagnostics: { label: 'OpenAI', name: 'OpenAI' },
  },
  'openai-codex': {
    name: 'OpenAI Codex',
    color: 'var(--editor-color-teal-text)',
    models: /codex/,
    describe: describeByName('openai-codex'),
    credential: {
      label: 'ChatGPT Sign-in for Codex',
      description:
        'Use ChatGPT/Codex sign-in for the separate OpenAI Codex provider. This does not share the OpenAI API key above.',
    },
  },
  claude: {
    name: 'Claude',
    color: 'var(--option-purple-strong)',
    models: /claude/,
    builtIn: {
      'claude-opus-4-1-20250805': 'Claude Opus 4.1',
      'claude-sonnet-4-20250514': 'Claude Sonnet 4',
      'claude-3-7-sonnet-20250219': 'Claude 3.7 Sonnet',
      'claude-3-opus-20240229': 'Claude 3 Opus',
      'claude-3-sonnet-20240229': 'Claude 3 Sonnet',
      'claude-3-haiku-20240307': 'Claude 3 Haiku',
    },
    describe: describeById((id) => id.replace('claude-', '')),
    credential: { label: 'Anthropic Claude API Key', description: 'Claude API billing and models.' },
    diagnostics: { label: 'Anthropic', name: 'Anthropic' },
  },
  gemini: {
    name: 'Gemini',
    color: 'var(--option-blue-strong)',
    models: /gemini|veo/,
    imageModels: /-image-generation|-vision|-preview-image/i,
    videoModels: /veo/i,
    builtIn: {
      'gemini-pro': 'Gemini Pro',
      'gemini-pro-vision': 'Gemini Pro Vision',
      'gemini-1.5-pro-latest': 'Gemini 1.5 Pro',
      'gemini-1.5-flash-latest': 'Gemini 1.5 Flash',
    },
    // Unlike in describeByName, the listed type comes first and the id is asked only when there is
    // none.
    describe: ({ id, name, type }) => {
      const kind = type ?? kindOf('gemini', id) ?? 'text';
      // Avoids saying the kind twice: 'A Vision' stays as it is, while 'veo' becomes 'veo
      // (video)'. For text the outcome is the same either way, since withKind adds nothing.
      const isInName = (kind === 'video' ? /video/i : /image|vision/i).test(name);
      return isInName ? { label: name, type: kind } : withKind(name, kind);
    },
    credential: { label: 'Google Gemini API Key', description: 'Gemini and Veo models.' },
    diagnostics: { label: 'Gemini', name: 'Google Gemini' },
  },
  mistral: {
    name: 'Mistral',
    color: 'var(--option-red-strong)',
    models: /mistral/,
    imageModels: IMAGE_WORDS,
    describe: describeById((id) => id.replace('mistral-', '')),
    credential: { label: 'Mistral API Key', description: 'Mistral AI models.' },
    diagnostics: { label: 'Mistral', name: 'Mistral AI' },
  },
  openrouter: {
    name: 'OpenRouter',
    color: 'var(--option-orange-strong)',
    imageModels: IMAGE_WORDS,
    describe: describeById((id) => id.slice(id.lastIndexOf('/') + 1)),
    credential: { label: 'OpenRouter API Key', description: 'OpenRouter model routing.' },
  },
  groq: {
    name: 'Groq',
    color: 'var(--option-yellow-strong)',
    models: /llama|mixtral/,
    imageModels: IMAGE_WORDS,
    describe: describeById((id) => id),
    credential: { label: 'Groq API Key', description: 'Groq fast inference models.' },
    diagnostics: { label: 'Groq', name: 'Groq' },
  },
  xai: {
    name: 'xAI',
    color: 'var(--option-pink-strong)',
    models: /grok/,
    imageModels: IMAGE_WORDS,
    builtIn: { 'grok-beta': 'Grok Beta', 'grok-2-latest': 'Grok 2' },
    // Works from the name, which readEntry fills with the id when the list has none:
    // 'grok-2-image' gives '2 Image (image)'.
    describe: ({ name }) =>
      withKind(
        titleCase(name.replace('grok-', '')),
        /image|vision|diffusion|generation/i.test(name) ? 'image' : 'text',
      ),
    credential: { label: 'xAI API Key', description: 'xAI Grok models.' },
  },
};

/** Models that stand apart, as if they had a provider of their own, though they answer with the key of another. */
const FAMILIES = {
  dalle: {
    name: 'DALL·E',
    color: 'var(--accent-text)',
    models: /dall-e/,
    imageModels: /./,
    builtIn: { 'gpt-image-1': 'GPT Image 1 (Newest)', 'dall-e-3': 'DALL-E 3', 'dall-e-2': 'DALL-E 2' },
  },
  sora: { name: 'Sora', videoModels: /./ },
  veo: { name: 'Veo', videoModels: /./ },
};

/**
 * A Map finds nothing under a name such as 'constructor', where a plain object would return an
 * inherited member. Families come after the providers, and getProviderForModel relies on that
 * order when it takes the last matching pattern.
 */
const SOURCES = new Map<string, ModelSource>(Object.entries({ ...PROVIDERS, ...FAMILIES }));

export const findProvider = (name: string): ModelSource | undefined => SOURCES.get(name);

/**
 * An unknown name is shown with a capital: 'foo' becomes 'Foo'.
 */
export const getProviderLabel = (name: string): string =>
  findProvider(name)?.name ?? name.charAt(0).toUpperCase() + name.slice(1);

type Name = string | null | undefined;

/**
 * False for a missing name, an unknown provider or one without a pattern. The patterns have no `g`
 * flag, so repeated tests do not influence each other.
 */
export const isImageModel = (provider: Name, model: Name): boolean =>
  Boolean(provider && model && findProvider(provider)?.imageModels?.test(model));

export const isVideoModel = (provider: Name, model: Name): boolean =>
  Boolean(provider && model && findProvider(provider)?.videoModels?.test(model));

export function getProviderForModel(model: Name): string | null {
  if (!model) return null;
  const id = model.trim().toLowerCase();
  // Has to come before the patterns: 'anthropic/claude-3.5-sonnet' would otherwise go to claude.
  // OpenRouter has no pattern of its own, so the slash is what identifies its models.
  if (id.includes('/') && !id.startsWith('models/')) return 'openrouter';
  const sources = [...SOURCES];
  // Built-in ids are compared exactly and win over patterns: 'gpt-image-1' belongs to dalle,
  // though it also matches /gpt-/ of openai. An id in other case or with spaces around it can
  // still match a pattern, which sees the cleaned text.
  const provider =
    sources.find(([, { builtIn = {} }]) => Object.hasOwn(builtIn, model)) ??
    // The later ones are the narrower: a model of OpenAI Codex is named like one of OpenAI.
    sources.findLast(([, { models }]) => models?.test(id));
  if (!provider) logger.warn('[Frontend Models]', `Could not determine provider for model: ${model}`);
  // The key of the entry, such as 'openai-codex', not its display name.
  return provider?.[0] ?? null;
}
