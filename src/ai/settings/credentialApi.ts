import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';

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
  { id: 'openai', label: 'OpenAI API Key', description: 'OpenAI platform API billing and models.' },
  {
    id: CHATGPT,
    label: 'ChatGPT Sign-in for Codex',
    description:
      'Use ChatGPT/Codex sign-in for the separate OpenAI Codex provider. This does not share the OpenAI API key above.',
  },
  { id: 'claude', label: 'Anthropic Claude API Key', description: 'Claude API billing and models.' },
  { id: 'gemini', label: 'Google Gemini API Key', description: 'Gemini and Veo models.' },
  { id: 'mistral', label: 'Mistral API Key', description: 'Mistral AI models.' },
  { id: 'openrouter', label: 'OpenRouter API Key', description: 'OpenRouter model routing.' },
  { id: 'groq', label: 'Groq API Key', description: 'Groq fast inference models.' },
  { id: 'xai', label: 'xAI API Key', description: 'xAI Grok models.' },
  { id: 'elevenlabs', label: 'ElevenLabs API Key', description: 'Advanced text-to-speech voices.' },
];

function providerCredentialFetch<Reply>(path: string, fallbackMessage: string, options: ApiRequestOptions = {}) {
  return apiRequest<Reply>(`/v1/ai/provider-credentials${path}`, {
    noSessionMessage: 'Authentication required',
    retryAfterRefresh: true,
    errorKeys: ['message', 'error'],
    fallbackMessage,
    ...options,
  });
}

export interface CredentialList {
  credentials?: ProviderCredential[];
  /** Why this server offers no ChatGPT sign-in. */
  chatGptUnavailable?: string | null;
}

export const loadProviderCredentials = () =>
  providerCredentialFetch<CredentialList>('', 'Failed to load provider credentials');

export const saveProviderCredential = ({ id, label }: CredentialOption, credential: string) =>
  providerCredentialFetch<ProviderCredential>(`/${id}`, 'Failed to save provider credential', {
    method: 'PUT',
    body: { authType: 'api_key', credential, metadata: { label, source: 'settings' } },
  });

export const deleteProviderCredential = (provider: string) =>
  providerCredentialFetch<unknown>(`/${provider}`, 'Failed to delete provider credential', { method: 'DELETE' });

const signInRequest = <Reply>(path: string, fallbackMessage: string, body: object) =>
  providerCredentialFetch<Reply>(`/${CHATGPT}/oauth/${path}`, fallbackMessage, { method: 'POST', body });

export const startCodexOAuth = () =>
  signInRequest<{ authorizationUrl: string; redirectMode: string; redirectUri?: string }>(
    'start',
    'Failed to start OpenAI Codex OAuth',
    {},
  );

export const completeCodexOAuth = (body: { callbackUrl: string; redirectUri: string }) =>
  signInRequest<ProviderCredential>('complete', 'Failed to complete OpenAI Codex OAuth', body);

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
  signInRequest<DeviceReplies[Step]>(`device/${step}`, 'ChatGPT sign-in failed. Please try again.', { loginId });
