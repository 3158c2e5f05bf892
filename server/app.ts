import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { createApi } from './api';
import { chatGptCallback } from './api/ai/chatGptSignIn';
import { authRoutes } from './backend/auth/routes';
import { functionRoutes } from './backend/functions/routes';
import { storageRoutes } from './backend/storage/routes';
import type { Catalog } from './backend/tables/catalog';
import { tableRoutes } from './backend/tables/routes';
import type { ServerContext } from './context';
import { limitBodies } from './http/body';

/** Everything that answers at the server's one address. */
export function createApp(context: ServerContext, catalog: Catalog, client: Hono): Hono {
  const app = new Hono();
  app.use(
    cors({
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
    }),
  );
  app.use(limitBodies);
  app.get('/health', (c) => c.json({ status: 'ok' }));
  app.route('/auth/v1', authRoutes(context));
  app.route('/rest/v1', tableRoutes(context, catalog));
  app.route('/storage/v1', storageRoutes(context));
  app.route('/functions/v1', functionRoutes(context));
  const api = createApi(context);
  app.route('/api', api);
  app.all('/api/*', (c) => c.json({ error: 'There is nothing at this address.', code: 'not_found' }, 404));
  // Clients ask for their membership at the bare address too.
  app.post('/auth/ensure-membership', (c) => api.fetch(c.req.raw));
  app.route('/', chatGptCallback(context));
  app.route('/', client);
  return app;
}
