import { ReadableStream } from 'node:stream/web';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { MEGABYTE } from '../../http/body';

/** The longest replies are images and speech. */
const MAX_REPLY_BYTES = 64 * MEGABYTE;
/** So little that reading it takes milliseconds, also when it is made of the shortest events. */
const PIECE_BYTES = 8 * 1024;
const NEW_LINE = 10;
const LONG_TURN_MS = 5;
const LONGEST_REST_MS = 200;

/**
 * The chunks, except that a line which spans several comes whole. Events end with a line, and their reader would read a
 * long one again from its start with each chunk: for minutes, when it has tens of megabytes.
 */
async function* withWholeLines(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  let size = 0;
  let held: Uint8Array[] = [];
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_REPLY_BYTES) throw new Error('The reply has no end.');
    const lineEnd = chunk.indexOf(NEW_LINE) + 1;
    held.push(lineEnd > 0 ? chunk.subarray(0, lineEnd) : chunk);
    if (lineEnd === 0) continue;
    yield Buffer.concat(held);
    held = [];
    yield chunk.subarray(lineEnd);
  }
  yield Buffer.concat(held);
}

async function* inPieces(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  for await (const part of withWholeLines(body)) {
    const hasLines = part.subarray(0, -1).includes(NEW_LINE);
    const pieceBytes = hasLines ? PIECE_BYTES : part.length;
    for (let start = 0; start < part.length; start += pieceBytes) {
      const began = performance.now();
      yield part.subarray(start, start + pieceBytes);
      const elapsedMs = performance.now() - began;
      // Other requests get as much time as reading this piece took.
      await (elapsedMs > LONG_TURN_MS ? sleep(Math.min(elapsedMs, LONGEST_REST_MS)) : nextTurn());
    }
  }
}

/** Like `fetch`, for a provider that may be a faulty server: its reply cannot fill the memory or hold up other requests. */
export const providerFetch: typeof fetch = async (input, init) => {
  const reply = await fetch(input, init);
  return reply.body ? new Response(ReadableStream.from(inPieces(reply.body)), reply) : reply;
};
