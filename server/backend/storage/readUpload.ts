/*
 * Turns a request body into a stream with its type and cache settings, without collecting it in
 * memory. A plain body is passed on as it is; a multipart one goes through busboy, and the promise
 * resolves as soon as its file begins, while the contents are still arriving.
 */
import { Readable } from 'node:stream';
import type { ReadableStream as NodeReadableStream } from 'node:stream/web';
import busboy from 'busboy';
import type { Context } from 'hono';
import { StorageFailure, type Upload } from './objects';

const DEFAULT_TYPE = 'application/octet-stream';

/** The file of an upload request, as a stream: recordings are too long to hold in memory. */
export async function readUpload(c: Context): Promise<Upload> {
  const { body } = c.req.raw;
  if (!body) throw new StorageFailure(400, 'InvalidRequest', 'The upload is empty.');
  const content = Readable.fromWeb(body as NodeReadableStream);
  const replace = c.req.method === 'PUT' || c.req.header('x-upsert') === 'true';
  const type = c.req.header('Content-Type') ?? DEFAULT_TYPE;
  if (!type.startsWith('multipart/form-data')) {
    return { content, type, replace, cacheControl: c.req.header('Cache-Control') ?? 'no-cache' };
  }
  if (!/boundary=/.test(type)) throw new StorageFailure(400, 'InvalidRequest', 'The upload names no boundary.');
  return new Promise((resolve, reject) => {
    const refuse = () => reject(new StorageFailure(400, 'InvalidRequest', 'The upload holds no file.'));
    const form = busboy({ headers: { 'content-type': type }, limits: { files: 1 } });
    let seconds = '3600';
    form.on('field', (name, value) => {
      if (name === 'cacheControl' && /^\d+$/.test(value)) seconds = value;
    });
    form.on('file', (_name, file, { mimeType }) => {
      // A connection that breaks must not look like the end of the file.
      content.on('error', (error) => file.destroy(error));
      // A `cacheControl` field counts only if it comes before the file, since `seconds` is read at
      // this moment.
      resolve({ content: file, type: mimeType || DEFAULT_TYPE, replace, cacheControl: `max-age=${seconds}` });
    });
    form.on('error', refuse);
    // A form that closes without a file is refused; after a file the promise is settled, and this
    // changes nothing.
    form.on('close', refuse);
    // `pipe` does not pass on errors of its source.
    content.on('error', reject);
    content.pipe(form);
  });
}
