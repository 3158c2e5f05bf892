/*
 * Maps HTTP requests to the storage functions: a handler finds the caller from the bearer token
 * where one is needed, reads the parameters, and returns JSON or the file itself. Public and
 * signed downloads need no caller, as their lookups decide access. Failures are thrown and become
 * one JSON shape in `onError`. Hono tries handlers in the order of registration, so the specific
 * paths under `/object` must stay before the general `/object/:bucket/:path`.
 */
import { type Context, Hono } from 'hono';
import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';
import { bearerToken, readBody } from '../../http/body';
import { refusalFor } from '../../http/refusal';
import { withUpload } from '../../http/uploads';
import { uploadLimit } from './limits';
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
import { sendObject } from './sendObject';

const MAX_SIGNED_PATHS = 1000;

/** Files at `/storage/v1`: private ones for their owner or by a signed address, public ones for everybody. */
export function storageRoutes(context: ServerContext): Hono {
  const routes = new Hono();

  // Errors that `refusalFor` does not recognise are logged in full, while the client gets only a
  // general 500.
  routes.onError((error, c) => {
    const failure = refusalFor(error);
    if (!failure) context.log.error(`${c.req.method} ${c.req.path} failed`, error);
    const { status, code, message } =
      failure ?? new StorageFailure(500, 'InternalError', 'Something went wrong on the server.');
    return c.json({ statusCode: String(status), error: code, message }, status);
  });

  // Throws a 401 both without a token and when the token belongs to no caller, so handlers can
  // rely on the result. The caller is also stored in the request's context.
  const callerOf = async (c: Context): Promise<Caller> => {
    const token = bearerToken(c);
    const caller = token ? await context.sessions.callerOf(token) : null;
    if (!caller) throw new StorageFailure(401, 'Unauthorized', 'Please sign in again.');
    c.set('caller', caller);
    return caller;
  };

  /** Not percent-encoded: the client does that to the whole address. */
  const signedAddress = async (caller: Caller, bucket: string, path: string, seconds: number) =>
    `/object/sign/${bucket}/${path}?token=${await signObject(context, caller, bucket, path, seconds)}`;

  routes.get('/bucket', async (c) =>
    c.json(
      await context.database.asUser(await callerOf(c), (sql) => sql.query('select * from storage.buckets order by id')),
    ),
  );

  routes.post('/object/list/:bucket', async (c) => {
    const caller = await callerOf(c);
    const body = await readBody(c);
    const sort = typeof body.sortBy === 'object' && body.sortBy !== null ? { ...body.sortBy } : {};
    // Any order but `desc` sorts ascending; an unknown column is refused by `listObjects`.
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
    const seconds = Number((await readBody(c)).expiresIn);
    return c.json({ signedURL: await signedAddress(await callerOf(c), bucket, path, seconds) });
  });

  routes.post('/object/sign/:bucket', async (c) => {
    const caller = await callerOf(c);
    const body = await readBody(c);
    const paths = Array.isArray(body.paths) ? body.paths.map(String) : [];
    if (paths.length > MAX_SIGNED_PATHS) {
      throw new StorageFailure(400, 'InvalidRequest', `Ask for at most ${MAX_SIGNED_PATHS} addresses at once.`);
    }
    // A path that is refused, such as one that does not exist, gets its own error text and leaves
    // the others intact. Other errors fail the whole request. The results keep the order of the
    // asked paths.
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

  // No bearer token is asked for: the token in the query stands in for it, so the address also
  // works where no header can be sent, as in an image tag.
  routes.get('/object/sign/:bucket/:path{.+}', async (c) => {
    const { bucket, path } = c.req.param();
    const object = await findSignedObject(context, bucket, path, c.req.query('token') ?? '');
    // The address may have ended since the browser last asked.
    return sendObject(c, context, object, 'private, no-cache');
  });

  routes.get('/object/public/:bucket/:path{.+}', async (c) => {
    const { bucket, path } = c.req.param();
    const object = await findPublicObject(context, bucket, path);
    return sendObject(c, context, object, `public, ${object.metadata.cacheControl}`);
  });

  // `/object/public/icons/a.png` would fit the second pattern too, with `public` as the bucket, so
  // this must come after the signed and public routes.
  routes.on('GET', ['/object/authenticated/:bucket/:path{.+}', '/object/:bucket/:path{.+}'], async (c) => {
    const { bucket, path } = c.req.param();
    return sendObject(c, context, await findObject(context, await callerOf(c), bucket, path), 'private, no-store');
  });

  routes.on(['POST', 'PUT'], '/object/:bucket/:path{.+}', async (c) => {
    const { bucket, path } = c.req.param();
    // Found before the upload is handled, so a request without a valid session is refused first.
    const caller = await callerOf(c);
    const object = await withUpload(c, context, uploadLimit(bucket), ({ files: [file], fields }) => {
      if (!file) throw new StorageFailure(400, 'InvalidRequest', 'The upload holds no file.');
      // One to nine digits count: `3600` gives `max-age=3600`. Anything else falls back to the
      // request's header, then to `no-cache`.
      const seconds = /^\d{1,9}$/.exec(fields.get('cacheControl') ?? '')?.[0];
      return saveObject(context, caller, bucket, path, {
        content: file,
        type: file.type,
        cacheControl: seconds ? `max-age=${seconds}` : (c.req.header('Cache-Control') ?? 'no-cache'),
        replace: c.req.method === 'PUT' || c.req.header('x-upsert') === 'true',
      });
    });
    return c.json({ Id: object.id, Key: `${bucket}/${path}` });
  });

  routes.delete('/object/:bucket', async (c) => {
    const caller = await callerOf(c);
    // Despite their name, `prefixes` are compared as whole paths: `a` does not delete `a/b.png`.
    const { prefixes } = await readBody(c);
    const paths = Array.isArray(prefixes) ? prefixes.map(String) : [];
    return c.json(await removeObjects(context, caller, c.req.param('bucket'), paths));
  });

  // Must stay last, as it matches every path. Throwing sends the 404 through `onError`, in the
  // same shape as other failures.
  routes.all('*', () => {
    throw notFound();
  });
  return routes;
}

/**
 * Zero is kept, while -1, 2.5 and the string `20` give the fallback.
 */
const countOf = (value: unknown, otherwise: number) =>
  typeof value === 'number' && Number.isInteger(value) && value >= 0 ? value : otherwise;
