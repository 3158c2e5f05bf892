import { createHash, randomBytes } from 'node:crypto';
import type { ServerContext } from '../context';
import { type Caller, DiskFullError, LOOK_UPS } from '../database/database';

const KEY_PREFIX = 'tmk_';

/** What only a signed-in person may do: a key that leaked must not be able to outlive its revocation or spread. */
const CLOSED_TO_KEYS =
  /^(\/api)?\/(admin|auth|v1\/(api-keys|ai\/(logs|providers|provider-credentials)|notification-devices))(\/|$)/;

export const isClosedToApiKeys = (path: string) => CLOSED_TO_KEYS.test(path);

export const isApiKey = (token: string) => token.startsWith(KEY_PREFIX);

export const generateApiKey = () => KEY_PREFIX + randomBytes(32).toString('base64url');

/** A key is 256 random bits, so a fast hash is enough to make the stored form useless. */
export const hashApiKey = (key: string) => createHash('sha256').update(key).digest('hex');

async function callerOfApiKey({ database, now }: ServerContext, key: string): Promise<Caller | null> {
  const hash = hashApiKey(key);
  const [found] = await database.asService(
    (sql) =>
      sql.query<{ id: string; user_id: string; email: string; is_noted: boolean }>(
        `select k.id, k.user_id, u.email, coalesce(k.last_used_at >= $2::timestamptz - interval '1 minute', false) as is_noted
       from talvo_mindra.api_keys k join auth.users u on u.id = k.user_id
       where k.key_hash = $1 and k.revoked_at is null`,
        [hash, now().toISOString()],
      ),
    LOOK_UPS,
  );
  // The last use is noted by the minute, so that a busy script does not write with every request.
  if (found && !found.is_noted) {
    const note = database.asService((sql) =>
      sql.query('update talvo_mindra.api_keys set last_used_at = $2::timestamptz where key_hash = $1', [
        hash,
        now().toISOString(),
      ]),
    );
    await note.catch((error: unknown) => {
      // Reading goes on while the disk is full.
      if (!(error instanceof DiskFullError)) throw error;
    });
  }
  return found ? { userId: found.user_id, email: found.email, accessToken: key, apiKeyId: found.id } : null;
}

/** The caller behind a bearer token of the REST API: a session's access token, or an API key. */
export function authenticate(context: ServerContext, token: string): Promise<Caller | null> {
  return isApiKey(token) ? callerOfApiKey(context, token) : context.sessions.callerOf(token);
}
