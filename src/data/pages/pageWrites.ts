import { ApiError, type ApiFetchOptions, apiFetch, apiRequest } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { type NamedChange, nameHeader } from '../../core/backend/changeNames';
import { generateUuid } from '../../shared/ids';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { toListedPage, transformBlockToPage } from '../../shared/pageRecords';
import type { BlockRecord, JsonRecord, PageRecord } from '../../shared/records';
import { extractTitleFromProperties } from '../../shared/titles';
import { makeOnce } from '../autosave/reconnect';
import { buildVisibilityFilter, requireUserId } from '../currentUser';
import { failedReply, pagePath } from './pageApi';
import { clearNativePageListCache } from './pageList';

const CONFLICT = 'block_update_conflict';

/** Whether a save was refused because the page has changed since the revision that it named. */
export function isUpdateConflict(error: unknown): boolean {
  return error instanceof ApiError && error.status === 409 && error.code === CONFLICT;
}

/** Logs a refusal with what the server said; the caller shows the message. */
async function logged<T>(message: string, work: () => Promise<T>, refusal?: string): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (isUpdateConflict(error)) logger.info(message, 'the page has changed meanwhile');
    else {
      if (refusal && error instanceof ApiError) logger.error(refusal, error.status, 'and body:', error.body);
      logger.error(message, error);
    }
    throw error;
  }
}

const emptyPage = () =>
  JSON.stringify([{ id: generateUuid(), type: 'paragraph', children: [{ text: '' }], properties: {} }]);

export function createPage(
  fields: JsonRecord = {},
  { keepalive }: Pick<ApiFetchOptions, 'keepalive'> = {},
): Promise<PageRecord> {
  return logged('Error creating page:', async () => {
    const body = {
      // One request id makes one page, however often it is sent.
      request_id: generateUuid(),
      ...fields,
      title: fields.title || 'Untitled',
      content: fields.content || emptyPage(),
    };
    const send = () => apiFetch('/v1/pages', { method: 'POST', body, isRepeatable: true, keepalive });
    // Whoever brings an id of their own sends it again by themselves.
    const reply = await (fields.request_id ? send() : makeOnce(send));
    if (!reply.ok) throw await failedReply(reply, 'Failed to create page');
    clearNativePageListCache();
    return reply.json();
  });
}

/**
 * Saves some fields of a page; `properties` and `metadata` are merged key by key on the server. The error carries
 * `status` and `code`: 409 with "block_update_conflict" refuses an `expected_updated_at` that is no longer right.
 */
export function updatePage(
  pageId: string,
  patch: JsonRecord,
  { keepalive, change }: Pick<ApiFetchOptions, 'keepalive' | 'change'> = {},
): Promise<PageRecord> {
  return logged(
    'Error updating page:',
    async () => {
      const content = typeof patch.content === 'string' ? patch.content : undefined;
      const page = await apiRequest<PageRecord>(pagePath(pageId), {
        method: 'PUT',
        body: change?.sentIn ? { ...patch, sent_in: change.sentIn } : patch,
        // The text that is sent need not come back, and a conflict comes without an error in the browser's console.
        ...(content !== undefined && { headers: { Prefer: 'return=minimal, conflict=reply' } }),
        fallbackMessage: 'Failed to update page',
        // A page moves with everything below it, which may take long.
        isSave: !('parent_id' in patch),
        keepalive,
        change,
      }).then((reply) => {
        if (asRecord(reply).code === CONFLICT) throw new ApiError('The page has changed.', 409, CONFLICT);
        return reply;
      });
      clearNativePageListCache();
      return content === undefined ? page : { content, ...page };
    },
    'Update page failed with status:',
  );
}

/** Remembers when a page was opened. Nothing depends on it, so it never fails. */
export async function markPageOpened(
  pageId: string,
  openedAt: string = new Date().toISOString(),
): Promise<PageRecord | null> {
  try {
    return await apiRequest<PageRecord>(pagePath(pageId), {
      method: 'PUT',
      body: { metadata: { last_opened_at: openedAt } },
      // A page's text can hold megabytes.
      headers: { Prefer: 'return=minimal' },
      fallbackMessage: 'Unknown error',
      // Whoever only looks at it is gone soon.
      keepalive: true,
    });
  } catch (error) {
    logger.warn('[PageService.markPageOpened] Failed to persist last_opened_at:', pageId, error);
    return null;
  }
}

