/*
 * Tells a client which models it can choose from for a provider. `listModels` takes them from the
 * settings for one provider and otherwise asks the provider's own address through `fetchModels`,
 * which is exported so that other code can bring its own connection and time limit. Replies of
 * different shapes are reduced to an id and a name, filtered and sorted.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';
import type { ApiEnv } from '../frame';
import { connect, hasCredential } from './connections';
import { failureOfReply, missingCredential, toProviderFailure } from './providerFailures';
import { type Connection, MODEL_PROVIDERS, type ProviderId, parseProvider } from './providers';

export const MODEL_LIST_TIMEOUT_MS = 8000;
const CHATGPT_MODELS = 'gpt-5.5,gpt-5.2-codex';
/** Listed by providers, but unable to answer a chat. */
const NOT_FOR_CHAT = /embed|whisper|\btts\b|transcribe|moderation|realtime|\bocr\b|^(davinci|babbage)-|\baqa\b/i;
/** Listed last: the first model replaces a saved one that is not offered, and must answer with text. */
const MAKES_MEDIA = /dall-e|image|sora|veo/i;

/**
 * All fields are optional because providers name their models differently; an entry without a
 * usable id is dropped later.
 */
const entries = z.array(
  z.object({ id: z.string().optional(), name: z.string().nullish(), displayName: z.string().optional() }),
);
const listReply = z.object({ data: entries.nullish(), models: entries.nullish() });

interface ListedModel {
  id: string;
  name: string;
}

export async function fetchModels(
  provider: ProviderId,
  connection: Connection,
  signal: AbortSignal,
): Promise<ListedModel[]> {
  const { authHeaders, modelsPath = '/models' } = MODEL_PROVIDERS[provider];
  // Providers without their own kind of header get the key as a bearer token.
  const headers = authHeaders?.(connection.apiKey) ?? { Authorization: `Bearer ${connection.apiKey}` };
  const reply = await connection.fetch(connection.baseURL + modelsPath, { headers, signal });
  if (!reply.ok) throw await failureOfReply(provider, connection, reply);
  const { data, models } = listReply.parse(await reply.json());
  // `data` wins over `models` when both are present, even if it is empty. Numeric sorting puts
  // "m-9" before "m-10".
  const listed = (data ?? models ?? [])
    .map((entry) => {
      // Where there is no id, the name serves without its prefix, so "models/abc" becomes "abc".
      const id = entry.id ?? entry.name?.replace(/^models\//, '') ?? '';
      return { id, name: entry.displayName ?? id };
    })
    .filter(({ id }) => id && !NOT_FOR_CHAT.test(id))
    .sort((a, b) => a.id.localeCompare(b.id, 'en', { numeric: true }));
  // Both halves keep the sorted order.
  return [...listed.filter(({ id }) => !MAKES_MEDIA.test(id)), ...listed.filter(({ id }) => MAKES_MEDIA.test(id))];
}

async function listModels(context: ServerContext, caller: Caller, provider: ProviderId): Promise<ListedModel[]> {
  if (provider === 'openai-codex') {
    // The setting may separate ids by commas, spaces or line breaks. An unset or empty one falls
    // back to the built-in list.
    const ids = (context.settings.CHATGPT_MODELS || CHATGPT_MODELS).split(/[\s,]+/).filter(Boolean);
    return ids.map((id) => ({ id, name: id }));
  }
  const connection = await connect(context, caller, provider);
  // The time limit covers the request and the reading of its body, but not `connect` above, whose
  // errors also bypass this translation.
  return fetchModels(provider, connection, AbortSignal.timeout(MODEL_LIST_TIMEOUT_MS)).catch((error: unknown) => {
    throw toProviderFailure(provider, connection, error);
  });
}

export function modelLists(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  api.get('/v1/ai/models/:provider', async (c) => {
    const provider = parseProvider(c.req.param('provider'));
    // A missing credential is an expected state here, so the reply is an empty list with a warning
    // and not an error.
    if (!(await hasCredential(context, c.get('caller'), provider))) {
      return c.json({ models: [], warning: missingCredential(provider).message });
    }
    return c.json({ models: await listModels(context, c.get('caller'), provider) });
  });
  return api;
}
