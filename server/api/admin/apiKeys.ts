import { Hono } from 'hono';
import type { ApiKeyRecord } from '../../../src/shared/apiKeys';
import { nonEmptyText } from '../../../src/shared/json';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { generateApiKey, hashApiKey } from '../authenticate';
import { type ApiEnv, ApiFailure, readBody } from '../frame';

const MAX_NAME_LENGTH = 100;

function readName({ name }: Record<string, unknown>): string {
  const trimmed = typeof name === 'string' ? name.trim() : '';
  if (!trimmed) throw new ApiFailure(400, 'Give the key a name.', 'invalid_name');
  if (trimmed.length > MAX_NAME_LENGTH) {
    throw new ApiFailure(400, `A key's name can have at most ${MAX_NAME_LENGTH} characters.`, 'invalid_name');
  }
  return trimmed;
}

const listKeys = (sql: Sql) =>
  sql.query<ApiKeyRecord>(
    `select id, name, prefix, last_four as "lastFour",
       case when revoked_at is null then 'active' else 'revoked' end as status,
       to_json(created_at) as "createdAt", to_json(last_used_at) as "lastUsedAt", to_json(revoked_at) as "revokedAt"
     from talvo_mindra.api_keys order by revoked_at is not null, created_at desc, id`,
  );

/** The caller's keys for this API. Every reply holds the whole list. */
export function apiKeys({ database, now }: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  const changeKey = (statement: string, params: unknown[]) => async (sql: Sql) => {
    const changed = await sql.query(`${statement} returning id`, params);
    if (changed.length === 0) throw new ApiFailure(404, 'There is no such API key.', 'not_found');
    return { apiKeys: await listKeys(sql) };
  };

  const onRepeat = async (sql: Sql) => ({ apiKeys: await listKeys(sql) });

  api.get('/v1/api-keys', async (c) => c.json({ apiKeys: await database.asUser(c.get('caller'), listKeys) }));

  api.post('/v1/api-keys', async (c) => {
    const body = await readBody(c);
    const key = generateApiKey();
    // Nobody has seen the first key of a request that is sent again because its reply got lost.
    const create = changeKey(
      `insert into talvo_mindra.api_keys (id, name, key_hash, prefix, last_four)
       values (coalesce($1, gen_random_uuid()::text), $2, $3, $4, $5)
       on conflict (id) do update set key_hash = excluded.key_hash, prefix = excluded.prefix, last_four = excluded.last_four
       where api_keys.last_used_at is null and api_keys.revoked_at is null`,
      [nonEmptyText(body.request_id), readName(body), hashApiKey(key), key.slice(0, 8), key.slice(-4)],
    );
    return c.json({ ...(await database.asUser(c.get('caller'), create)), key }, 201);
  });

  api.patch('/v1/api-keys/:id', async (c) => {
    const params = [c.req.param('id'), readName(await readBody(c))];
    const rename = changeKey('update talvo_mindra.api_keys set name = $2 where id = $1', params);
    return c.json(await database.asUser(c.get('caller'), rename, { onRepeat }));
  });

  api.delete('/v1/api-keys/:id', async (c) => {
    const params = [c.req.param('id'), now().toISOString()];
    const revoke = changeKey(
      'update talvo_mindra.api_keys set revoked_at = coalesce(revoked_at, $2) where id = $1',
      params,
    );
    return c.json(await database.asUser(c.get('caller'), revoke));
  });

  return api;
}
