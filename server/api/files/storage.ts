/*
 * Serves stored files over two routes: one sends the object itself, the other answers with a
 * signed address that carries a token. Both work on behalf of the caller, and both turn failures
 * of the storage lookup or signing into API failures, which the caller of these helpers need not
 * do again.
 */
import { type Context, Hono } from 'hono';
import { bucketName } from '../../../src/shared/buckets';
import { findObject, StorageFailure, signObject } from '../../backend/storage/objects';
import { sendObject } from '../../backend/storage/sendObject';
import type { ServerContext } from '../../context';
import { type ApiEnv, ApiFailure, readBody } from '../frame';

export async function withApiFailure<T>(work: Promise<T>): Promise<T> {
  try {
    // Without `await` the promise would be returned as it is, and its rejection would bypass this
    // `catch`.
    return await work;
  } catch (error) {
    if (error instanceof StorageFailure) {
      // The database's own words for a refusal name its tables.
      throw new ApiFailure(error.status, error.status === 403 ? 'permission denied' : error.message, error.code);
    }
    throw error;
  }
}

export async function signedAddress(
  c: Context<ApiEnv>,
  context: ServerContext,
  bucket: string,
  name: string,
  seconds: number,
): Promise<string> {
  const token = await withApiFailure(signObject(context, c.get('caller'), bucket, name, seconds));
  // Encodes segment by segment so that slashes still separate: bucket `files` and name `a b/c.png`
  // give `files/a%20b/c.png`.
  const address = [bucket, ...name.split('/')].map(encodeURIComponent).join('/');
  const origin = context.addresses.originOf(c.req.url);
  return `${origin}/storage/v1/object/sign/${address}?token=${token}`;
}

/** Files by the addresses that blocks store. */
export function storage(context: ServerContext): Hono<ApiEnv> {
  const routes = new Hono<ApiEnv>();

  routes.get('/platform/storage/:bucket/view', async (c) => {
    const path = (c.req.query('path') ?? '').replace(/^object\//, '');
    const object = await withApiFailure(findObject(context, c.get('caller'), bucketName(c.req.param('bucket')), path));
    return sendObject(c, context, object, 'private, no-store');
  });

  routes.post('/platform/storage/:bucket/signed-url', async (c) => {
    const { path, filePath, expiresIn } = await readBody(c);
    // `path` wins over `filePath`, and one leading `object/` is dropped, so `object/a.png` and
    // `a.png` name the same file.
    const name = String(path ?? filePath ?? '').replace(/^object\//, '');
    const seconds = Number(expiresIn ?? 3600);
    const bucket = bucketName(c.req.param('bucket'));
    return c.json({ data: { signedUrl: await signedAddress(c, context, bucket, name, seconds) } });
  });

  return routes;
}
