/*
 * Lets users list, store and remove their own credentials for AI services. The routes act for the
 * caller found in the request's context and leave the storage to `credentialStore`.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import { holdSession } from '../../backend/auth/openSessions';
import type { ServerContext } from '../../context';
import { type ApiEnv, ApiFailure } from '../frame';
import { parseBody } from '../parseBody';
import { chatGptUnavailableReason } from './chatGptTokens';
import { deleteCredential, listCredentials, saveCredential } from './credentialStore';
import { parseService } from './providers';

/**
 * Trimming comes before the pattern, so a key pasted with a line break at its end passes, while
 * `ab cd` or a blank one is refused.
 */
const newKey = z.object({
  credential: z
    .string()
    .trim()
    .regex(/^[\x21-\x7e]{1,4096}$/, 'a key has no spaces or special characters'),
});

export function providerCredentials(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>().basePath('/v1/ai/provider-credentials');

  api.get('/', async (c) =>
    c.json({
      credentials: await listCredentials(context, c.get('caller')),
      chatGptUnavailable: chatGptUnavailableReason(context),
    }),
  );

  api.put('/:provider', async (c) => {
    const service = parseService(c.req.param('provider'));
    if (service === 'openai-codex') throw new ApiFailure(400, 'ChatGPT is connected by signing in, not with a key.');
    const { credential } = await parseBody(c, newKey);
    // A pasted key comes with no account or expiry date.
    const key = { secret: credential, accountId: null, expiresAt: null };
    const { userId, sessionId } = c.get('caller');
    // This call takes the user's id alone, so the session reaches `holdSession` through the
    // callback, on the `sql` that `saveCredential` supplies.
    return c.json(await saveCredential(context, userId, service, key, (sql) => holdSession(sql, sessionId)));
  });

  // Unlike storing, this also takes `openai-codex`.
  api.delete('/:provider', async (c) => {
    await deleteCredential(context, c.get('caller'), parseService(c.req.param('provider')));
    return c.json({ success: true });
  });

  return api;
}
