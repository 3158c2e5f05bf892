import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { ApiFailure } from '../frame';
import { SERVICES, type ServiceId } from './providers';

/** What a client may know of a stored credential. */
export interface CredentialSummary {
  provider: string;
  configured: true;
  masked: string | null;
  accountId: string | null;
}

export interface Credential {
  secret: string;
  accountId: string | null;
  expiresAt: Date | null;
}

const SUMMARY = 'provider, true as configured, masked, account_id as "accountId"';

/** A short key would be mostly given away by its last characters. */
const mask = (key: string) => (key.length >= 16 ? `••••${key.slice(-4)}` : '••••');

/** Ties an encrypted value to its row, so that it is useless when copied into another. */
const purposeOf = (userId: string, service: ServiceId) => `provider-credential:${userId}:${service}`;

export function listCredentials({ database }: ServerContext, caller: Caller): Promise<CredentialSummary[]> {
  return database.asUser(caller, (sql) =>
    sql.query<CredentialSummary>(`select ${SUMMARY} from talvo_mindra.provider_credentials order by provider`),
  );
}

export async function deleteCredential({ database }: ServerContext, caller: Caller, service: ServiceId): Promise<void> {
  await database.asUser(caller, (sql) =>
    sql.query('delete from talvo_mindra.provider_credentials where provider = $1', [service]),
  );
}

// Users have no right to the secret's column, not even in their own rows, so the functions below act as the service.

/** `check` refuses to store it when the account has changed hands since the request began. */
export async function saveCredential(
  context: ServerContext,
  userId: string,
  service: ServiceId,
  { secret, accountId, expiresAt }: Credential,
  check: (sql: Sql) => Promise<void>,
): Promise<CredentialSummary | undefined> {
  const isKey = service !== 'openai-codex';
  const [saved] = await context.database.asService(async (sql) => {
    await check(sql);
    return sql.query<CredentialSummary>(
      `insert into talvo_mindra.provider_credentials
         (user_id, provider, auth_type, encrypted_credential, masked, account_id, expires_at)
       values ($1, $2, $3, $4, $5, $6, $7)
       on conflict (user_id, provider) do update set
         encrypted_credential = excluded.encrypted_credential, masked = excluded.masked,
         account_id = excluded.account_id, expires_at = excluded.expires_at, refreshing_until = null, updated_at = now()
       returning ${SUMMARY}`,
      [
        userId,
        service,
        isKey ? 'api_key' : 'openai_oauth',
        context.secrets.encrypt(purposeOf(userId, service), secret),
        isKey ? mask(secret) : null,
        accountId,
        expiresAt,
      ],
    );
  });
  return saved;
}

export async function readCredential(
  context: ServerContext,
  userId: string,
  service: ServiceId,
): Promise<Credential | null> {
  const [row] = await context.database.asService((sql) =>
    sql.query<{ encrypted_credential: string; account_id: string | null; expires_at: Date | string | null }>(
      `select encrypted_credential, account_id, expires_at from talvo_mindra.provider_credentials
       where user_id = $1 and provider = $2`,
      [userId, service],
    ),
  );
  if (!row) return null;
  const secret = context.secrets.decrypt(purposeOf(userId, service), row.encrypted_credential);
  if (secret === null) {
    const message = `Your ${SERVICES[service].name} credential can no longer be read. Save it again in AI Settings.`;
    throw new ApiFailure(400, message, 'unreadable_credential');
  }
  return { secret, accountId: row.account_id, expiresAt: row.expires_at === null ? null : new Date(row.expires_at) };
}

/** Whether this process may refresh a token. A refresh token works once, so only one process must send it. */
export async function claimRefresh(
  { database }: ServerContext,
  userId: string,
  service: ServiceId,
  expiresAt: Date,
): Promise<boolean> {
  const claimed = await database.asService((sql) =>
    sql.query(
      `update talvo_mindra.provider_credentials set refreshing_until = now() + interval '25 seconds'
       where user_id = $1 and provider = $2 and expires_at = $3 and (refreshing_until is null or refreshing_until < now())
       returning provider`,
      [userId, service, expiresAt],
    ),
  );
  return claimed.length > 0;
}

/** Ends a claim, with the new token or without. A credential that was removed or replaced meanwhile stays as it is. */
export async function finishRefresh(
  context: ServerContext,
  userId: string,
  service: ServiceId,
  renewed: Credential | null,
): Promise<void> {
  const encrypted = renewed && context.secrets.encrypt(purposeOf(userId, service), renewed.secret);
  await context.database.asService((sql) =>
    sql.query(
      `update talvo_mindra.provider_credentials set refreshing_until = null,
         encrypted_credential = coalesce($3, encrypted_credential), expires_at = coalesce($4, expires_at)
       where user_id = $1 and provider = $2 and refreshing_until is not null`,
      [userId, service, encrypted, renewed?.expiresAt ?? null],
    ),
  );
}
