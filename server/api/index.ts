import type { Hono } from 'hono';
import type { ServerContext } from '../context';
import { type ApiEnv, createFrame } from './frame';
import { pages } from './pages';

/** The REST API below `/api`: one file a resource, each joined here with `api.route('/', resource(context))`. */
export function createApi(context: ServerContext): Hono<ApiEnv> {
  const api = createFrame(context);
  api.route('/', pages(context));
  return api;
}
