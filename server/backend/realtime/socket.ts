import type { Server } from 'node:http';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import type { ServerContext } from '../../context';
import { MAX_UNREAD_BYTES, SLOW_BYTES, type Wish } from '../../database/changeFeed';
import type { RowChange } from '../../database/database';
import { senderOf } from '../../http/sender';
import { accountMemory, memoryOf } from '../../shares/held';
import { ConcurrencyLimit } from '../../shares/waiting';

/** A message of the client's protocol: [join reference, reference, topic, event, payload]. */
interface Message {
  joinRef: string | null;
  ref: string | null;
  topic: string;
  event: string;
  payload: Record<string, unknown>;
}

interface Subscription extends Wish {
  id: number;
}

const writtenData = new WeakMap<RowChange, string>();

/** A change as JSON, written once for all channels: a row may be long, and a user's channels many. */
function dataOf(change: RowChange): string {
  const known = writtenData.get(change);
  if (known !== undefined) return known;
  const { schema, table, type, commitTimestamp, record, old } = change;
  const text = JSON.stringify({
    schema,
    table,
    type,
    commit_timestamp: commitTimestamp,
    columns: [],
    errors: null,
    record: record ?? {},
    old_record: old ?? {},
  });
  writtenData.set(change, text);
  return text;
}

interface Channel {
  joinRef: string | null;
  accessToken: string;
  stop(): void;
}

/** A message holds an access token and a few subscriptions. Anybody can open thousands of sockets, and begin one in each. */
const MAX_MESSAGE_BYTES = 2 ** 17;
/** What finding the subscriptions of a change takes for each of them. */
const SUBSCRIPTION_BYTES = 500;

const recordOf = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : {};
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

function readMessage(text: string): Message | null {
  try {
    const message: unknown = JSON.parse(text);
    if (!Array.isArray(message)) return null;
    const [joinRef, ref, topic, event, payload] = message;
    if (typeof topic !== 'string' || typeof event !== 'string') return null;
    return { joinRef: textOf(joinRef) ?? null, ref: textOf(ref) ?? null, topic, event, payload: recordOf(payload) };
  } catch {
    return null;
  }
}

/** Column filters are equalities, such as `page_id=eq.42`. */
const FILTER = /^(\w+)=eq\.(.*)$/s;

function matches({ event, schema, table, column, value }: Subscription, change: RowChange): boolean {
  if (event !== '*' && event !== change.type) return false;
  if (schema !== change.schema || (table !== '*' && table !== change.table)) return false;
  if (column === undefined) return true;
  const row = change.type === 'DELETE' ? change.old : change.record;
  return row !== null && row[column] !== null && String(row[column]) === value;
}

/** The live channels of `/realtime/v1`: row changes, each user seeing only rows that they may read. */
export function serveRealtime(server: Server, context: ServerContext): () => void {
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_MESSAGE_BYTES,
    // One message in each turn of the event loop: the thousands that a client can send at once would fill whole seconds.
    allowSynchronousEvents: false,
  });
  server.on('upgrade', (request, socket, head) => {
    // After the upgrade nothing else handles the socket's errors, and an unhandled one would crash the server.
    socket.on('error', () => socket.destroy());
    if (request.url?.split('?')[0] !== '/realtime/v1/websocket') {
      return void socket.end('HTTP/1.1 404 Not Found\r\n\r\n');
    }
    const { host = '', origin } = request.headers;
    if (!context.addresses.isHost(host) || (origin !== undefined && !context.addresses.isClient(origin))) {
      return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    }
    sockets.handleUpgrade(request, socket, head, (client) => serveClient(client, senderOf(request, context), context));
  });
  return () => {
    for (const client of sockets.clients) client.terminate();
    sockets.close();
  };
}

/** In each turn of the event loop, one message of each account, or of each visitor's network, is handled. */
const turns = new ConcurrencyLimit({ ofAccount: 1 });