function deletePage(
  pageId: string,
  permanent: boolean,
  condition?: 'only_from_trash' | 'unless_shown' | false,
): Promise<JsonRecord> {
  return logged(
    permanent ? 'Error permanently deleting page:' : 'Error moving page to trash:',
    async () => {
      const reply = await makeOnce((change) =>
        apiRequest<JsonRecord>(pagePath(pageId), {
          method: 'DELETE',
          query: { permanent: permanent ? 'true' : null, ...(condition && { [condition]: 'true' }) },
          change,
          fallbackMessage: permanent ? 'Failed to permanently delete page' : 'Failed to move page to trash',
        }),
      );
      clearNativePageListCache();
      return reply;
    },
    permanent ? 'Permanent delete failed:' : 'Move to trash failed with status:',
  );
}

export const moveToTrash = (pageId: string): Promise<JsonRecord> => deletePage(pageId, false);

/**
 * Moves a database to the trash whose block was removed from a page. False when it was left alone: it stands below
 * another page by now, or in the text of this one again.
 */
export async function moveToTrashFrom(parentId: string, pageId: string): Promise<boolean> {
  const { data, error } = await BackendClient.from<BlockRecord>('blocks')
    .select('parent_id')
    .eq('id', pageId)
    .maybeSingle();
  if (error) throw error;
  return data?.parent_id === parentId && (await deletePage(pageId, false, 'unless_shown')).success !== false;
}

/** With `onlyFromTrash`, the server refuses with the code "not_in_trash" when the page was restored meanwhile. */
export const deletePermanently = (pageId: string, { onlyFromTrash = false } = {}): Promise<JsonRecord> =>
  deletePage(pageId, true, onlyFromTrash && 'only_from_trash');

export function restoreFromTrash(pageId: string): Promise<PageRecord> {
  return logged('Error restoring page from trash:', async () => {
    const userId = await requireUserId();
    const data = await makeOnce(async (change) => {
      const { data, error } = await BackendClient.from<BlockRecord>('blocks')
        .update({ in_trash: false, last_edited_by: userId, updated_at: new Date().toISOString() })
        .eq('id', pageId)
        .or(buildVisibilityFilter(userId))
        .setHeader(...nameHeader(change))
        .select('*')
        .maybeSingle();
      if (error) throw error;
      return data;
    });
    if (!data) throw new Error(`Page with ID ${pageId} not found or access denied`);
    logger.debug('[PageService] Successfully restored from trash:', pageId);
    clearNativePageListCache();
    // Only the text of its page tells open windows that the database stands there again.
    if (data.type === 'database' && data.parent_id) {
      await updatePage(pageId, { parent_id: data.parent_id }).catch(() => {});
    }
    return transformBlockToPage(data);
  });
}

/** Restoring a page gives it its place again, which it may have left since somebody else has restored it. */
export async function restoreIfTrashed(pageId: string): Promise<void> {
  const { data, error } = await BackendClient.from<BlockRecord>('blocks')
    .select('in_trash')
    .eq('id', pageId)
    .maybeSingle();
  if (error) throw error;
  if (data?.in_trash) await restoreFromTrash(pageId);
}

/** The person's deleted pages and databases, the latest first, without their text. */
export function getTrashedPages(): Promise<PageRecord[]> {
  return logged('Error fetching trashed pages:', async () => {
    const { data, error } = await BackendClient.from<BlockRecord>('blocks')
      .select('id,type,parent_id,database_id,teamspace_id,position,properties,created_at,updated_at')
      .eq('created_by', await requireUserId())
      .eq('in_trash', true)
      .in('type', ['page', 'database', 'database_row'])
      .order('updated_at', { ascending: false });
    if (error) throw error;
    return (data ?? []).map(toListedPage);
  });
}

/** Moves a page below another one ("root" for the top level) and into a teamspace ("none" for the private section). */
export function moveBlock(
  pageId: string,
  parentId?: string | null,
  teamspaceId?: string | null,
  position?: number | null,
  change?: NamedChange,
): Promise<PageRecord> {
  const place = {
    parent_id: !parentId || parentId === 'root' ? null : parentId,
    teamspace_id: !teamspaceId || teamspaceId === 'none' ? null : teamspaceId,
    ...(typeof position === 'number' && { position }),
  };
  return updatePage(pageId, place, { change });
}

export interface AvailableDatabase {
  id: string;
  title: string;
  created_at: string;
}

/** The databases that a relation or a link may point to, newest first. */
export async function getAvailableDatabases(): Promise<AvailableDatabase[]> {
  const { data, error } = await BackendClient.from<BlockRecord>('live_pages')
    .select('id,properties,created_at')
    .eq('type', 'database')
    .order('created_at', { ascending: false });
  if (error) throw error;
  return (data ?? []).map(({ id, properties, created_at }) => ({
    id,
    title: extractTitleFromProperties(asRecord(properties)),
    created_at,
  }));
}
