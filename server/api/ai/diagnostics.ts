/*
 * Lets operators read the log of AI requests page by page and test whether a provider answers.
 * Both log routes share one reader, which takes a provider or null, and the operator check runs
 * before the log is queried or a provider is called. The test sends a model listing through
 * `callProvider` and replies with its duration.
 */
import { type Context, Hono } from 'hono';
import type { ServerContext } from '../../context';
import { isOperator } from '../../operators';
import { type ApiEnv, ApiFailure, wholeNumber } from '../frame';
import { fetchModels, MODEL_LIST_TIMEOUT_MS } from './modelLists';
import { parseProvider, parseService } from './providers';
import { callProvider } from './requestLog';

export function diagnostics(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  async function requireOperator(c: Context<ApiEnv>): Promise<void> {
    if (await isOperator(context.database, c.get('caller'))) return;
    throw new ApiFailure(403, 'Only operators can open the provider diagnostics.', 'forbidden');
  }

  async function readLogs(c: Context<ApiEnv>, provider: string | null) {
    await requireOperator(c);
    const page = wholeNumber(c.req.query('page'), 1, 1);
    const pageSize = wholeNumber(c.req.query('pageSize'), 20, 1, 100);
    // Both queries share this filter, so the total counts the same rows that are paged. A null
    // provider matches every row, and the cast gives Postgres a type for a parameter that may be
    // null.
    const matching = 'from talvo_mindra.ai_requests where $1::text is null or provider = $1';
    return context.database.asUser(c.get('caller'), async (sql) => {
      // Ordering by `id` after the time keeps rows of the same moment from moving between pages.
      // Page 3 at 20 rows skips 40.
      const logs = await sql.query(
        `select id, created_at as timestamp, provider, model, status, latency_ms, prompt_tokens as "promptTokens",
           completion_tokens as "completionTokens", cost_usd, error, extras
         ${matching} order by created_at desc, id limit $2 offset $3`,
        [provider, pageSize, (page - 1) * pageSize],
      );
      const [count] = await sql.query<{ total: number }>(`select count(*)::int as total ${matching}`, [provider]);
      const total = count?.total ?? 0;
      // 41 rows at 20 a page make 3 pages, and an empty log still has 1.
      return { logs, pagination: { page, pageSize, total, pages: Math.max(1, Math.ceil(total / pageSize)) } };
    });
  }

  api.get('/v1/ai/logs', async (c) => c.json(await readLogs(c, null)));
  api.get('/v1/ai/providers/:provider/logs', async (c) =>
    c.json(await readLogs(c, parseService(c.req.param('provider')))),
  );

  // Listing models proves the address and the key, and costs nothing.
  api.post('/v1/ai/providers/:provider/verify', async (c) => {
    await requireOperator(c);
    const provider = parseProvider(c.req.param('provider'));
    const call = { provider, model: null, purpose: 'verification', timeoutMs: MODEL_LIST_TIMEOUT_MS };
    // The clock starts inside the callback, so what `callProvider` does before invoking it is not
    // counted. The listed models are dropped.
    const latency = await callProvider(context, c.get('caller'), call, async (connection, signal) => {
      const start = performance.now();
      await fetchModels(provider, connection, signal);
      return Math.round(performance.now() - start);
    });
    return c.json({ latency_ms: latency });
  });

  return api;
}
