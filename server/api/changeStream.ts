import { Hono } from 'hono';
import type { ServerContext } from '../context';
import { type ApiEnv, ApiFailure } from './frame';

const PING_MS = 20_000;
const TABLES = new Set(['blocks', 'teamspaces', 'database_schemas', 'database_views', 'synced_blocks']);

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
    const body = new ReadableStream<Uint8Array>({
      start(controller) {
        const send = (text: string) => {
          if (!open) return;
          if (context.sessions.callerOf(caller.accessToken ?? '')) return controller.enqueue(encoder.encode(text));
          stop();
          controller.close();
        };
        const unfollow = context.changes.follow(caller, (changes) => {
          for (const { schema, table, type, record, old, commitTimestamp } of changes) {
            if (!TABLES.has(table)) continue;
            const data = { eventType: type, schema, table, new: record ?? {}, old: old ?? {} };
            send(
              `event: postgres_changes\ndata: ${JSON.stringify({ ...data, commit_timestamp: commitTimestamp })}\n\n`,
            );
          }
        });
        const timer = setInterval(() => send(': ping\n\n'), PING_MS);
        stop = () => {
          open = false;
          clearInterval(timer);
          unfollow();
        };
        send(': ready\n\n');
      },
      cancel: () => stop(),
    });
    return c.body(body, 200, {
      'Content-Type': 'text/event-stream',
      'Cache-Control': 'no-store',
      'X-Accel-Buffering': 'no',
    });
  });

  return routes;
}
