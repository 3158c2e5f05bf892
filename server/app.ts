import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { createApi } from './api';
import { publishedPresets } from './api/admin/prompts';
import { chatGptCallback } from './api/ai/chatGptSignIn';
import { authRoutes } from './backend/auth/routes';
import { functionRoutes } from './backend/functions/routes';
import { storageRoutes } from './backend/storage/routes';
import type { Catalog } from './backend/tables/catalog';
import { tableRoutes } from './backend/tables/routes';
import type { ServerContext } from './context';
import { bearerToken, limitBodies } from './http/body';
import { keepUnread } from './http/unreadReplies';
import { ConcurrencyLimit } from './shares/waiting';

const HEALTH_TIMEOUT_MS = 5000;

/**
 * Whether the database answers. The question has a turn of its own, and one serves all who ask meanwhile: a flood of
 * requests must not make a server look ill, which its supervisor would then restart.
 */
function healthCheck({ database }: ServerContext): () => Promise<boolean> {
  let running: Promise<boolean> | undefined;
  const ask = () => {
    const answer = database.asService((sql) => sql.query('select 1'), 'health').then(Boolean, () => false);
    return Promise.race([answer, sleep(HEALTH_TIMEOUT_MS, false, { ref: false })]);
  };
  return () => {
    running ??= ask().finally(() => {
      running = undefined;
    });
    return running;
  };
}

/** Everything that answers at the server's one address. */
export function createApp(context: ServerContext, catalog: Catalog, client: Hono): Hono {
  const app = new Hono();
  const isHealthy = healthCheck(context);
  // Load balancers ask under any name.
  app.get('/health', async (c) =>
    (await isHealthy()) ? c.json({ status: 'ok' }) : c.json({ status: 'unavailable' }, 503),
  );
  // Of one account's requests, one starts in each turn of the event loop: hundreds at once would fill a whole turn. All
  // visitors together count as one account, whatever tokens they make up.
  const starts = new ConcurrencyLimit({ ofAccount: 1 });
  app.use((c, next) => starts.run(() => nextTurn(), context.tokens.ownerOf(bearerToken(c) ?? '') ?? '').then(next));
  app.use(keepUnread(context));
  // Whoever uses the browser next could read in its cache what this one was told. Files decide for themselves.
  app.use(async (c, next) => {
    await next();
    if (!c.res.headers.has('Cache-Control')) c.res.headers.set('Cache-Control', 'no-store');
  });
  app.use(async (c, next) => {
    if (!context.addresses.isHost(new URL(c.req.url).host)) {
      return c.text('This server does not answer under this address. If it should, name the address in SITE_URL.', 421);
    }
    // CORS only hides the reply from a foreign page; the request itself would still be carried out.
    const origin = c.req.header('Origin');
    if (origin === undefined || c.req.method === 'GET' || context.addresses.isClient(origin)) return next();
    const error = 'Pages of this origin may not call this server. If they should, name their address in SITE_URL.';
    return c.json({ error, code: 'forbidden_origin' }, 403);
  });
  const allowOrigins = cors({
    origin: (origin) => (context.addresses.isClient(origin) ? origin : null),
    credentials: true,
    allowMethods: ['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE'],
    exposeHeaders: [
      'X-Partial-Results',
      'X-TalvoMindra-Comments-Available',
      'Content-Range',
      'Content-Disposition',
      'X-TalvoMindra-List-End',
    ],
    maxAge: 600,
  });
  // A browser asks for a script with and without its origin. Answers that vary by it would not serve both from its cache.
  app.use((c, next) => (c.req.path.startsWith('/assets/') ? next() : allowOrigins(c, next)));
  app.use(limitBodies(context));
  app.route('/auth/v1', authRoutes(context));
  app.route('/rest/v1', tableRoutes(context, catalog));
  app.route('/storage/v1', storageRoutes(context));
  app.route('/functions/v1', functionRoutes(context));
  app.route('/api', publishedPresets(context));
  const api = createApi(context);
  app.route('/api', api);
  app.all('/api/*', (c) => c.json({ error: 'There is nothing at this address.', code: 'not_found' }, 404));
  // Clients ask for their membership at the bare address too.
  app.post('/auth/ensure-membership', (c) => api.fetch(c.req.raw));
  app.route('/', chatGptCallback(context));
  app.route('/', client);
  return app;
}
