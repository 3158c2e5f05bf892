import { ApiError, type ApiFetchOptions, apiFetch } from '../../core/backend/apiRequest';
import { AI_PROVIDERS } from '../../shared/aiProviders';
import { asRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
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

export const PROVIDER_CREDENTIAL_OPTIONS: readonly CredentialOption[] = [
  ...AI_PROVIDERS.map((id) => ({ id, ...PROVIDERS[id].credential })),
  { id: 'elevenlabs', label: 'ElevenLabs API Key', description: 'Advanced text-to-speech voices.' },
];

async function raiseProviderCredentialError(reply: Response, fallback: string, context: string): Promise<never> {
  const { status } = reply;
  const body = asRecord(await reply.json().catch(() => null));
  const said = body.message || body.error || fallback;
  const message = typeof said === 'string' ? said : JSON.stringify(said);
  const { details = null } = body;
  const code = nonEmptyText(body.code) ?? nonEmptyText(asRecord(details).code);
  logger.error('[ProviderCredentials] request failed', { context, status, code, message, details });
  throw new ApiError(message, status, code, body);
}

async function providerCredentialFetch<Reply>(
  path: string,
  { fallback, context, ...options }: ApiFetchOptions & { fallback: string; context: string },
): Promise<Reply> {
  const reply = await apiFetch(`/v1/ai/provider-credentials${path}`, {
    credentials: 'same-origin',
    noSessionMessage: 'Authentication required',
    retryAfterRefresh: true,
    ...options,
  });
  return reply.ok ? reply.json() : raiseProviderCredentialError(reply, fallback, context);
}

export interface CredentialList {
  credentials?: ProviderCredential[];
  /** Why this server offers no ChatGPT sign-in. */
  chatGptUnavailable?: string | null;
}

export const loadProviderCredentials = () =>
  providerCredentialFetch<CredentialList>('', { fallback: 'Failed to load provider credentials', context: 'Load' });

export const saveProviderCredential = ({ id, label }: CredentialOption, credential: string) =>
  providerCredentialFetch<ProviderCredential>(`/${id}`, {
    method: 'PUT',
    body: { authType: 'api_key', credential, metadata: { label, source: 'settings' } },
    fallback: 'Failed to save provider credential',
    context: 'Save',
  });

export const deleteProviderCredential = (provider: string) =>
  providerCredentialFetch<unknown>(`/${provider}`, {
    method: 'DELETE',
    fallback: 'Failed to delete provider credential',
    context: 'Delete',
  });

export const startCodexOAuth = () =>
  providerCredentialFetch<{ authorizationUrl: string; redirectMode: string; redirectUri?: string }>(
    `/${CHATGPT}/oauth/start`,
    {
      method: 'POST',
      body: {},
      // The reply sets the cookie that binds the sign-in to this browser.
      credentials: 'include',
      fallback: 'Failed to start OpenAI Codex OAuth',
      context: 'OpenAI Codex OAuth start',
    },
  );

export const completeCodexOAuth = (body: { callbackUrl: string; redirectUri: string }) =>
  providerCredentialFetch<ProviderCredential>(`/${CHATGPT}/oauth/complete`, {
    method: 'POST',
    body,
    fallback: 'Failed to complete OpenAI Codex OAuth',
    context: 'OpenAI Codex OAuth complete',
  });

export interface CodexDeviceLogin {
  loginId: string;
  userCode: string;
  verificationUrl: string;
  expiresAt: string;
  pollIntervalSeconds: number;
}

interface DeviceReplies {
  start: CodexDeviceLogin;
  poll: { status: string; pollIntervalSeconds?: number };
  cancel: unknown;
}

export const codexDeviceSignInRequest = <Step extends keyof DeviceReplies>(step: Step, loginId?: string) =>
  providerCredentialFetch<DeviceReplies[Step]>(`/${CHATGPT}/oauth/device/${step}`, {
    method: 'POST',
    body: { loginId },
    fallback: 'ChatGPT sign-in failed. Please try again.',
    context: `OpenAI Codex device ${step}`,
  });
