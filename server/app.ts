import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { createApi } from './api';
import { authRoutes } from './backend/auth/routes';
import { storageRoutes } from './backend/storage/routes';
import type { Catalogue } from './backend/tables/catalogue';
import { tableRoutes } from './backend/tables/routes';
import type { ServerContext } from './context';

/** Everything that answers at the server's one address. */
export function createApp(context: ServerContext, catalogue: Catalogue): Hono {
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
        'X-Total-Count',
      ],
      maxAge: 600,
    }),
  );
  app.get('/health', (c) => c.json({ status: 'ok' }));
  app.route('/auth/v1', authRoutes(context));
  app.route('/rest/v1', tableRoutes(context, catalogue));
  app.route('/storage/v1', storageRoutes(context));
  app.route('/api', createApi(context));
  app.all('/api/*', (c) => c.json({ error: 'There is nothing at this address.', code: 'not_found' }, 404));
  return app;
}
