import { ApiError, apiFetch } from '../../core/backend/apiRequest';
import { createSharedRequest } from '../../core/sharedRequest';
import { errorText } from '../../shared/errorText';
import { asRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { mergePageChildrenIntoContent, transformBlockToPage } from '../../shared/pageRecords';
import type { BlockRecord, JsonRecord, PageRecord } from '../../shared/records';
import { findDocument, savePageBeforeReading } from './openPages';

export const pagePath = (pageId: string) => `/v1/pages/${encodeURIComponent(pageId)}`;

/** The body of an error response; empty when it is not a JSON object. */
export async function readRefusal(reply: Response): Promise<JsonRecord> {
  return asRecord(await reply.json().catch(() => null));
}

/** Everything that a refusal says, which helps to find the cause. */
function describeApiError({ error, message, details, code, authDiagnostics }: JsonRecord): string {
  const parts = [
    nonEmptyText(error),
    message === error ? null : nonEmptyText(message),
    nonEmptyText(details),
    code ? `code: ${code}` : null,
    authDiagnostics ? `authDiagnostics: ${JSON.stringify(authDiagnostics)}` : null,
  ].filter((part) => part !== null);
  return parts.join(' | ');
}

/** The error of a refused request. */
export async function failedReply(reply: Response, fallback: string): Promise<ApiError> {
  const body = await readRefusal(reply);
  const text = describeApiError(body) || `${fallback} (${reply.status})`;
  return new ApiError(text, reply.status, nonEmptyText(body.code), body);
}

/** What the page API sends: a page, or from older servers its stored row, which has no title of its own. */
function toPage(record: PageRecord | BlockRecord): PageRecord {
  return 'title' in record && record.title ? record : transformBlockToPage(record as BlockRecord);
}

const databases = createSharedRequest({
  lifetime: Number.POSITIVE_INFINITY,
  load: async (databaseId: string): Promise<PageRecord> => {
    const reply = await apiFetch(pagePath(databaseId));
    if (!reply.ok) throw await failedReply(reply, 'Failed to load database');
    const page = toPage(await reply.json());
    if (page.type !== 'database' || page.in_trash || page.archived) throw new Error('There is no such database.');
    return page;
  },
});

/** A database by its id, for lists that hold rows of it; null when it cannot be read. */
export async function getNativeDatabaseParentViaApi(databaseId: string): Promise<PageRecord | null> {
  try {
    return await databases.get(databaseId);
  } catch (error) {
    logger.warn('[PageService] Failed to hydrate missing database parent from native list', {
      databaseId,
      error: errorText(error, 'Unknown error'),
    });
    return null;
  }
}

async function fetchPage(pageId: string, includeChildren: boolean, accessToken?: string): Promise<PageRecord> {
  const reply = await apiFetch(pagePath(pageId), {
    query: includeChildren ? { include: 'children' } : {},
    accessToken,
    cache: 'no-store',
  });
  if (!reply.ok) throw await failedReply(reply, 'Failed to load page');
  return reply.json();
}

/** One page as the server has it, its child blocks merged into its text; read with `accessToken` when one is given. */
export async function getPageViaApi(
  pageId: string,
  { includeChildren = true, accessToken }: { includeChildren?: boolean; accessToken?: string } = {},
): Promise<PageRecord> {
  const page = await fetchPage(pageId, includeChildren, accessToken);
  return mergePageChildrenIntoContent(page, page.children);
}

/** One page as the server has it, after what was edited here a moment ago was saved. */
export async function readStoredPage(pageId: string): Promise<PageRecord> {
  try {
    await savePageBeforeReading(pageId);
    const page = await fetchPage(pageId, true);
    return mergePageChildrenIntoContent(page, page.children);
  } catch (error) {
    logger.error('Error fetching page:', error);
    throw error;
  }
}

/** One page as it is here: with what was edited in it and could not be saved yet. */
export async function getPage(pageId: string): Promise<PageRecord> {
  const stored = await readStoredPage(pageId);
  const document = findDocument(pageId);
  document?.receive(stored);
  return document ? { ...stored, ...document.toLoadedPage(), updated_at: stored.updated_at } : stored;
}

/** Whether the account of this token may open the page. It need not be the one that is signed in. */
export async function probePageAccess(pageId: string, accessToken: string): Promise<boolean> {
  if (!pageId || !accessToken) return false;
  const reply = await apiFetch(pagePath(pageId), { accessToken });
  if (reply.ok) return true;
  if (reply.status === 403 || reply.status === 404) return false;
  throw await failedReply(reply, 'Failed to check page access');
}

export async function getVersionHistory(pageId: string): Promise<JsonRecord[]> {
  const { version_history } = asRecord((await getPage(pageId)).metadata);
  return Array.isArray(version_history) ? version_history : [];
}
