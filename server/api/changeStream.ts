/*
 * Streams database changes to a signed-in user as server-sent events. `start` follows the change
 * feed with the caller's rights, and what it reports passes through `send`, as do the pings;
 * `send` checks the sign-in before it queues bytes. The flag `open` and the functions `stop` and
 * `countUnread` are shared by these callbacks, and `stop` gives back the timer, the feed and the
 * memory together. A reader who falls too far behind is disconnected, so that unread events cannot
 * pile up.
 */
import { Hono } from 'hono';
import type { ServerContext } from '../context';
import { MAX_UNREAD_BYTES, SLOW_BYTES } from '../database/changeFeed';
import type { RowChange } from '../database/database';
import { onceClosed } from '../http/closing';
import { accountMemory } from '../shares/held';
import { authenticate } from './authenticate';
import { type ApiEnv, ApiFailure } from './frame';

const PING_MS = 20_000;
const WISHES = ['blocks', 'teamspaces', 'database_schemas', 'database_views', 'synced_blocks'].map((table) => ({
  event: '*',
  schema: 'talvo_mindra',
  table,
}));

function toEvent({ schema, table, type, record, old, commitTimestamp }: RowChange): string {
  const data = { eventType: type, schema, table, new: record ?? {}, old: old ?? {}, commit_timestamp: commitTimestamp };
  return `event: postgres_changes\ndata: ${JSON.stringify(data)}\n\n`;
}

const encoder = new TextEncoder();
const PING = encoder.encode(': ping\n\n');
/**
 * Keyed by the array itself, not by its contents: streams share the bytes only if the feed hands
 * them the same array. An entry can be collected together with its array.
 */
const writtenEvents = new WeakMap<RowChange[], Uint8Array>();

/** The events of some changes, written once for all streams of a user. */
function eventsOf(changes: RowChange[]): Uint8Array {
  const known = writtenEvents.get(changes);
  if (known) return known;
  const bytes = encoder.encode(changes.map(toEvent).join(''));
  writtenEvents.set(changes, bytes);
  return bytes;
}

/** The changes of the caller's own workspace as an event stream. */
export function changeStream(context: ServerContext): Hono<ApiEnv> {
  const routes = new Hono<ApiEnv>();

  routes.get('/platform/realtime', (c) => {
    const caller = c.get('caller');
    if (c.req.query('channel') !== `workspace:${caller.userId}`) {
      throw new ApiFailure(403, 'This channel belongs to somebody else.', 'forbidden');
    }
    let open = true;
    let stop = () => {};
    let countUnread = () => true;
    const start = (controller: ReadableStreamDefaultController<Uint8Array>) => {
      // `desiredSize` is the high-water mark less what is queued, so the difference is what waits
      // to be read. It is null once the stream has failed, which counts as nothing unread.
      const unreadBytes = () => MAX_UNREAD_BYTES - (controller.desiredSize ?? MAX_UNREAD_BYTES);
      const cutOff = () => c.env.outgoing.destroy();
      /** Who reads too slowly makes room for others, and connects again. */
      const drop = () => {
        const isSlow = unreadBytes() > SLOW_BYTES;
        if (isSlow) cutOff();
        return isSlow;
      };
      const memory = accountMemory.hold(caller.userId, 0, drop);
      // Reports only the difference since the last count. Without a hold on memory the result is
      // false, and the first `send` then cuts the connection.
      countUnread = () => memory?.grow(unreadBytes() - memory.bytes) ?? false;
      const end = () => {
        if (!open) return;
        stop();
        // What is still unread would otherwise wait in the memory for as long as the connection lasts.
        if (unreadBytes() > 0) cutOff();
        else controller.close();
      };
      const send = async (bytes: Uint8Array) => {
        const isSignedIn = await authenticate(context, caller.accessToken ?? '').catch(() => null);
        // `stop` may have run while the sign-in was checked, so `open` is read only after the
        // wait.
        if (!open || !isSignedIn) return end();
        controller.enqueue(bytes);
        if (!countUnread() || unreadBytes() > MAX_UNREAD_BYTES) cutOff();
      };
      const unfollow = context.changes.follow(caller, {
        wishes: WISHES,
        onChanges: (changes) => send(eventsOf(changes)),
        onGap: end,
      });
      const timer = setInterval(() => send(PING), PING_MS);
      stop = () => {
        open = false;
        clearInterval(timer);
        unfollow();
        memory?.release();
      };
      controller.enqueue(encoder.encode(': ready\n\n'));
      onceClosed(c, stop);
    };
    const backlog = new ByteLengthQueuingStrategy({ highWaterMark: MAX_UNREAD_BYTES });
    const body = new ReadableStream<Uint8Array>({ start, pull: () => void countUnread() }, backlog);
    return c.body(body, 200, {
      'Content-Type': 'text/event-stream',
      'Cache-Control': 'no-store',
      'X-Accel-Buffering': 'no',
    });
  });

  return routes;
}
