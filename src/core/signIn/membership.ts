import { BackendClient } from '../backend/BackendClient';
import { config, resolveApiBaseUrl } from '../config';

/** Where the membership call goes: the configured API address, else the server this client talks to. */
export function getSignInApiBaseUrl(): string {
  return (config.apiUrl || resolveApiBaseUrl()).replace(/\/+$/, '');
}

/** Makes sure that the account may use this app; throws an error with a sentence for the user when it may not. */
export async function ensureMembership(accessToken: string | null | undefined): Promise<unknown> {
  if (!accessToken) return { ok: false, skipped: true };
  const response = await fetch(`${getSignInApiBaseUrl()}/auth/ensure-membership`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${accessToken}`, 'Content-Type': 'application/json' },
  });
  const body: unknown = await response.json().catch(() => ({}));
  if (response.ok) return body;
  const reason = typeof body === 'object' && body !== null && 'error' in body ? body.error : null;
  throw new Error(typeof reason === 'string' && reason ? reason : 'Unable to provision TalvoMindra access.');
}

export async function ensureMembershipForSession(): Promise<void> {
  const { data, error } = await BackendClient.auth.getSession();
  if (error) throw error;
  const token = data.session?.access_token;
  if (token) await ensureMembership(token);
}
