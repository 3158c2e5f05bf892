import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { endSessions } from './openSessions';

/**
 * Leaves an account to whoever has just proven that its address is theirs: ends all that opens it, or carries something
 * out of it. Runs in the transaction that changes the password, as a crash in between would leave the other in. The
 * sessions go first, so that nothing new can be made in them meanwhile.
 */
export async function endAccess(context: ServerContext, sql: Sql, userId: string, keep: string | null): Promise<void> {
  await endSessions(context, sql, userId, keep);
  await sql.query('delete from auth.codes where user_id = $1', [userId]);
  await sql.query('delete from auth.known_devices where user_id = $1', [userId]);
  await sql.query('update talvo_mindra.api_keys set revoked_at = $2 where user_id = $1 and revoked_at is null', [
    userId,
    context.now(),
  ]);
  // Devices that were registered long ago name no session.
  await sql.query(
    'delete from talvo_mindra.notification_devices where user_id = $1 and (session_id = $2) is not true',
    [userId, keep],
  );
  // Who owns the key of an AI provider can read there what was sent with it.
  for (const table of ['chatgpt_logins', 'provider_credentials', 'user_api_keys']) {
    await sql.query(`delete from talvo_mindra.${table} where user_id = $1`, [userId]);
  }
}
