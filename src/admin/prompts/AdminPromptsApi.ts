/*
 * Talks to the server for the prompts screens and turns loosely typed JSON into small typed
 * results. Calls under /admin/prompts/ go through one request helper, which reads the body, throws
 * on failure and hands back a plain record; storedOf and versionOf then pick out the fields the
 * screens use. The published snapshot is read from a different path with a direct fetch, but
 * shares the same body reader and error builder. No state is kept here, so callers hold whatever
 * they get back.
 */
import { type ApiFetchOptions, apiFetch } from '../../core/backend/apiRequest';
import { buildApiUrl } from '../../core/config';
import { asRecord, type JsonRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { type ComposedPrompt, type PromptOverrides, textOrEmpty } from '../../shared/promptOverrides';
import type { OverrideChanges } from './promptEdits';

export interface StoredPrompts {
  overrides: PromptOverrides;
  blockId: string | null;
  updatedAt: string | null;
}

export interface PublishedInfo {
  version: number;
  updatedAt: string | null;
}

/**
 * The body is read as text first, so an empty one gives an empty record instead of a parse error.
 * Text that is not JSON is logged and also gives an empty record, which leaves the HTTP status to
 * decide whether the call failed.
 */
async function readJsonBodySafely(response: Response): Promise<JsonRecord> {
  const text = await response.text();
  try {
    return text ? asRecord(JSON.parse(text)) : {};
  } catch (error) {
    logger.error('JSON parse error:', error);
    return {};
  }
}

const failure = (response: Response, body: JsonRecord, what: string) =>
  new Error(nonEmptyText(body.error) ?? `Failed to ${what} (${response.status})`);

/**
 * A call fails on a bad status or on an explicit success: false in the body, so a 200 reply can
 * still throw. A body without a success field passes.
 */
async function request(path: string, what: string, options: ApiFetchOptions = {}): Promise<JsonRecord> {
  const response = await apiFetch(`/admin/prompts/${path}`, options);
  const body = await readJsonBodySafely(response);
  if (!response.ok || body.success === false) throw failure(response, body, what);
  return body;
}

const versionOf = ({ version }: JsonRecord) => (typeof version === 'number' ? version : 0);

const storedOf = (body: JsonRecord): StoredPrompts => ({
  overrides: asRecord(body.overrides),
  blockId: nonEmptyText(body.blockId),
  updatedAt: nonEmptyText(body.updated_at),
});

export const AdminPromptsApi = {
  getOverrides: async () => storedOf(await request('overrides', 'load overrides')),

  /** Changes these entries and no others, and gives the stored set. */
  async changeOverrides(changes: OverrideChanges): Promise<StoredPrompts> {
    const body = await request('overrides', 'save overrides', { method: 'PUT', body: changes });
    // The time shown after a save comes from this machine's clock and replaces any updated_at in
    // the reply.
    return { ...storedOf(body), updatedAt: new Date().toISOString() };
  },

  async composePreview(routeName: string, params: JsonRecord, overrides: unknown): Promise<ComposedPrompt | null> {
    const body = await request('compose', 'compose preview', {
      method: 'POST',
      body: { routeName, params, overrides },
    });
    // A reply without a composed prompt is not an error: the caller gets null and shows no result.
    if (!body.composed) return null;
    const composed = asRecord(body.composed);
    return {
      name: textOrEmpty(composed.name),
      version: versionOf(composed),
      systemPrompt: textOrEmpty(composed.systemPrompt),
    };
  },

  async publish(): Promise<PublishedInfo> {
    const body = await request('publish', 'publish presets', { method: 'POST' });
    return { version: versionOf(body), updatedAt: nonEmptyText(body.updated_at) ?? new Date().toISOString() };
  },

  async getPublishedInfo(): Promise<PublishedInfo> {
    const response = await fetch(buildApiUrl('/prompts/presets'), { credentials: 'include' });
    const body = await readJsonBodySafely(response);
    if (!response.ok) throw failure(response, body, 'load published presets');
    return { version: versionOf(body), updatedAt: nonEmptyText(body.updated_at) };
  },
};
