/*
 * Sends export ZIPs to the import endpoints and reads back the state of import jobs. Replies from
 * the upload, the status and the history all pass through normalizeImportJob, so callers see one
 * shape. An upload carries an id made up before the first attempt, which lets a lost answer be
 * looked up before the file is sent a second time.
 */
import { ApiError, type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import { isUnreachable, makeOnce } from '../../data/autosave/reconnect';
import { logged } from '../../data/logged';
import { generateUuid } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import { type ImportJob, normalizeImportJob } from './importJob';

export function assertImportFileType({ name }: Pick<File, 'name'>): void {
  // Only the text after the last dot counts, without regard to case: "Notes.backup.ZIP" gives
  // ".zip" and passes. A name without a dot gives an empty extension, which the message reports as
  // "unknown".
  const extension = name.includes('.') ? name.slice(name.lastIndexOf('.')).toLowerCase() : '';
  if (extension === '.zip') return;
  throw new Error(
    `Unsupported import file type "${extension || 'unknown'}". Upload a Notion export ZIP (.zip). Audio files should use the recording/transcription workflow.`,
  );
}

const request = (path: string, options: ApiRequestOptions, failure: string, logLine: string): Promise<unknown> =>
  logged(logLine, () =>
    apiRequest(path, { fallbackMessage: (status) => `${failure} with status ${status}`, ...options }),
  );

/** The import of an upload whose answer got lost; null when it has not arrived, and can be sent again. */
async function findImport(requestId: string, file: File): Promise<unknown> {
  try {
    return await apiRequest(`/v1/import/status/${requestId}`);
  } catch (error) {
    // Only a 404 proves that the upload is not there. Any other failure leaves this question open,
    // so it is thrown on instead of leading to a second upload.
    if (!(error instanceof ApiError && error.status === 404)) throw error;
  }
  // A file that has changed since fails like a lost connection, however often it is sent.
  await file.slice(0, 1).arrayBuffer();
  return null;
}

export const ImportService = {
  async uploadFile(
    file: File | undefined,
    userId: string,
    onUploadProgress?: (fraction: number) => void,
  ): Promise<ImportJob> {
    if (!file || !userId) throw new Error('File and user ID are required.');
    assertImportFileType(file);
    // Made once, outside send, so that each attempt carries the same request_id. With a fresh id
    // per attempt, findImport would ask for an upload that the server never saw.
    const requestId = generateUuid();
    const body = new FormData();
    body.append('request_id', requestId);
    body.append('userId', userId);
    // The times in an export are those of the person who made it, and name no zone.
    body.append('timeZone', Intl.DateTimeFormat().resolvedOptions().timeZone);
    body.append('file', file, file.name);
    const options = { method: 'POST', body, onUploadProgress } as const;
    const send = () => request('/v1/import', options, 'File upload failed', 'Error uploading file for import:');
    // An answer that refuses the upload is thrown on at once. Only an unreachable server leads to
    // makeOnce, whose callback first looks for the import and sends again only when findImport
    // gives null.
    const job = await send().catch((error: unknown) => {
      if (!isUnreachable(error)) throw error;
      return makeOnce(async () => (await findImport(requestId, file)) ?? send());
    });
    return normalizeImportJob(job);
  },

  async getImportStatus(importId: string): Promise<ImportJob> {
    if (!importId) throw new Error('Import ID is required.');
    const path = `/v1/import/status/${encodeURIComponent(importId)}`;
    return normalizeImportJob(await request(path, {}, 'Failed to get import status', 'Error getting import status:'));
  },

  async listImportHistory({ limit }: { limit?: number } = {}): Promise<ImportJob[]> {
    // A missing limit, 0 or text that is no number becomes 20; the rest is held between 1 and 50,
    // so -5 gives 1 and 200 gives 50.
    const query = { limit: Math.min(50, Math.max(1, Number(limit) || 20)) };
    const reply = await request(
      '/v1/import/history',
      { query },
      'Failed to list import history',
      'Error listing import history:',
    );
    const { imports } = asRecord(reply);
    return Array.isArray(imports) ? imports.map(normalizeImportJob) : [];
  },
};
