import { ReadableStream } from 'node:stream/web';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Context } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';

const PIECE_LENGTH = 2 ** 18;

function* textParts(text: string): Generator<string> {
  yield '"';
  // A character that is cut in two is written as two numbers, which mean the same.
  for (let start = 0; start < text.length; start += PIECE_LENGTH) {
    yield JSON.stringify(text.slice(start, start + PIECE_LENGTH)).slice(1, -1);
  }
  yield '"';
}

function* recordParts(record: object): Generator<string> {
  let separator = '{';
  for (const [key, value] of Object.entries(record)) {
    if (value === undefined) continue;
    yield `${separator}${JSON.stringify(key)}:`;
    separator = ',';
    if (typeof value === 'string') yield* textParts(value);
    else if (Array.isArray(value)) {
      yield '[';
      for (const [index, entry] of value.entries()) yield `${index > 0 ? ',' : ''}${JSON.stringify(entry ?? null)}`;
      yield ']';
    } else yield JSON.stringify(value);
  }
  yield separator === '{' ? '{}' : '}';
}

async function* piecesOf(record: object): AsyncGenerator<Uint8Array> {
  const encoder = new TextEncoder();
  let text = '';
  for (const part of recordParts(record)) {
    text += part;
    if (text.length < PIECE_LENGTH) continue;
    yield encoder.encode(text);
    text = '';
    await nextTurn();
  }
  yield encoder.encode(text);
}

/** Like `c.json`. A page with a long text is written in pieces, with room for other requests in between. */
export function sendPage(c: Context, page: { content?: unknown }, status: ContentfulStatusCode = 200): Response {
  const isLong = typeof page.content === 'string' && page.content.length > PIECE_LENGTH;
  if (!isLong) return c.json(page, status);
  return c.body(ReadableStream.from(piecesOf(page)), status, { 'Content-Type': 'application/json' });
}
