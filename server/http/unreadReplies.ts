import type { FileHandle } from 'node:fs/promises';
import type { Context, MiddlewareHandler } from 'hono';
import type { ServerContext } from '../context';
import { DiskFullError } from '../database/database';
import { Share } from '../shares/held';
import { MEGABYTE } from './body';
import { onceClosed, streamFile } from './closing';
import { openTemporaryFile } from './largeBody';
import { payerOf } from './sender';

const SMALL_REPLY = MEGABYTE / 16;
/** What the other replies take in memory until they are read. Those that have no room there wait on the disk. */
const repliesInMemory = new Share({ free: (held) => 128 * MEGABYTE - held, share: 1 / 3 });
/** Even a slow connection takes some of its reply within this time. */
const STALLED_MS = 2 * 60_000;

/** Sends a file that was made for this reply. It may already be removed: it is there until it is closed. */
export async function sendWritten(c: Context, file: FileHandle, type: string): Promise<Response> {
  const { size } = await file.stat();
  c.env.outgoing.setTimeout(STALLED_MS);
  const headers = { 'Content-Type': type, 'Content-Length': String(size) };
  return c.body(streamFile(c, file.createReadStream({ start: 0 })), 200, headers);
}

function refuse(c: Context): Response {
  const message = 'Too many large replies are still being sent to you. Try again when some have arrived.';
  return c.json({ error: message, message, code: 'busy' }, 503);
}

/** Lets nobody fill the memory with replies that they ask for and do not read. */
export function keepUnread(context: ServerContext): MiddlewareHandler {
  /** Those to whom a reply is being sent as it is, however long. Only the others are measured, which takes time. */
  const served = new Set<string>();

  async function bodyFor(c: Context, account: string, bytes: Uint8Array<ArrayBuffer>) {
    if (bytes.length <= SMALL_REPLY) return bytes;
    const inMemory = repliesInMemory.hold(account, bytes.length);
    if (inMemory) {
      onceClosed(c, inMemory.release);
      return bytes;
    }
    const file = await openTemporaryFile(context, account);
    try {
      await file.write([bytes]);
    } catch (error) {
      await file.handle.close();
      if (error instanceof DiskFullError) return null;
      throw error;
    }
    return streamFile(c, file.handle.createReadStream({ start: 0 }));
  }

  return async (c, next) => {
    await next();
    const { status, headers } = c.res;
    // What has a length already is a file, which is read from the disk as well.
    if (headers.has('Content-Length') || headers.get('Content-Type') === 'text/event-stream') return;
    c.env.outgoing.setTimeout(STALLED_MS);
    const account = payerOf(c, context);
    if (!served.has(account)) {
      served.add(account);
      onceClosed(c, () => served.delete(account));
      return;
    }
    if (!c.res.body) return;
    const bytes = new Uint8Array(await c.res.arrayBuffer());
    const body = await bodyFor(c, account, bytes);
    const reply = body ? new Response(body, { status, headers }) : refuse(c);
    if (body) reply.headers.set('Content-Length', String(bytes.length));
    // Without this, the new reply would be merged with the old one and copied.
    c.res = undefined;
    c.res = reply;
  };
}
