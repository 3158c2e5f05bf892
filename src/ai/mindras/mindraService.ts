/*
 * Talks to the /v1/mindras endpoints and turns the replies into MindraItem values. Requests pass
 * through mindraRequest, and the normalizers then fill gaps with defaults, so callers get complete
 * items even from sparse replies. Calls that change stored Mindras run inside makeOnce and send
 * along the change it supplies, or that change's name; listing and drafting do without it.
 * Failures reject and are left to the caller.
 */
import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import { makeOnce } from '../../data/autosave/reconnect';
import { asRecord, type JsonRecord, nonEmptyText } from '../../shared/json';

export interface MindraFile {
  id: string;
  name: string;
  extractionStatus: string;
  chunkCount: number;
  retrievalMode: string;
}

export interface MindraFields {
  name: string;
  description: string;
  instructions: string;
  scopes: { app: boolean; outlook: boolean };
}

/** What was changed of a Mindra. */
export type MindraEdits = Partial<Omit<MindraFields, 'scopes'>> & { scopes?: Partial<MindraFields['scopes']> };

export interface MindraItem extends MindraFields {
  /** Empty for one that is not saved. */
  id: string;
  files: MindraFile[];
}

/**
 * Missing fields are derived from the others. Without a status, an excerpt means 'indexed' and
 * none means 'stored'; without a mode, a chunkCount of 3 gives 'lexical' and 0 gives 'stored'.
 */
function normalizeFile(value: unknown): MindraFile {
  const file = asRecord(value);
  // A missing or non-numeric count becomes NaN, which is falsy and ends up as 0.
  const chunkCount = Number(file.chunkCount) || 0;
  return {
    id: nonEmptyText(file.id) ?? '',
    name: nonEmptyText(file.name) ?? 'Untitled file',
    extractionStatus: nonEmptyText(file.extractionStatus) ?? (file.excerpt ? 'indexed' : 'stored'),
    chunkCount,
    retrievalMode: nonEmptyText(file.retrievalMode) ?? (chunkCount > 0 ? 'lexical' : 'stored'),
  };
}

/**
 * A scope is off only when the reply says exactly false, so a reply without scopes has both on.
 * The name falls back to the title before the placeholder is used.
 */
function normalizeMindra(value: unknown): MindraItem {
  const item = asRecord(value);
  const scopes = asRecord(item.scopes);
  return {
    id: nonEmptyText(item.id) ?? '',
    name: nonEmptyText(item.name) ?? nonEmptyText(item.title) ?? 'Untitled Mindra',
    description: nonEmptyText(item.description) ?? '',
    instructions: nonEmptyText(item.instructions) ?? '',
    scopes: { app: scopes.app !== false, outlook: scopes.outlook !== false },
    files: Array.isArray(item.files) ? item.files.map(normalizeFile) : [],
  };
}

/**
 * Both conditions must hold: 'indexed' with 0 chunks still reads "Stored only". With 5 chunks,
 * 'semantic' gives "Semantic index" and another mode gives "Indexed".
 */
export function describeMindraIndexState({ extractionStatus, chunkCount, retrievalMode }: MindraFile): string {
  if (extractionStatus !== 'indexed' || chunkCount <= 0) return 'Stored only';
  return retrievalMode === 'semantic' ? 'Semantic index' : 'Indexed';
}

/**
 * The options are spread last, so a fallbackMessage among them would win over the argument.
 */
async function mindraRequest(path: string, fallbackMessage: string, options: ApiRequestOptions): Promise<JsonRecord> {
  const reply = await apiRequest<unknown>(`/v1/mindras${path}`, {
    fallbackMessage,
    ...options,
  });
  return asRecord(reply);
}

/**
 * Encoding keeps an id that contains a slash or a question mark within one path segment.
 */
const pathOf = (id: string) => `/${encodeURIComponent(id)}`;

export const mindraService = {
  /** All of them, unless a `limit` asks for one page. */
  async listMindras(query: { scope?: 'app' | 'outlook'; offset?: number; limit?: number } = {}) {
    const reply = await mindraRequest('', 'Failed to load Mindras', { query });
    const mindras = Array.isArray(reply.mindras) ? reply.mindras.map(normalizeMindra) : [];
    // Without a nextOffset in the reply this is NaN, so look at hasMore before using it.
    return { mindras, hasMore: reply.hasMore === true, nextOffset: Number(reply.nextOffset) };
  },

  async createMindra(fields: MindraFields): Promise<MindraItem> {
    const reply = await makeOnce((change) =>
      mindraRequest('', 'Failed to create Mindra', {
        method: 'POST',
        body: { ...fields, request_id: change.name },
        change,
      }),
    );
    return normalizeMindra(reply.mindra);
  },

  /** Changes these fields and no others. */
  async updateMindra(id: string, body: MindraEdits): Promise<MindraItem> {
    // The editor puts this item into its list whole. The reply must therefore hold the full
    // Mindra: a field it leaves out would show its default, not the stored value.
    return normalizeMindra(
      (
        await makeOnce((change) =>
          mindraRequest(pathOf(id), 'Failed to update Mindra', { method: 'PUT', body, change }),
        )
      ).mindra,
    );
  },

  async deleteMindra(id: string): Promise<void> {
    // The reply's content is not used. The editor takes a rejection with status 404 as already
    // deleted.
    await makeOnce((change) => mindraRequest(pathOf(id), 'Failed to delete Mindra', { method: 'DELETE', change }));
  },

  async generateMindraDraft(body: { prompt: string; context: Omit<MindraFields, 'scopes'> }): Promise<MindraItem> {
    const reply = await mindraRequest('/generate-draft', 'Failed to generate Mindra draft', { method: 'POST', body });
    // A draft without a name comes back as "Untitled Mindra". The editor takes only the three
    // texts from it.
    return normalizeMindra(reply.draft);
  },

  async uploadMindraFiles(id: string, files: readonly File[]): Promise<MindraItem> {
    // The form data is built inside the callback because it needs the name of the change.
    // Appending under the same key sends the files as several values of one field.
    const reply = await makeOnce(({ name }) => {
      const body = new FormData();
      body.append('request_id', name);
      for (const file of files) body.append('files', file);
      return mindraRequest(`${pathOf(id)}/files`, 'Failed to upload Mindra files', { method: 'POST', body });
    });
    return normalizeMindra(reply.mindra);
  },
};
