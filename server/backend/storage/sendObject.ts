import { createReadStream } from 'node:fs';
import type { Context } from 'hono';
import type { ServerContext } from '../../context';
import { streamFile } from '../../http/closing';
import { fileOf, type StoredObject } from './objects';

/**
 * Types that cannot carry a script, and that browsers may refuse to show in a sandbox. The uploader chooses the type, so
 * it must match as a whole: browsers take the last one of a list. All others are sandboxed.
 */
const HARMLESS =
  /^(image\/(png|jpeg|gif|webp|avif)|(audio|video)\/(mp4|mpeg|ogg|wav|webm)|application\/pdf)(; ?codecs=[\w.]+)?$/;

function rangeOf(header: string | undefined, size: number): { start: number; end: number } | null {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (first === '' && last === '') return null;
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first);
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1);
  return { start, end };
}

/** Sends a stored file, or the asked part of it; `?download=` makes the browser save it. */
export function sendObject(c: Context, context: ServerContext, object: StoredObject, cacheControl: string): Response {
  const { size, mimetype, eTag } = object.metadata;
  const headers = new Headers({
    'Content-Type': mimetype,
    'Accept-Ranges': 'bytes',
    'Cache-Control': cacheControl,
    ETag: eTag,
    'Last-Modified': new Date(object.updated_at).toUTCString(),
    'X-Content-Type-Options': 'nosniff',
  });
  if (!HARMLESS.test(mimetype)) {
    headers.set('Content-Security-Policy', "default-src 'none'; img-src data:; style-src 'unsafe-inline'; sandbox");
  }
  const download = c.req.query('download');
  if (download !== undefined) {
    const name = download || (object.name.split('/').at(-1) ?? 'file');
    headers.set(
      'Content-Disposition',
      `attachment; filename*=UTF-8''${encodeURIComponent(name).replace(/['()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`)}`,
    );
  }
  if (c.req.header('If-None-Match') === eTag) return new Response(null, { status: 304, headers });

  const range = rangeOf(c.req.header('Range'), size);
  if (range && range.start > range.end) {
    headers.set('Content-Range', `bytes */${size}`);
    return new Response(null, { status: 416, headers });
  }
  if (range) headers.set('Content-Range', `bytes ${range.start}-${range.end}/${size}`);
  headers.set('Content-Length', String(range ? range.end - range.start + 1 : size));
  const status = range ? 206 : 200;
  if (c.req.method === 'HEAD' || size === 0) return new Response(null, { status, headers });
  return new Response(streamFile(c, createReadStream(fileOf(context, object), range ?? {})), { status, headers });
}
