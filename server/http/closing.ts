import type { Readable } from 'node:stream';
import { ReadableStream } from 'node:stream/web';
import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

/**
 * Whether the connection of a request has ended, and what to do then. A reply that streams needs this: when the client
 * leaves before the first piece is sent, nobody reads the stream or cancels it, and whatever feeds it would stay open.
 */
export function onceClosed(c: Context, stop: () => void): { isClosed(): boolean } {
  const { outgoing }: HttpBindings = c.env;
  if (outgoing.closed) stop();
  else outgoing.once('close', stop);
  return { isClosed: () => outgoing.closed };
}

/** Whether the client left before it got an answer, so that no work for it is needed any more. */
export function hasLeft(c: Context): boolean {
  const { outgoing }: HttpBindings = c.env;
  return outgoing.closed;
}

/** The content of a file as a reply's body. The file is closed when the client leaves. */
export function streamFile(c: Context, file: Readable): ReadableStream<Uint8Array> {
  const connection = onceClosed(c, () => file.destroy());
  async function* chunks() {
    try {
      yield* file;
    } catch (error) {
      if (!connection.isClosed()) throw error;
    }
  }
  return ReadableStream.from<Uint8Array>(chunks());
}
