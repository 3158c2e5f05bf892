import type { FileHandle } from 'node:fs/promises';
import type { Context, MiddlewareHandler } from 'hono';
import type { ServerContext } from '../context';
import { MEGABYTE } from './body';
import { onceClosed, streamFile } from './closing';
import { HeldReplies, type Place } from './heldReplies';
import { openTemporaryFile } from './largeBody';
import { senderOf } from './sender';

const SMALL_REPLY = MEGABYTE / 16;
/** What the other replies of one account may take until they are read: first in memory, then on the disk. */
const MAX_UNREAD_BYTES = { memory: 32 * MEGABYTE, disk: 1024 * MEGABYTE };
const MAX_UNREAD_OF_ALL = { memory: 256 * MEGABYTE, disk: 4096 * MEGABYTE };
/** Even a slow connection takes some of its reply within this time. */
const STALLED_MS = 2 * 60_000;

/** The lengths of replies that were written to the disk for a single reader. */
const writtenReplies = new WeakMap<Context, number>();

/** Sends a file that was made for this reply. It may already be removed: it is there until it is closed. */
export async function sendWritten(c: Context, file: FileHandle, type: string): Promise<Response> {
  const { size } = await file.stat();
  writtenReplies.set(c, size);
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
  const held = new HeldReplies(MAX_UNREAD_BYTES, MAX_UNREAD_OF_ALL, (length) => context.disk.hasRoom('user', length));

  /** Where there is room for a reply until it is read. */
  function takePlace(c: Context, account: string, length: number, isOnDisk = false): Place | null {
    c.env.outgoing.setTimeout(STALLED_MS);
    const reply = held.hold(account, length, () => c.env.outgoing.destroy(), isOnDisk);
    if (reply) onceClosed(c, reply.release);
    return reply?.place ?? null;
  }

  async function bodyFor(c: Context, account: string, bytes: Uint8Array<ArrayBuffer>) {
    if (bytes.length <= SMALL_REPLY) return bytes;
    const place = takePlace(c, account, bytes.length);
    if (place !== 'disk') return place && bytes;
    const file = await openTemporaryFile(context);
    try {
      await file.writeFile(bytes);
    } catch (error) {
      await file.close();
      throw error;
    }
    return streamFile(c, file.createReadStream({ start: 0 }));
  }

  return async (c, next) => {
    await next();
    const { status, headers } = c.res;
    const written = writtenReplies.get(c);
    if (written !== undefined && !takePlace(c, c.get('caller').userId, written, true)) {
      await c.res.body?.cancel();
      c.res = undefined;
      c.res = refuse(c);
    }
    // What has a length already is a file, which is read from the disk as well.
    if (headers.has('Content-Length') || headers.get('Content-Type') === 'text/event-stream') return;
    c.env.outgoing.setTimeout(STALLED_MS);
    const account: string = c.get('caller')?.userId ?? senderOf(c, context);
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
