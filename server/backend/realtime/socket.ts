import type { Server } from 'node:http';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type WebSocket, WebSocketServer } from 'ws';
import { ConcurrencyLimit } from '../../concurrencyLimit';
import type { ServerContext } from '../../context';
import { type Connection, MAX_UNREAD_BYTES } from '../../database/changeFeed';
import type { RowChange } from '../../database/database';

/** A message of the client's protocol: [join reference, reference, topic, event, payload]. */
interface Message {
  joinRef: string | null;
  ref: string | null;
  topic: string;
  event: string;
  payload: Record<string, unknown>;
}

interface Subscription {
  id: number;
  event: string;
  schema: string;
  table: string | undefined;
  filter: string | undefined;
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
/** What a client may send ahead while the database is busy: thousands of joins, after a lost connection. */
const MAX_WAITING_BYTES = 2 ** 24;
/** The same for all clients together. Who sends more than that is read again when their own messages are done. */
const MAX_WAITING_IN_ALL = 2 ** 26;
/** What a client that follows nothing may leave unread. Replies are short. */
const MAX_UNREAD_REPLIES = 2 ** 20;
const MAX_CHANNELS = 2000;
const MAX_SUBSCRIPTIONS = 50;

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

function matches({ event, schema, table, filter }: Subscription, change: RowChange): boolean {
  if (event !== '*' && event !== change.type) return false;
  if (schema !== change.schema || (table !== undefined && table !== '*' && table !== change.table)) return false;
  if (filter === undefined) return true;
  const [, column = '', value] = FILTER.exec(filter) ?? [];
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
    sockets.handleUpgrade(request, socket, head, (client) => serveClient(client, context));
  });
  return () => {
    for (const client of sockets.clients) client.terminate();
    sockets.close();
  };
}

/**
 * In each turn of the event loop, one message of each account is handled, however many sockets it has. All visitors
 * together count as one account.
 */
const turns = new ConcurrencyLimit(1);
let waitingInAll = 0;

function serveClient(client: WebSocket, context: ServerContext): void {
  const channels = new Map<string, Channel>();
  const connection: Connection = { unreadBytes: () => client.bufferedAmount, cutOff: () => client.terminate() };
  const send = (joinRef: string | null, ref: string | null, topic: string, event: string, payload: unknown) =>
    client.send(JSON.stringify([joinRef, ref, topic, event, payload]));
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
    if (listed.length > MAX_SUBSCRIPTIONS) return 'Too many subscriptions.';
    const subscriptions = listed.map(recordOf).map(
      (one, place): Subscription => ({
        id: place + 1,
        event: textOf(one.event) ?? '*',
        schema: textOf(one.schema) ?? 'talvo_mindra',
        table: textOf(one.table),
        filter: textOf(one.filter),
      }),
    );
    const unknown = subscriptions.find(({ filter }) => filter !== undefined && !FILTER.test(filter));
    if (unknown) return `Unknown filter: ${unknown.filter}`;

    leave(topic);
    if (channels.size >= MAX_CHANNELS) return 'Too many subscriptions.';
    // The client joins again, with the token that it has by then.
    const interrupt = (reason: string) => {
      if (channels.get(topic) !== channel) return;
      leave(topic);
      send(joinRef, null, topic, 'phx_error', { reason });
    };
    const follows = (change: RowChange) => subscriptions.some((one) => matches(one, change));
    const channel: Channel = {
      joinRef,
      accessToken,
      stop: context.changes.follow(caller, {
        connection,
        follows,
        async onChanges(changes) {
          const wanted = changes.filter(follows);
          if (wanted.length === 0) return;
          if ((await context.sessions.callerOf(channel.accessToken))?.userId !== caller.userId) {
            return interrupt('The access token has ended.');
          }
          for (const change of wanted) sendChange(channel, topic, subscriptions, change);
        },
        onGap: () => interrupt('Changes were missed.'),
      }),
    };
    channels.set(topic, channel);
    reply(message, 'ok', { postgres_changes: subscriptions });
    return null;
  }

  function sendChange({ joinRef }: Channel, topic: string, subscriptions: Subscription[], change: RowChange): void {
    const ids = subscriptions.filter((subscription) => matches(subscription, change)).map(({ id }) => id);
    const head = JSON.stringify([joinRef, null, topic, 'postgres_changes']).slice(0, -1);
    client.send(`${head},{"ids":${JSON.stringify(ids)},"data":${dataOf(change)}}]`);
  }

  function refresh({ topic, payload }: Message): void {
    const channel = channels.get(topic);
    const accessToken = textOf(payload.access_token);
    if (channel && accessToken) channel.accessToken = accessToken;
  }

  let owner = '';

  async function handle(message: Message): Promise<void> {
    owner = context.tokens.ownerOf(textOf(message.payload.access_token) ?? '') ?? owner;
    await turns.run(() => nextTurn(), owner);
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
  let waitingBytes = 0;
  client.on('message', (data, isBinary) => {
    const text = isBinary ? '' : data.toString();
    const isUnread = client.bufferedAmount > (channels.size > 0 ? MAX_UNREAD_BYTES : MAX_UNREAD_REPLIES);
    if (isUnread || waitingBytes > MAX_WAITING_BYTES) return client.terminate();
    const message = readMessage(text);
    if (message?.event === 'heartbeat') return reply(message, 'ok');
    if (!message) return;
    waitingBytes += text.length;
    waitingInAll += text.length;
    if (waitingInAll > MAX_WAITING_IN_ALL) client.pause();
    queue = queue
      .then(() => handle(message))
      .finally(() => {
        waitingBytes -= text.length;
        waitingInAll -= text.length;
        if (waitingBytes === 0) client.resume();
      });
  });
  client.on('error', (error) => context.log.warn('A live connection broke', { reason: error.message }));
  client.on('close', async () => {
    await queue;
    for (const topic of [...channels.keys()]) leave(topic);
  });
}
