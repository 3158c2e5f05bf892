/*
 * Sends the requests that list, create, rename and revoke API keys. All go through apiKeyRequest,
 * which brings the replies into one shape, and those that change something are also wrapped in
 * makeOnce.
 */
import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import { makeOnce } from '../../data/autosave/reconnect';
import type { ApiKeyRecord } from '../../shared/apiKeys';

export interface ApiKeysReply {
  /** All of the user's keys after the operation. */
  apiKeys: ApiKeyRecord[];
  /** The new key in full, this once. */
  key?: string;
}

async function apiKeyRequest(id: string | null, options: ApiRequestOptions): Promise<ApiKeysReply> {
  // The id is encoded, so a slash or question mark in it cannot change the path.
  const path = id === null ? '/v1/api-keys' : `/v1/api-keys/${encodeURIComponent(id)}`;
  const reply = await apiRequest<Partial<ApiKeysReply> | null>(path, {
    ...options,
  });
  // A null reply or one without a list gives an empty array, so callers can use apiKeys without a
  // check.
  return { apiKeys: reply?.apiKeys ?? [], key: reply?.key };
}

export const listApiKeys = () => apiKeyRequest(null, { fallbackMessage: 'Failed to load API keys' });

export const createApiKey = (name: string) =>
  makeOnce((change) => {
    // The body repeats the name of the change as request_id. Renaming and revoking name their key
    // in the path.
    const body = { name, request_id: change.name };
    return apiKeyRequest(null, { method: 'POST', body, change, fallbackMessage: 'Failed to create API key' });
  });

export const renameApiKey = (id: string, name: string) =>
  makeOnce((change) =>
    apiKeyRequest(id, { method: 'PATCH', body: { name }, change, fallbackMessage: 'Failed to rename API key' }),
  );

export const revokeApiKey = (id: string) =>
  makeOnce((change) => apiKeyRequest(id, { method: 'DELETE', change, fallbackMessage: 'Failed to revoke API key' }));
