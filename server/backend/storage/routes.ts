import { type Context, Hono } from 'hono';
import type { ServerContext } from '../../context';
import { type Caller, DatabaseBusyError, isUnstorable } from '../../database/database';
import {
  findObject,
  findPublicObject,
  findSignedObject,
  listObjects,
  notFound,
  removeObjects,
  StorageFailure,
  saveObject,
  signObject,
} from './objects';
import { readUpload } from './readUpload';
import { sendObject } from './sendObject';

/** Files at `/storage/v1`: private ones for their owner or by a signed address, public ones for everybody. */
export function storageRoutes(context: ServerContext): Hono {
  const routes = new Hono();

  const failureFor = (error: unknown): StorageFailure | null => {
    if (error instanceof StorageFailure) return error;
    if (error instanceof DatabaseBusyError) return new StorageFailure(503, 'SlowDown', error.message);
    return isUnstorable(error)
      ? new StorageFailure(400, 'InvalidRequest', 'The request holds an invalid value.')
      : null;
  };

  routes.onError((error, c) => {
    const failure = failureFor(error);
    if (!failure) context.log.error(`${c.req.method} ${c.req.path} failed`, error);
    const { status, code, message } =
      failure ?? new StorageFailure(500, 'InternalError', 'Something went wrong on the server.');
    return c.json({ statusCode: String(status), error: code, message }, status);
  });

  const callerOf = (c: Context): Caller => {
    const token = c.req.header('Authorization')?.match(/^Bearer (\S+)$/i)?.[1];
    const caller = token ? context.sessions.callerOf(token) : null;
    if (!caller) throw new StorageFailure(401, 'Unauthorized', 'Please sign in again.');
    return caller;
  };

  /** Not percent-encoded: the client does that to the whole address. */
  const signedAddress = async (caller: Caller, bucket: string, path: string, seconds: number) =>
    `/object/sign/${bucket}/${path}?token=${await signObject(context, caller, bucket, path, seconds)}`;

  routes.get('/bucket', async (c) =>
    c.json(await context.database.asUser(callerOf(c), (sql) => sql.query('select * from storage.buckets order by id'))),
  );

  routes.post('/object/list/:bucket', async (c) => {
    const caller = callerOf(c);
    const body = await recordOf(c);
    const sort = typeof body.sortBy === 'object' && body.sortBy !== null ? { ...body.sortBy } : {};
    const { column, order } = sort as { column?: unknown; order?: unknown };
    return c.json(
      await listObjects(context, caller, c.req.param('bucket'), {
        folder: String(body.prefix ?? ''),
        search: String(body.search ?? ''),
        limit: countOf(body.limit, 100),
        offset: countOf(body.offset, 0),
        sort: { column: String(column ?? 'name'), descending: order === 'desc' },
      }),
    );
  });

  routes.post('/object/sign/:bucket/:path{.+}', async (c) => {
    const { bucket, path } = c.req.param();
    const seconds = Number((await recordOf(c)).expiresIn);
    return c.json({ signedURL: await signedAddress(callerOf(c), bucket, path, seconds) });
  });

  routes.post('/object/sign/:bucket', async (c) => {
    const caller = callerOf(c);
    const body = await recordOf(c);
    const paths = Array.isArray(body.paths) ? body.paths.map(String) : [];
    const signed = paths.map(async (path) => {
      try {
        const address = await signedAddress(caller, c.req.param('bucket'), path, Number(body.expiresIn));
        return { path, signedURL: address, error: null };
      } catch (error) {
        if (error instanceof StorageFailure) return { path, signedURL: null, error: error.message };
        throw error;
      }
    });
    return c.json(await Promise.all(signed));
  });

  routes.get('/object/sign/:bucket/:path{.+}', async (c) => {
    const { bucket, path } = c.req.param();
    const { object, endsAt } = await findSignedObject(context, bucket, path, c.req.query('token') ?? '');
    const left = Math.max(0, endsAt - Math.floor(context.now().getTime() / 1000));
    return sendObject(c, context, object, `private, max-age=${left}`);
  });

  routes.get('/object/public/:bucket/:path{.+}', async (c) => {
    const { bucket, path } = c.req.param();
    const object = await findPublicObject(context, bucket, path);
    return sendObject(c, context, object, `public, ${object.metadata.cacheControl}`);
  });

  routes.on('GET', ['/object/authenticated/:bucket/:path{.+}', '/object/:bucket/:path{.+}'], async (c) => {
    const { bucket, path } = c.req.param();
    return sendObject(c, context, await findObject(context, callerOf(c), bucket, path), 'private, no-cache');
  });

  routes.on(['POST', 'PUT'], '/object/:bucket/:path{.+}', async (c) => {
    const { bucket, path } = c.req.param();
    const caller = callerOf(c);
    const object = await saveObject(context, caller, bucket, path, await readUpload(c));
    return c.json({ Id: object.id, Key: `${bucket}/${path}` });
  });

  routes.delete('/object/:bucket', async (c) => {
    const caller = callerOf(c);
    const { prefixes } = await recordOf(c);
    const paths = Array.isArray(prefixes) ? prefixes.map(String) : [];
    return c.json(await removeObjects(context, caller, c.req.param('bucket'), paths));
  });

  routes.all('*', () => {
    throw notFound();
  });
  return routes;
}

const countOf = (value: unknown, otherwise: number) =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 ? value : otherwise;

async function recordOf(c: Context): Promise<Record<string, unknown>> {
  const body: unknown = await c.req.json().catch(() => null);
  if (typeof body !== 'object' || body === null) {
    throw new StorageFailure(400, 'InvalidRequest', 'The request is not valid JSON.');
  }
  return { ...body };
}
