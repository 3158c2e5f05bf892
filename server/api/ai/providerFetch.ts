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

async function* inPieces(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_REPLY_BYTES) throw new Error('The reply has no end.');
    // An event is read again from its start with each piece, so the parts of a long one stay whole.
    const pieceBytes = chunk.includes(NEW_LINE) ? PIECE_BYTES : chunk.length;
    for (let start = 0; start < chunk.length; start += pieceBytes) {
      const began = performance.now();
      yield chunk.subarray(start, start + pieceBytes);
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
