import { Readable } from 'node:stream';
import type { Context, MiddlewareHandler } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { ServerContext } from '../context';
import { takeTurn } from '../workers/turns';
import { JsonShape, MAX_JSON_VALUES } from './jsonShape';
import { parseInTurns, ReceivedBody } from './largeBody';
import { Refusal } from './refusal';
import { senderOf } from './sender';

export const MEGABYTE = 2 ** 20;
/** What is parsed within some ten milliseconds. The values count, because each takes time, however short it is. */
const QUICK: BodyLimit = { bytes: MEGABYTE, values: 20_000 };
/** What anybody on the network may send. */
const VISITOR_LIMIT = QUICK;
/** What a signed-in user may send to a route that names no limit of its own. */
export const USER_LIMIT = 16 * MEGABYTE;
/** Longer bodies are parsed one at a time, with room for other requests in between. */
const LARGE_BODY = MEGABYTE / 4;

interface BodyLimit {
  bytes: number;
  /** How many values it may hold as JSON. */
  values: number;
}

const limits = new WeakMap<Context, BodyLimit>();
const limitOf = (c: Context) => limits.get(c) ?? VISITOR_LIMIT;

/** Sets how large this request's body may be. It counts when the body is read, so call it before that. */
export function setBodyLimit(c: Context, bytes: number, values = MAX_JSON_VALUES): void {
  limits.set(c, { bytes, values });
}

/** The same as middleware: `api.post('/v1/things', bodyLimit(50 * MEGABYTE), handler)`. */
export const bodyLimit =
  (bytes: number, values?: number): MiddlewareHandler =>
  (c, next) => {
    setBodyLimit(c, bytes, values);
    return next();
  };

/** Left unread, the rest would block the connection's next request. The HTTP layer cuts off a long rest. */
function skipRest(body: Request['body']): void {
  if (!body?.locked) body?.pipeTo(new WritableStream()).catch(() => {});
}

async function* chunksOf(c: Context, body: Request['body']): AsyncGenerator<Uint8Array> {
  const limit = limitOf(c).bytes;
  // The reader is never canceled: the connection must outlive a refusal, or the sender does not hear of it.
  const reader = body?.getReader();
  const tooLarge = () =>
    new Refusal(413, 'too_large', `This is too large to send: the limit is ${Math.round(limit / MEGABYTE)} MB.`);
  try {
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
  } finally {
    reader?.releaseLock();
    skipRest(body);
  }
}

interface IncomingBody {
  chunks: AsyncGenerator<Uint8Array>;
  received: ReceivedBody;
  /** The network address that it comes from. */
  sender: string;
}

const bodies = new WeakMap<Request, IncomingBody>();

/** Puts every request's body behind its limit, however a handler reads it. */
export const limitBodies =
  (context: ServerContext): MiddlewareHandler =>
  async (c, next) => {
    if (c.req.method === 'GET' || c.req.method === 'HEAD') return next();
    // No request can be made with this method, so the one below would fail.
    if (c.req.method === 'TRACE') throw new HTTPException(405);
    const incoming = c.req.raw.body;
    const chunks = chunksOf(c, incoming);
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
    const received = new ReceivedBody(context);
    bodies.set(c.req.raw, { chunks, received, sender: senderOf(c.env.incoming, context) });
    try {
      await next();
    } finally {
      await received.close();
      // Many refusals, as that of an old token, come before anybody reads the body.
      skipRest(incoming);
    }
  };

/** The body as a stream that fails with a 413 refusal once it passes the limit. */
export const bodyStream = (c: Context): Readable =>
  Readable.from(bodies.get(c.req.raw)?.chunks ?? [], { objectMode: false });

/** The body as JSON; undefined when it is empty. */
export async function readJson(c: Context): Promise<unknown> {
  const body = bodies.get(c.req.raw);
  if (!body) return undefined;
  const { chunks, received } = body;
  // Never the token: visitors can make up one for each request, and each would have a turn of its own.
  const account = c.get('caller')?.userId ?? body.sender;
  const shape = new JsonShape(limitOf(c).values);
  let refusal: unknown;
  for await (const chunk of chunks) {
    // Who is refused half-way has to send the rest all the same, or may never hear of it.
    if (refusal) continue;
    try {
      shape.add(Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length).toString('latin1'));
      await received.add(account, chunk);
    } catch (error) {
      refusal = error;
      await received.close();
    }
  }
  if (refusal) throw refusal;
  if (!received.isOnDisk && received.size <= QUICK.bytes && shape.values <= QUICK.values) {
    const parse = () => parseJson(received.text());
    return received.size > LARGE_BODY ? takeTurn(account, parse) : parse();
  }
  await received.waitForPlace(account);
  return parseInTurns(account, received.pieces(), refuseToString);
}

function parseJson(text: string): unknown {
  if (text.trim() === '') return undefined;
  const checkKey = (key: string, value: unknown) => {
    refuseToString(key);
    return value;
  };
  try {
    // The slower way of parsing is needed only where the key can stand, plainly or escaped.
    return JSON.parse(text, /toString|\\u00[5-7]/.test(text) ? checkKey : undefined);
  } catch (error) {
    throw error instanceof Refusal ? error : new Refusal(400, 'invalid_json', 'The request is not valid JSON.');
  }
}

/** A record with this key throws wherever it is turned into a text or a number, here and in every client that loads it. */
function refuseToString(key: unknown): void {
  if (key === 'toString') throw new Refusal(400, 'invalid_value', 'A record cannot have the key "toString".');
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
