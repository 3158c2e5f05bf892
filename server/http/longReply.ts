import { ReadableStream } from 'node:stream/web';
import type { Context } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { ServerContext } from '../context';
import { takeTurn } from '../workers/turns';
import { openTemporaryFile } from './largeBody';
import { sendWritten } from './unreadReplies';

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

async function* piecesOf(account: string, record: object): AsyncGenerator<Uint8Array> {
  const encoder = new TextEncoder();
  const parts = recordParts(record);
  let isDone = false;
  const nextPiece = () => {
    let text = '';
    while (text.length < PIECE_LENGTH && !isDone) {
      const part = parts.next();
      isDone = part.done === true;
      text += part.value ?? '';
    }
    return encoder.encode(text);
  };
  while (!isDone) yield await takeTurn(account, nextPiece);
}

/** Like `c.json`. A page with a long text is written in pieces, with room for other requests in between. */
export function sendPage(c: Context, page: { content?: unknown }, status: ContentfulStatusCode = 200): Response {
  const isLong = typeof page.content === 'string' && page.content.length > PIECE_LENGTH;
  if (!isLong) return c.json(page, status);
  return c.body(ReadableStream.from(piecesOf(c.get('caller').userId, page)), status, {
    'Content-Type': 'application/json',
  });
}

/** Written to the disk first: it may take long until somebody has read it, and the memory is free meanwhile. */
export async function sendLongPage(c: Context, context: ServerContext, page: object): Promise<Response> {
  const { userId } = c.get('caller');
  const { handle, write } = await openTemporaryFile(context, userId);
  try {
    for await (const piece of piecesOf(userId, page)) await write([piece]);
    return await sendWritten(c, handle, 'application/json');
  } catch (error) {
    await handle.close();
    throw error;
  }
}