function serveClient(client: WebSocket, sender: string, context: ServerContext): void {
  const channels = new Map<string, Channel>();
  let account = sender;
  /** Who reads too slowly makes room for others, and connects again. */
  const cutOff = () => {
    const isSlow = client.bufferedAmount > SLOW_BYTES;
    if (isSlow) client.terminate();
    return isSlow;
  };
  const sendText = (text: string) => {
    const isStuck = client.bufferedAmount > MAX_UNREAD_BYTES;
    const unread = isStuck ? null : accountMemory.hold(account, text.length, cutOff);
    if (unread) client.send(text, unread.release);
    else client.terminate();
  };
  const send = (joinRef: string | null, ref: string | null, topic: string, event: string, payload: unknown) =>
    sendText(JSON.stringify([joinRef, ref, topic, event, payload]));
  const reply = ({ joinRef, ref, topic }: Message, status: 'ok' | 'error', response: unknown = {}) =>
    send(joinRef, ref, topic, 'phx_reply', { status, response });

  const leave = (topic: string) => {
    channels.get(topic)?.stop();
    channels.delete(topic);
  };

  /** Why the client may not join, if so. */
  async function join(message: Message): Promise<string | null> {
    const { topic, joinRef } = message;
    const accessToken = textOf(message.payload.access_token) ?? '';
    const caller = await context.sessions.callerOf(accessToken);
    if (!caller) return 'Unauthorized: please sign in again.';
    const owner = /^realtime:workspace:(.+)$/.exec(topic)?.[1];
    if (owner && owner !== caller.userId) return "Unauthorized: this is somebody else's channel.";
    const { postgres_changes: wanted } = recordOf(message.payload.config);
    const listed: unknown[] = Array.isArray(wanted) ? wanted : [];
    const asked = listed.map(recordOf).map((one, place) => ({
      id: place + 1,
      event: textOf(one.event) ?? '*',
      schema: textOf(one.schema) ?? 'talvo_mindra',
      table: textOf(one.table),
      filter: textOf(one.filter),
    }));
    const unknown = asked.find(({ filter }) => filter !== undefined && !FILTER.test(filter));
    if (unknown) return `Unknown filter: ${unknown.filter}`;
    const subscriptions = asked.map(({ filter = '', table = '*', ...one }): Subscription => {
      const [, column, value] = FILTER.exec(filter) ?? [];
      return { ...one, table, column, value };
    });

    leave(topic);
    // Each filter is also kept where changes are looked up.
    const bytes = 2 * memoryOf(subscriptions) + SUBSCRIPTION_BYTES * (1 + subscriptions.length);
    const memory = accountMemory.hold(caller.userId, bytes);
    if (!memory) return 'Too many subscriptions.';
    // The client joins again, with the token that it has by then.
    const interrupt = (reason: string) => {
      if (channels.get(topic) !== channel) return;
      leave(topic);
      send(joinRef, null, topic, 'phx_error', { reason });
    };
    const unfollow = context.changes.follow(caller, {
      wishes: subscriptions,
      async onChanges(changes) {
        if ((await context.sessions.callerOf(channel.accessToken))?.userId !== caller.userId) {
          return interrupt('The access token has ended.');
        }
        for (const change of changes) sendChange(channel, topic, subscriptions, change);
      },
      onGap: () => interrupt('Changes were missed.'),
    });
    const stop = () => {
      unfollow();
      memory.release();
    };
    const channel: Channel = { joinRef, accessToken, stop };
    channels.set(topic, channel);
    reply(message, 'ok', { postgres_changes: asked });
    return null;
  }

  function sendChange({ joinRef }: Channel, topic: string, subscriptions: Subscription[], change: RowChange): void {
    const ids = subscriptions.filter((subscription) => matches(subscription, change)).map(({ id }) => id);
    const head = JSON.stringify([joinRef, null, topic, 'postgres_changes']).slice(0, -1);
    sendText(`${head},{"ids":${JSON.stringify(ids)},"data":${dataOf(change)}}]`);
  }

  function refresh({ topic, payload }: Message): void {
    const channel = channels.get(topic);
    const accessToken = textOf(payload.access_token);
    if (channel && accessToken) channel.accessToken = accessToken;
  }

  async function handle(message: Message): Promise<void> {
    await turns.run(() => nextTurn(), account);
    if (message.event === 'phx_join') {
      const refusal = await join(message).catch((error) => {
        context.log.error('A live channel could not be joined', error);
        return 'The workspace is busy. Please try again.';
      });
      if (refusal) reply(message, 'error', { reason: refusal });
    } else if (message.event === 'access_token') refresh(message);
    else if (message.event === 'phx_leave') {
      leave(message.topic);
      reply(message, 'ok');
    }
  }

  // Joining waits for the database, and what the client sends next must not overtake it.
  let queue = Promise.resolve();
  client.on('message', (data, isBinary) => {
    const text = isBinary ? '' : data.toString();
    const message = readMessage(text);
    if (message?.event === 'heartbeat') return reply(message, 'ok');
    if (!message) return;
    account = context.tokens.ownerOf(textOf(message.payload.access_token) ?? '') ?? account;
    const waiting = accountMemory.hold(account, text.length);
    if (!waiting) return client.terminate();
    queue = queue.then(() => handle(message)).finally(waiting.release);
  });
  client.on('error', (error) => context.log.warn('A live connection broke', { reason: error.message }));
  client.on('close', async () => {
    await queue;
    for (const topic of [...channels.keys()]) leave(topic);
  });
}
