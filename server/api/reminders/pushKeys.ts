import { generateVAPIDKeys } from 'web-push';
import type { ServerContext } from '../../context';
import { lock } from '../../database/database';

const PURPOSE = 'push-key';

/** The server's key pair for web push. It is made once, and again only when the server's secret no longer opens it. */
export function ensurePushKeys({
  database,
  secrets,
  log,
}: ServerContext): Promise<{ publicKey: string; privateKey: string }> {
  return database.asService(async (sql) => {
    await lock(sql, PURPOSE);
    const [stored] = await sql.query<{ public_key: string; private_key: string }>(
      'select * from talvo_mindra.push_keys',
    );
    const privateKey = stored && secrets.decrypt(PURPOSE, stored.private_key);
    if (stored && privateKey) return { publicKey: stored.public_key, privateKey };
    if (stored) {
      log.warn(
        'The secret (SERVER_SECRET, or token-secret in the data folder) differs from the one last used with this database. Sign-ins and stored keys made with that one do not work here, and all processes need the same.',
      );
    }
    const keys = generateVAPIDKeys();
    await sql.query(
      `insert into talvo_mindra.push_keys (public_key, private_key) values ($1, $2)
       on conflict (only_row) do update set public_key = excluded.public_key, private_key = excluded.private_key`,
      [keys.publicKey, secrets.encrypt(PURPOSE, keys.privateKey)],
    );
    return keys;
  });
}
