import { Readable } from 'node:stream';
import type { Context, MiddlewareHandler } from 'hono';
import { takeTurn } from '../workers/timeSlices';
import { Refusal } from './refusal';

export const MEGABYTE = 2 ** 20;
/** What anybody on the network may send. */
const VISITOR_LIMIT = MEGABYTE;
/** What a signed-in user may send to a route that names no limit of its own. */
export const USER_LIMIT = 16 * MEGABYTE;
/** Far more than nested blocks need, and far less than overflows a stack here or in the database. */
const MAX_JSON_DEPTH = 200;
/** More than the blocks of the longest page have. Parsing takes time for each value, however short it is. */
const MAX_JSON_VALUES = 1_000_000;
/** Longer bodies are parsed one at a time, with room for other requests in between. */
const LARGE_BODY = MEGABYTE / 4;

const limits = new WeakMap<Context, number>();

/** Sets how large this request's body may be. It counts when the body is read, so call it before that. */
export function setBodyLimit(c: Context, bytes: number): void {
  limits.set(c, bytes);
}

/** The same as middleware: `api.post('/v1/things', bodyLimit(50 * MEGABYTE), handler)`. */
export const bodyLimit =
  (bytes: number): MiddlewareHandler =>
  (c, next) => {
    setBodyLimit(c, bytes);
    return next();
  };

async function* chunksOf(c: Context, body: Request['body']): AsyncGenerator<Uint8Array> {
  const limit = limits.get(c) ?? VISITOR_LIMIT;
  // The reader is never canceled: the connection must outlive a refusal, or the sender does not hear of it.
  const reader = body?.getReader();
  const tooLarge = () => {
    // Left unread, the rest would block the connection's next request. The HTTP layer cuts off a long rest.
    reader?.releaseLock();
    body?.pipeTo(new WritableStream()).catch(() => {});
    return new Refusal(413, 'too_large', `This is too large to send: the limit is ${Math.round(limit / MEGABYTE)} MB.`);
  };
  if (Number(c.req.header('Content-Length')) > limit) throw tooLarge();
  for (let size = 0; reader; ) {
    const { done, value } = await reader.read().catch(() => {
      throw new Refusal(400, 'incomplete', 'The request was cut off.');
    });
    if (done) return;
    size += value.length;
    if (size > limit) throw tooLarge();
    yield value;
  }
}

const bodies = new WeakMap<Context, AsyncGenerator<Uint8Array>>();

/** Puts every request's body behind its limit, however a handler reads it. */
export const limitBodies: MiddlewareHandler = (c, next) => {
  if (c.req.method === 'GET' || c.req.method === 'HEAD') return next();
  const chunks = chunksOf(c, c.req.raw.body);
  bodies.set(c, chunks);
  const body = new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const chunk = await chunks.next();
        if (chunk.done) controller.close();
        else controller.enqueue(chunk.value);
      },
    },
    { highWaterMark: 0 },
  );
  const { url, method, headers, signal } = c.req.raw;
  const init = { method, headers, signal, body, duplex: 'half' };
  c.req.raw = new Request(url, init);
  return next();
};

/** The body as a stream that fails with a 413 refusal once it passes the limit. */
export const bodyStream = (c: Context): Readable => Readable.from(bodies.get(c) ?? [], { objectMode: false });

/** Refuses text that would overflow a stack or hold up the server if somebody parsed it as JSON. */
export function checkJsonShape(text: string): void {
  if (!/^\s*[[{]/.test(text)) return;
  let depth = 0;
  let values = 0;
  let inString = false;
  for (let index = 0; index < text.length && values <= MAX_JSON_VALUES; index++) {
    const code = text.charCodeAt(index);
    if (inString) {
      if (code === 0x5c) index++;
      else if (code === 0x22) inString = false;
    } else if (code === 0x22) inString = true;
    else if (code === 0x2c) values++;
    else if (code === 0x5b || code === 0x7b) {
      values++;
      if (++depth > MAX_JSON_DEPTH) {
        throw new Refusal(400, 'too_deep', `The request is nested more than ${MAX_JSON_DEPTH} levels deep.`);
      }
    } else if (code === 0x5d || code === 0x7d) depth--;
  }
  if (values > MAX_JSON_VALUES) throw new Refusal(413, 'too_large', 'The request holds more than a million values.');
}

/** The body as JSON; undefined when it is empty. */
export async function readJson(c: Context): Promise<unknown> {
  const bytes = await c.req.arrayBuffer();
  const parse = () => parseJson(new TextDecoder().decode(bytes));
  return bytes.byteLength > LARGE_BODY ? takeTurn(bearerToken(c) ?? '', parse) : parse();
}

function parseJson(text: string): unknown {
  if (text.trim() === '') return undefined;
  checkJsonShape(text);
  try {
    // The slower way of parsing is needed only where the key can stand, plainly or escaped.
    return JSON.parse(text, /toString|\\u00[5-7]/.test(text) ? refuseToString : undefined);
  } catch (error) {
    throw error instanceof Refusal ? error : new Refusal(400, 'invalid_json', 'The request is not valid JSON.');
  }
}

/** A record with this key throws wherever it is turned into a text or a number, here and in every client that loads it. */
function refuseToString(key: string, value: unknown): unknown {
  if (key === 'toString') throw new Refusal(400, 'invalid_value', 'A record cannot have the key "toString".');
  return value;
}

/** The body as a record; an absent one counts as empty. */
export async function readBody(c: Context): Promise<Record<string, unknown>> {
  const body = await readJson(c);
  if (body === undefined) return {};
  if (typeof body !== 'object' || body === null || Array.isArray(body)) {
    throw new Refusal(400, 'invalid_json', 'The request must be a JSON record.');
  }
  return { ...body };
}

export const bearerToken = (c: Context) => c.req.header('Authorization')?.match(/^Bearer (\S+)$/i)?.[1] ?? null;
