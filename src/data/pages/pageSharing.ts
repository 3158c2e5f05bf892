import { apiFetch } from '../../core/backend/apiRequest';
import { deviceTimeZone } from '../../platform/deviceZone';
import { asRecord, isPlainRecord, nonEmptyText } from '../../shared/json';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { findDocument } from './openPages';
import { getPage, pagePath, readRefusal } from './pageApi';
import { isPageLocked } from './pageFlags';
import { isUpdateConflict, updatePage } from './pageWrites';

const CAPABILITIES_TIMEOUT_MS = 15_000;
const APPEND_ATTEMPTS = 3;
const KEEPS_CHANGING = 'This page keeps changing. Wait for other edits to finish, then retry the share.';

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
      retryAfterRefresh: true,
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

/** The page's blocks, or null when its text cannot be read: writing then would lose it. */
function readBlocks(page: PageRecord): unknown[] | null {
  const content: unknown = page.content ?? asRecord(page.properties).content;
  if (content === undefined || content === null) return 'content' in page ? [] : null;
  if (typeof content !== 'string') return Array.isArray(content) ? content : null;
  try {
    const blocks: unknown = JSON.parse(content);
    return Array.isArray(blocks) ? blocks : null;
  } catch {
    return null;
  }
}

const idOf = (block: unknown) => (isPlainRecord(block) ? block.id : undefined);

/** Adds shared blocks to the end of a page, each at most once and only on top of the revision that was read. */
export async function appendNativeShareContent(pageId: string, blocks: readonly EditorBlock[]): Promise<PageRecord> {
  const ids = new Set(blocks.map(({ id }) => (typeof id === 'string' ? id.trim() : '')));
  if (blocks.length === 0 || ids.size !== blocks.length || ids.has('')) {
    throw new Error('This share has invalid block IDs. Cancel it and share the content again.');
  }
  for (let attempt = 0; attempt < APPEND_ATTEMPTS; attempt++) {
    const page = await getPage(pageId);
    // The page's own unsaved text would be written over the appended blocks later.
    if (findDocument(pageId)?.isSaved === false) throw new Error(KEEPS_CHANGING);
    if (page.in_trash || page.archived) throw new Error('Restore this page before appending a share.');
    if (isPageLocked(page)) throw new Error('Unlock this page before appending shared content.');
    const current = readBlocks(page);
    if (!current) {
      throw new Error('Could not read this page’s content safely. Reload it or save the share as a new page.');
    }
    const present = new Set(current.map(idOf));
    const missing = blocks.filter(({ id }) => !present.has(id));
    if (missing.length === 0) return page;
    if (!page.updated_at) {
      throw new Error('This page has no save revision. Reload it or save the share as a new page.');
    }
    try {
      return await updatePage(pageId, {
        content: JSON.stringify([...current, ...missing]),
        expected_updated_at: page.updated_at,
      });
    } catch (error) {
      if (!isUpdateConflict(error)) throw error;
    }
  }
  throw new Error(KEEPS_CHANGING);
}

export type PageExportFormat = 'md' | 'html' | 'pdf' | 'csv';

/** The exported file: binary for a PDF and for every export with subpages, which is a ZIP archive. */
export async function exportPage(
  pageId: string,
  format: PageExportFormat = 'md',
  { includeChildren = false }: { includeChildren?: boolean } = {},
): Promise<string | Blob> {
  const reply = await apiFetch(`${pagePath(pageId)}/export`, {
    query: { format, timeZone: deviceTimeZone(), ...(includeChildren && { include_children: 'true' }) },
    noSessionMessage: 'Not authenticated',
    isRepeatable: false,
  });
  if (!reply.ok) {
    const { error, message, suggestion } = await readRefusal(reply);
    const text = [nonEmptyText(error) ?? nonEmptyText(message), nonEmptyText(suggestion)].filter(Boolean).join(' ');
    throw new Error(text || `Failed to export page (HTTP ${reply.status}).`);
  }
  return includeChildren || format === 'pdf' ? reply.blob() : reply.text();
}
