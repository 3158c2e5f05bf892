/*
 * Turns the server's provider-credential endpoints into typed functions. Each call passes through
 * one private helper, which puts the common path in front and names the request in the log, while
 * the caller supplies the method, the body and the message to fall back on. Loading, saving and
 * deleting serve stored credentials by provider id. The browser and device sign-ins are bound to
 * the ChatGPT id and run in steps: a start whose reply has to be kept, then a step that hands part
 * of it back.
 */
import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import { logged } from '../../data/logged';
import { AI_PROVIDERS } from '../../shared/aiProviders';
import { PROVIDERS } from '../models/providers';

export interface ProviderCredential {
  provider: string;
  configured: boolean;
  masked?: string | null;
  accountId?: string | null;
}

export interface CredentialOption {
  id: string;
  label: string;
  description: string;
}

export const CHATGPT = 'openai-codex';

/**
 * The model providers come first, in the order of AI_PROVIDERS and with their texts from
 * PROVIDERS. ElevenLabs is written out here and so stands last.
 */
export const PROVIDER_CREDENTIAL_OPTIONS: readonly CredentialOption[] = [
  ...AI_PROVIDERS.map((id) => ({ id, ...PROVIDERS[id].credential })),
  { id: 'elevenlabs', label: 'ElevenLabs API Key', description: 'Advanced text-to-speech voices.' },
];

/** `doing` names the request in the log. */
function providerCredentialFetch<Reply>(path: string, doing: string, options: ApiRequestOptions): Promise<Reply> {
  // The path is appended as it is, so it must be empty or begin with a slash: '/elevenlabs' gives
  // /v1/ai/provider-credentials/elevenlabs.
  return logged(`[ProviderCredentials] ${doing} failed:`, () =>
    apiRequest<Reply>(`/v1/ai/provider-credentials${path}`, options),
  );
}

export interface CredentialList {
  credentials?: ProviderCredential[];
  /** Why this server offers no ChatGPT sign-in. */
  chatGptUnavailable?: string | null;
}

export const loadProviderCredentials = () =>
  providerCredentialFetch<CredentialList>('', 'Load', { fallbackMessage: 'Failed to load provider credentials' });

export const saveProviderCredential = ({ id, label }: CredentialOption, credential: string) =>
  providerCredentialFetch<ProviderCredential>(`/${id}`, 'Save', {
    method: 'PUT',
    body: { authType: 'api_key', credential, metadata: { label, source: 'settings' } },
    fallbackMessage: 'Failed to save provider credential',
  });

export const deleteProviderCredential = (provider: string) =>
  providerCredentialFetch<unknown>(`/${provider}`, 'Delete', {
    method: 'DELETE',
    fallbackMessage: 'Failed to delete provider credential',
  });

export const startCodexOAuth = () =>
  providerCredentialFetch<{ authorizationUrl: string; redirectMode: string; redirectUri?: string }>(
    `/${CHATGPT}/oauth/start`,
    'OpenAI Codex OAuth start',
    { method: 'POST', body: {}, fallbackMessage: 'Failed to start OpenAI Codex OAuth' },
  );

/**
 * The redirectUri has to be the one that belongs to the start, so the caller keeps it between the
 * two requests.
 */
export const completeCodexOAuth = (body: { callbackUrl: string; redirectUri: string }) =>
  providerCredentialFetch<ProviderCredential>(`/${CHATGPT}/oauth/complete`, 'OpenAI Codex OAuth complete', {
    method: 'POST',
    body,
    fallbackMessage: 'Failed to complete OpenAI Codex OAuth',
  });

export interface CodexDeviceLogin {
  loginId: string;
  userCode: string;
  verificationUrl: string;
  pollIntervalSeconds: number;
}

/**
 * The key is at once the last part of the path, a word in the log text and the choice of reply
 * type, so a new step needs only an entry here.
 */
interface DeviceReplies {
  start: CodexDeviceLogin;
  poll: { status: string; pollIntervalSeconds?: number };
  cancel: unknown;
}

/**
 * Only start goes without a loginId, because its reply is what brings one.
 */
export const codexDeviceSignInRequest = <Step extends keyof DeviceReplies>(step: Step, loginId?: string) =>
  providerCredentialFetch<DeviceReplies[Step]>(`/${CHATGPT}/oauth/device/${step}`, `OpenAI Codex device ${step}`, {
    method: 'POST',
    body: { loginId },
    fallbackMessage: 'ChatGPT sign-in failed. Please try again.',
  });
