import { generateVAPIDKeys } from 'web-push';
import type { ServerContext } from '../../context';
import { lock } from '../../database/database';

const PURPOSE = 'push-key';

/**
 * The server's key pair for web push, made once for each server secret. Devices are subscribed to one pair, so the pairs
 * of other secrets are kept: a process that is started with the wrong one must not cut off every device.
 */
export function ensurePushKeys({
  database,
  secrets,
  log,
}: ServerContext): Promise<{ publicKey: string; privateKey: string }> {
  return database.asService(async (sql) => {
    await lock(sql, PURPOSE);
    const stored = await sql.query<{ public_key: string; private_key: string }>('select * from talvo_mindra.push_keys');
    for (const { public_key: publicKey, private_key } of stored) {
      const privateKey = secrets.decrypt(PURPOSE, private_key);
      if (privateKey) return { publicKey, privateKey };
    }
    if (stored.length > 0) {
      log.warn(
        'The secret (SERVER_SECRET, or token-secret in the data folder) differs from the one last used with this database. Sign-ins and stored keys made with that one do not work here, and all processes need the same.',
      );
    }
    const keys = generateVAPIDKeys();
    await sql.query('insert into talvo_mindra.push_keys (public_key, private_key) values ($1, $2)', [
      keys.publicKey,
      secrets.encrypt(PURPOSE, keys.privateKey),
    ]);
    return keys;
  });
}
