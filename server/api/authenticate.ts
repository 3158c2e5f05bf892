import { createHash, randomBytes } from 'node:crypto';
import type { ServerContext } from '../context';
import type { Caller } from '../database/database';

const KEY_PREFIX = 'tmk_';

/** What only a signed-in person may do: a key that leaked must not be able to outlive its revocation or spread. */
const CLOSED_TO_KEYS =
  /^(\/api)?\/(admin|auth|v1\/(api-keys|ai\/(logs|providers|provider-credentials)|notification-devices))(\/|$)/;

export const isClosedToApiKeys = (path: string) => CLOSED_TO_KEYS.test(path);

export const generateApiKey = () => KEY_PREFIX + randomBytes(32).toString('base64url');

/** A key is 256 random bits, so a fast hash is enough to make the stored form useless. */
export const hashApiKey = (key: string) => createHash('sha256').update(key).digest('hex');

async function callerOfApiKey({ database, now }: ServerContext, key: string): Promise<Caller | null> {
  // The last use is noted by the minute, so that a busy script does not write with every request.
  const [found] = await database.asService((sql) =>
    sql.query<{ id: string; user_id: string; email: string }>(
      `with found as (
         select k.id, k.user_id, u.email from talvo_mindra.api_keys k join auth.users u on u.id = k.user_id
         where k.key_hash = $1 and k.revoked_at is null
       ), noted as (
         update talvo_mindra.api_keys set last_used_at = $2::timestamptz
         where id in (select id from found) and (last_used_at is null or last_used_at < $2::timestamptz - interval '1 minute')
       )
       select * from found`,
      [hashApiKey(key), now().toISOString()],
    ),
  );
  return found ? { userId: found.user_id, email: found.email, accessToken: key, apiKeyId: found.id } : null;
}

/** The caller behind a bearer token of the REST API: a session's access token, or an API key. */
export function authenticate(context: ServerContext, token: string): Promise<Caller | null> {
  return token.startsWith(KEY_PREFIX) ? callerOfApiKey(context, token) : context.sessions.callerOf(token);
}
