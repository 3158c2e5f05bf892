import { Hono } from 'hono';
import type { ServerContext } from '../context';
import { MAX_BACKLOG_BYTES } from '../database/changeFeed';
import type { RowChange } from '../database/database';
import { authenticate } from './authenticate';
import { type ApiEnv, ApiFailure } from './frame';

const PING_MS = 20_000;
const TABLES = new Set(['blocks', 'teamspaces', 'database_schemas', 'database_views', 'synced_blocks']);

function toEvent({ schema, table, type, record, old, commitTimestamp }: RowChange): string {
  const data = { eventType: type, schema, table, new: record ?? {}, old: old ?? {}, commit_timestamp: commitTimestamp };
  return `event: postgres_changes\ndata: ${JSON.stringify(data)}\n\n`;
}

/** The changes of the caller's own workspace as an event stream. */
export function changeStream(context: ServerContext): Hono<ApiEnv> {
  const routes = new Hono<ApiEnv>();

  routes.get('/platform/realtime', (c) => {
    const caller = c.get('caller');
    if (c.req.query('channel') !== `workspace:${caller.userId}`) {
      throw new ApiFailure(403, 'This channel belongs to somebody else.', 'forbidden');
    }
    const encoder = new TextEncoder();
    let open = true;
    let stop = () => {};
    const start = (controller: ReadableStreamDefaultController<Uint8Array>) => {
      const end = () => {
        if (!open) return;
        stop();
        controller.close();
      };
      const send = async (text: string) => {
        const isSignedIn = await authenticate(context, caller.accessToken ?? '').catch(() => null);
        const keepsUp = (controller.desiredSize ?? 0) > 0;
        if (open && isSignedIn && keepsUp) controller.enqueue(encoder.encode(text));
        else end();
      };
      const unfollow = context.changes.follow(caller, {
        async onChanges(changes) {
          const events = changes.filter(({ table }) => TABLES.has(table)).map(toEvent);
          if (events.length > 0) await send(events.join(''));
        },
        onGap: end,
      });
      const timer = setInterval(() => send(': ping\n\n'), PING_MS);
      stop = () => {
        open = false;
        clearInterval(timer);
        unfollow();
      };
      controller.enqueue(encoder.encode(': ready\n\n'));
    };
    const backlog = new ByteLengthQueuingStrategy({ highWaterMark: MAX_BACKLOG_BYTES });
    const body = new ReadableStream<Uint8Array>({ start, cancel: () => stop() }, backlog);
    return c.body(body, 200, {
      'Content-Type': 'text/event-stream',
      'Cache-Control': 'no-store',
      'X-Accel-Buffering': 'no',
    });
  });

  return routes;
}
