import { mkdir, mkdtemp, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import busboy from 'busboy';
import type { Context } from 'hono';
import type { ServerContext } from '../context';
import { DiskFullError } from '../database/database';
import { removeLargeFile, writeLargeFile } from '../largeFiles';
import { accountMemory, type Held, memoryOf } from '../shares/held';
import { measureStored } from '../storedSizes';
import { createBufferCollector } from '../workers/bufferCollector';
import { bodyStream, setBodyLimit } from './body';
import { Refusal } from './refusal';
import { payerOf } from './sender';

const DEFAULT_TYPE = 'application/octet-stream';
const MAX_PARTS = 1000;

export interface UploadedFile {
  /** The form field that held it; empty for a body that is the file itself. */
  field: string;
  /** The name that the sender gave it: text to show, never a path to use. */
  name: string;
  type: string;
  size: number;
  /** Its temporary path, valid until the handler returns. */
  path: string;
}

export interface Upload {
  files: UploadedFile[];
  fields: Map<string, string>;
}

/**
 * Streams the files of a request (a multipart form, or a body that is the file itself) to the disk, runs `work`, and
 * removes them again. To keep one, pass it to `saveObject`. Beyond `maxBytes` the request is refused with 413.
 */
export async function withUpload<T>(
  c: Context,
  context: ServerContext,
  maxBytes: number,
  work: (upload: Upload) => Promise<T>,
): Promise<T> {
  setBodyLimit(c, maxBytes);
  const announced = Math.min(maxBytes, Number(c.req.header('Content-Length') ?? 0));
  const payer = payerOf(c, context);
  await measureStored(context);
  if (!context.disk.hasRoom('user', announced, payer)) throw context.disk.refusal();
  const room = context.disk.hold(payer, 0);
  const release = createBufferCollector('minor');
  // Not every sender announces a size, and others write meanwhile.
  async function* whileThereIsRoom(chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      if (!room?.grow(chunk.length)) throw context.disk.refusal();
      yield chunk;
      release(chunk.length);
    }
  }
  const uploads = join(context.dataDir, 'uploads');
  await mkdir(uploads, { recursive: true, mode: 0o700 });
  const folder = await mkdtemp(join(uploads, 'upload-'));
  const memory = accountMemory.hold(payer, 0);
  let count = 0;
  const write: WriteFile = async (content, file) => {
    const path = join(folder, String(count++));
    await pipeline(content, whileThereIsRoom, writeLargeFile(path)).catch(async (error) => {
      await removeLargeFile(path);
      throw error;
    });
    return { ...file, path, size: (await stat(path)).size };
  };
  try {
    const type = c.req.header('Content-Type') ?? DEFAULT_TYPE;
    if (/^multipart\/form-data/i.test(type)) return await work(await readForm(bodyStream(c), type, write, memory));
    return await work({ files: [await write(bodyStream(c), { field: '', name: '', type })], fields: new Map() });
  } finally {
    memory?.release();
    await rm(folder, { recursive: true, force: true });
    room?.release();
  }
}

type WriteFile = (content: Readable, file: Omit<UploadedFile, 'path' | 'size'>) => Promise<UploadedFile>;

async function readForm(body: Readable, type: string, write: WriteFile, memory: Held | null): Promise<Upload> {
  const fields = new Map<string, string>();
  const writes: Promise<UploadedFile>[] = [];
  try {
    const form = busboy({ headers: { 'content-type': type }, defParamCharset: 'utf8', limits: { parts: MAX_PARTS } });
    const refuse = (message: string) => form.destroy(new Refusal(413, 'too_large', message));
    form.on('partsLimit', () => refuse('The upload holds too many files.'));
    form.on('field', (name, value, { valueTruncated }) => {
      if (valueTruncated) refuse(`The field ${name} is too long.`);
      else if (!memory?.grow(memoryOf([name, value]))) refuse('The fields of the upload hold too much text.');
      else fields.set(name, value);
    });
    form.on('file', (field = '', content, { filename = '', mimeType }) => {
      const written = write(content, { field, name: filename, type: mimeType || DEFAULT_TYPE });
      written.catch((error) => form.destroy(error));
      writes.push(written);
    });
    await pipeline(body, form);
    return { files: await Promise.all(writes), fields };
  } catch (error) {
    await Promise.allSettled(writes);
    // The parser's own errors are the only ones without a code.
    if (error instanceof DiskFullError || (error instanceof Error && 'code' in error)) throw error;
    throw new Refusal(400, 'invalid_upload', 'The upload is not a valid form.');
  }
}
