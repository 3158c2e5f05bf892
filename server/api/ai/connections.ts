/*
 * Finds out which services a caller has credentials for and builds what is needed to call one:
 * address, key, headers and fetch function. Most of it comes from the stored credential and the
 * server's settings. For ChatGPT, connecting may also renew the access token first, so it can take
 * a request to the sign-in service.
 */
import { AI_PROVIDERS } from '../../../src/shared/aiProviders';
import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';
import { freshAccessToken } from './chatGptTokens';
import { listCredentials, readCredential } from './credentialStore';
import { missingCredential } from './providerFailures';
import { providerFetch } from './providerFetch';
import { type Connection, type ProviderId, SERVICES, type ServiceId, urlSettingOf } from './providers';

export async function hasCredential(context: ServerContext, caller: Caller, service: ServiceId): Promise<boolean> {
  return (await listCredentials(context, caller)).some(({ provider }) => provider === service);
}

/** The wanted provider, or another one when the caller has a key for that and none for the wanted one. */
export async function providerWithKey(context: ServerContext, caller: Caller, wanted: ProviderId): Promise<ProviderId> {
  const stored = new Set(Array.from(await listCredentials(context, caller), ({ provider }) => provider));
  // With no key at all, the wanted provider is returned, so a later connect names that one as
  // missing.
  return stored.has(wanted) ? wanted : (AI_PROVIDERS.find((id) => stored.has(id)) ?? wanted);
}

/** A service's address with the caller's own key; refuses when they have none. */
export async function connect(context: ServerContext, caller: Caller, service: ServiceId): Promise<Connection> {
  const credential = await readCredential(context, caller.userId, service);
  if (!credential) throw missingCredential(service);
  // A blank setting counts as unset and leaves the public address in use.
  const customUrl = context.settings[urlSettingOf(service)]?.trim().replace(/\/+$/, '');
  const address = {
    baseURL: customUrl || SERVICES[service].publicUrl,
    isCustom: Boolean(customUrl),
    fetch: providerFetch,
  };
  // Elsewhere the secret is the key itself. For ChatGPT it is JSON with two tokens, which must go
  // through freshAccessToken.
  if (service !== 'openai-codex') return { ...address, apiKey: credential.secret, headers: {} };
  return {
    ...address,
    apiKey: await freshAccessToken(context, caller.userId, credential),
    headers: credential.accountId ? { 'chatgpt-account-id': credential.accountId } : {},
  };
}
