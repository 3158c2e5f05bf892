import { type AiProvider, isAiProvider, normalizeProvider } from '../shared/aiProviders';
import type { ModelOption } from './models';

/** A build-time setting as text; absent and empty are the same. */
function setting(value: unknown, fallback = ''): string {
  return typeof value === 'string' && value.trim() !== '' ? value : fallback;
}

function positiveNumber(value: unknown, fallback: number): number {
  const number = Number(setting(value));
  return Number.isFinite(number) && number > 0 ? number : fallback;
}

/** Settings given to the build as `VITE_<NAME>`. */
const env = import.meta.env;

const pageOrigin = typeof window === 'undefined' ? '' : window.location.origin;

/** Without settings the client talks to the server that its page came from. */
export const config = {
  apiBaseUrl: setting(env.VITE_API_BASE_URL),
  apiUrl: setting(env.VITE_API_URL),
  siteUrl: setting(env.VITE_SITE_URL),
  backendUrl: setting(env.VITE_BACKEND_URL, /^https?:/.test(pageOrigin) ? pageOrigin : 'http://localhost:5024'),
  backendPublicKey: setting(env.VITE_BACKEND_PUBLIC_KEY, 'local-workspace'),
  backendAppSchema: setting(env.VITE_BACKEND_APP_SCHEMA, 'talvo_mindra'),
  backendAndroidRedirectUri: setting(env.VITE_BACKEND_ANDROID_REDIRECT_URI, 'com.orrinwell.talvomindra://login'),
  backendDesktopRedirectUri: setting(env.VITE_BACKEND_DESKTOP_REDIRECT_URI, 'talvomindra://login'),
  backendDesktopCallbackUrl: setting(env.VITE_BACKEND_DESKTOP_CALLBACK_URL).trim(),
  /** The name that the hosted backend uses for itself in its error texts. */
  backendProductName: setting(env.VITE_BACKEND_PRODUCT_NAME),
  authMirrorTimeoutMs: positiveNumber(env.VITE_AUTH_MIRROR_TIMEOUT_MS, 1000),
  reminderPollIntervalMs: positiveNumber(env.VITE_REMINDER_POLL_INTERVAL_MS, 30_000),
  reminderAutoRequestPermission: env.VITE_REMINDER_AUTO_REQUEST_PERMISSION !== '0',
  errorReportingUrl: setting(env.VITE_ERROR_REPORTING_URL),
  errorReportingTraceSampleRate: traceSampleRate(env.VITE_ERROR_REPORTING_TRACE_SAMPLE_RATE),
  /** Where covers are searched for. */
  openverseUrl: setting(env.VITE_OPENVERSE_URL, 'https://api.openverse.org'),
  appVersion: setting(env.VITE_APP_VERSION) || null,
  sourceCommit: setting(env.VITE_SOURCE_COMMIT),
  /** Where a deployment lives; see `deployment.ts` for what follows from them. */
  productionWebOrigin: setting(env.VITE_PRODUCTION_WEB_ORIGIN),
  productionApiUrl: setting(env.VITE_PRODUCTION_API_URL),
  publicSiteUrl: setting(env.VITE_PUBLIC_SITE_URL),
  /** Help and support. An entry that has no address is not offered. */
  helpCenterUrl: setting(env.VITE_HELP_CENTER_URL),
  supportChatBaseUrl: setting(env.VITE_SUPPORT_CHAT_BASE_URL).replace(/\/+$/, ''),
  supportChatWebsiteToken: setting(env.VITE_SUPPORT_CHAT_WEBSITE_TOKEN),
  accountDeletionUrl: setting(env.VITE_ACCOUNT_DELETION_URL),
  /** What search engines read about the product; without real figures it shows no rating. */
  makerName: setting(env.VITE_MAKER_NAME),
  makerUrl: setting(env.VITE_MAKER_URL),
  ratingValue: setting(env.VITE_RATING_VALUE),
  ratingCount: setting(env.VITE_RATING_COUNT),
} as const;

/** Offer the support chat only when this holds. */
export const isSupportChatConfigured = () => Boolean(config.supportChatBaseUrl && config.supportChatWebsiteToken);

/** The share of page loads that are traced: at most one in twenty. */
export function traceSampleRate(value: unknown): number {
  const rate = value === undefined || value === null ? Number.NaN : Number(value);
  return Number.isFinite(rate) ? Math.min(0.05, Math.max(0, rate)) : 0.02;
}

