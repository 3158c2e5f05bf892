import { apiFetch } from '../../core/backend/apiRequest';
import { deviceTimeZone } from '../../platform/deviceZone';
import { normalizeBlockContent } from '../../shared/blockContent';
import { findBlock } from '../../shared/blocks/blockTree';
import { nonEmptyText } from '../../shared/json';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { TimeoutError } from '../../shared/withTimeout';
import { requireUserId } from '../currentUser';
import { findDocument } from './openPages';
import { pagePath, readRefusal, readStoredPage } from './pageApi';
import { openDocument } from './pageDocument';
import { isPageLocked, isPageTrashed } from './pageFlags';

const CAPABILITIES_TIMEOUT_MS = 15_000;

/** What the server can do for saving shared content; the share flow writes only when both flags are true. */
export interface ShareSaveCapabilities extends JsonRecord {
  create_request_replay?: boolean;
  conditional_content_update?: boolean;
}

export async function getNativeShareSaveCapabilities(): Promise<ShareSaveCapabilities> {
  const controller = new AbortController();
  const timer = setTimeout(() => controller.abort(), CAPABILITIES_TIMEOUT_MS);
  try {
    const reply = await apiFetch('/v1/pages/share-capabilities', {
      cache: 'no-store',
      signal: controller.signal,
    });
    if (reply.status === 401 || reply.status === 403) {
      throw new Error('Authentication expired. Switch accounts or sign in again to finish saving this share.');
    }
    if (reply.status === 404) {
      throw new Error('TalvoMindra’s share-saving service needs an update. Please try again later.');
    }
    if (!reply.ok) {
      throw new Error(
        `TalvoMindra could not check share saving right now (HTTP ${reply.status}). We kept this share ready to retry.`,
      );
    }
    return await reply.json();
  } finally {
    clearTimeout(timer);
  }
}

/** Writing over a text of another form would lose it. */
function holdsBlocks({ content }: PageRecord): boolean {
  try {
    return !content || Array.isArray(JSON.parse(content));
  } catch {
    return false;
  }
}

/**
 * Adds blocks to the end of a page, each at most once, whether the page is open here or not. Fails like a timeout when it
 * could not be saved yet: the blocks stay in the page, and are sent later.
 */
export async function appendToPage(pageId: string, blocks: readonly EditorBlock[]): Promise<PageRecord> {
  const ids = new Set(blocks.map(({ id }) => (typeof id === 'string' ? id.trim() : '')));
  if (blocks.length === 0 || ids.size !== blocks.length || ids.has('')) {
    throw new Error('This share has invalid block IDs. Cancel it and share the content again.');
  }
  const open = findDocument(pageId);
  const page = open?.page ?? (await readStoredPage(pageId));
  if (isPageTrashed(page) || page.archived) throw new Error('Restore this page before appending a share.');
  if (isPageLocked(page)) {
    throw new Error('Unlock this page before appending shared content, or choose another destination.');
  }
  if (!open && !holdsBlocks(page)) {
    throw new Error('Could not read this page’s content safely. Reload it or save the share as a new page.');
  }
  const document = open ?? openDocument(page, await requireUserId());
  const missing = normalizeBlockContent(blocks, { recoverImages: false }).filter(
    ({ id }) => !findBlock(document.blocks, id),
  );
  if (missing.length > 0) document.edit([...document.blocks, ...missing]);
  if (!(await document.queue.flushQueue())) {
    throw new TimeoutError('The shared content is not saved yet. Check your connection and retry saving.');
  }
  return document.toLoadedPage();
}

export type PageExportFormat = 'md' | 'html' | 'pdf' | 'csv';

/** The exported file as the server sent it: reading it as text would take away the mark of UTF-8. */
export async function exportPage(
  pageId: string,
  format: PageExportFormat = 'md',
  { includeChildren = false }: { includeChildren?: boolean } = {},
): Promise<Blob> {
  const reply = await apiFetch(`${pagePath(pageId)}/export`, {
    query: { format, timeZone: deviceTimeZone(), ...(includeChildren && { include_children: 'true' }) },
    isRepeatable: false,
  });
  if (!reply.ok) {
    const { error, message, suggestion } = await readRefusal(reply);
    const text = [nonEmptyText(error) ?? nonEmptyText(message), nonEmptyText(suggestion)].filter(Boolean).join(' ');
    throw new Error(text || `Failed to export page (HTTP ${reply.status}).`);
  }
  return reply.blob();
}
