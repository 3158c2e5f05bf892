/*
 * Lets a caller download an attachment by the address that a block holds. The address is first
 * taken apart into bucket and path, then the object is looked up for that caller and sent; an
 * address that fits neither known form is refused before any lookup.
 */
import { Hono } from 'hono';
import { bucketName } from '../../../src/shared/buckets';
import { findObject, StorageFailure } from '../../backend/storage/objects';
import { sendObject } from '../../backend/storage/sendObject';
import type { ServerContext } from '../../context';
import { type ApiEnv, ApiFailure } from '../frame';

/** The file behind an address as blocks store it; null for an address that leads anywhere else. */
export function storedFile(address: string): { bucket: string; path: string } | null {
  try {
    // The base lets an address without a host parse:
    // `/platform/storage/files/view?path=object/a.png` yields the path `a.png`.
    const url = new URL(address, 'http://workspace.invalid');
    const view = url.pathname.match(/\/platform\/storage\/([^/]+)\/view$/);
    const path = url.searchParams.get('path');
    if (view?.[1] && path) return { bucket: bucketName(view[1]), path: path.replace(/^object\//, '') };
    const hosted = url.pathname.match(/\/storage\/v1\/object\/(?:public|sign|authenticated)\/([^/]+)\/(.+)$/);
    // `pathname` keeps its percent codes, unlike `searchParams`, so `a%20b.png` is decoded here. A
    // malformed code such as `%zz` throws and ends as null.
    return hosted?.[1] && hosted[2] ? { bucket: bucketName(hosted[1]), path: decodeURIComponent(hosted[2]) } : null;
  } catch {
    return null;
  }
}

/** Sends an attachment. Only files of this workspace: the server fetches nothing from elsewhere for anybody. */
export function mediaDownload(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  api.get('/v1/media/download', async (c) => {
    const file = storedFile(c.req.query('url') ?? '');
    if (!file) throw new ApiFailure(400, 'This address is no file of this workspace.', 'not_stored_here');
    try {
      const object = await findObject(context, c.get('caller'), file.bucket, file.path);
      return sendObject(c, context, object, 'private, no-store');
    } catch (error) {
      if (error instanceof StorageFailure) throw new ApiFailure(error.status, 'This file does not exist.', error.code);
      throw error;
    }
  });
  return api;
}