/** What a new user starts with where a deployment names only the provider. */
const DEFAULT_MODELS: Readonly<Record<AiProvider, string>> = {
  openrouter: 'openrouter/auto',
  openai: 'gpt-4o-mini',
  'openai-codex': 'gpt-5.5',
  claude: 'claude-3-5-sonnet-20240620',
  gemini: 'gemini-2.0-flash',
  mistral: 'mistral-small-latest',
  groq: 'llama-3.1-8b-instant',
  xai: 'grok-beta',
};

/** The provider and model that a new user starts with, from the settings as they were written. */
export function resolveDefaultAi(provider: string, model: string): { provider: string; model: string } {
  const id = normalizeProvider(provider) || 'openrouter';
  const known = isAiProvider(id) ? DEFAULT_MODELS[id] : 'anthropic/claude-3.5-sonnet';
  return { provider: id, model: model.trim() || known };
}

const defaultAi = resolveDefaultAi(setting(env.VITE_AI_DEFAULT_PROVIDER), setting(env.VITE_AI_DEFAULT_MODEL));

export const DEFAULT_AI_PROVIDER = defaultAi.provider;
export const DEFAULT_AI_MODEL = defaultAi.model;

export const DEFAULT_QUICK_TASK_PROVIDER = 'openai-codex';
export const DEFAULT_QUICK_TASK_MODEL = 'gpt-5.5';
export const QUICK_TASK_PROVIDERS = ['openai-codex', 'openai', 'openrouter'] as const;
export const QUICK_TASK_MODEL_OPTIONS: readonly ModelOption[] = [
  {
    id: 'openai-codex-gpt-5.5',
    value: 'gpt-5.5',
    label: 'GPT-5.5',
    provider: 'openai-codex',
    providerName: 'openai-codex',
    type: 'text',
  },
];

/** Addresses that decide where the REST API is. */
export interface ApiAddresses {
  pageOrigin: string;
  configured: readonly string[];
  productionWebOrigin: string;
  productionApiUrl: string;
}

const DEVELOPMENT_PORTS = ['3024', '3324'];
const API_PORT = '5024';
const LOCAL_HOSTS = ['localhost', '127.0.0.1'];
const LOCAL_API = `http://localhost:${API_PORT}`;

const withoutSlash = (address: string) => address.replace(/\/$/, '');

function mapOriginToApiBase(address: string, { productionWebOrigin, productionApiUrl }: ApiAddresses): string {
  if (!URL.canParse(address)) return '';
  const url = new URL(address);
  const productionApi = URL.canParse(productionApiUrl) ? new URL(productionApiUrl) : null;
  if (productionApi && URL.canParse(productionWebOrigin) && url.host === new URL(productionWebOrigin).host) {
    return `${url.protocol}//${productionApi.host}`;
  }
  if (url.origin === 'https://localhost' && productionApi) return productionApi.origin;
  if (LOCAL_HOSTS.includes(url.hostname) && DEVELOPMENT_PORTS.includes(url.port)) {
    return `${url.protocol}//${url.hostname}:${API_PORT}`;
  }
  return url.origin;
}

/** The REST API's origin for these addresses, without a trailing slash and without `/api`. */
export function findApiBase(addresses: ApiAddresses): string {
  const page = withoutSlash(addresses.pageOrigin);
  const configured = addresses.configured.map((address) => withoutSlash(address).replace(/\/api$/, '')).filter(Boolean);
  if (page === 'https://localhost') {
    // A page of the mobile shell: an address on this machine would be the phone itself.
    const reachable = configured.find(
      (address) => !URL.canParse(address) || !LOCAL_HOSTS.includes(new URL(address).hostname),
    );
    const base = reachable && mapOriginToApiBase(reachable, addresses);
    return base || withoutSlash(addresses.productionApiUrl) || LOCAL_API;
  }
  const first = configured[0] ?? (/^https?:/.test(page) ? page : '');
  return (first && mapOriginToApiBase(first, addresses)) || LOCAL_API;
}

export function resolveApiBaseUrl(): string {
  return findApiBase({
    pageOrigin,
    configured: [config.apiBaseUrl, config.apiUrl],
    productionWebOrigin: config.productionWebOrigin,
    productionApiUrl: config.productionApiUrl,
  });
}

const getApiRoot = () => `${resolveApiBaseUrl()}/api`;

/** The full address of a REST path such as `/v1/pages`. */
export function buildApiUrl(path: string): string {
  return `${getApiRoot()}${path.startsWith('/') ? '' : '/'}${path}`;
}
