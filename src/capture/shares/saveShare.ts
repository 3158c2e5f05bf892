/*
 * Stores a share as a new page, as blocks added to a page or as a database row, and checks whether
 * a remembered destination can still be used. Each saver hands two steps to runShareSaveOperation:
 * prepare uploads the files and builds the body, and write sends it. The body is kept on the
 * share's operation, so a retry that already has one skips prepare and sends the same content
 * again.
 */
import { ApiError } from '../../core/backend/apiRequest';
import type { ShareDestination } from '../../core/shares/shareTypes';
import { DatabaseService } from '../../data/databases/DatabaseService';
import { PageService } from '../../data/pages/PageService';
import { isPageTrashed } from '../../data/pages/pageFlags';
import { resolveTalvoDocsHomeRowPlacement } from '../../data/pages/TalvoDocsHomeService';
import { toRichText } from '../../database/engine/values/text';
import { errorMessage } from '../../shared/errorText';
import { generateUuid } from '../../shared/ids';
import { transformBlockToPage } from '../../shared/pageRecords';
import type { EditorBlock, PageRecord } from '../../shared/records';
import { buildSharedBlocks, buildSharedPagePayload } from './sharedPage';
import { uploadSharedFiles, withSaveTimeout } from './sharedUploads';
import { ensureShareSession, type PreparedShare, runShareSaveOperation } from './shareOperation';
import { getShareTitle } from './shareSummary';

/** Inside a page; without one, as a row of the home database when that can be had, else at the top level. */
export function saveShareAsPage(share: PreparedShare, parentId: string | null): Promise<PageRecord> {
  return runShareSaveOperation(share, {
    async prepare(userId) {
      const uploads = await uploadSharedFiles(share, userId);
      // A failed lookup becomes null, so it cannot fail a save whose files are already uploaded.
      const placement = parentId ? null : await resolveTalvoDocsHomeRowPlacement({ migrate: true }).catch(() => null);
      return buildSharedPagePayload(share, uploads, parentId, placement);
    },
    write: (body) => withSaveTimeout(PageService.createPage(body), 'Shared content', share),
  });
}

/**
 * An empty id is rejected before the session check and the uploads.
 */
export async function appendShareToPage(share: PreparedShare, pageId: string): Promise<PageRecord> {
  if (!pageId) throw new Error('Page destination is required');
  return runShareSaveOperation(share, {
    prepare: async (userId) => ({
      blocks: buildSharedBlocks(share, await uploadSharedFiles(share, userId)),
      fileName: getShareTitle(share),
    }),
    write(body) {
      // The body may come from an earlier attempt and is loosely typed, so anything but an array
      // is replaced by an empty list.
      const blocks: EditorBlock[] = Array.isArray(body.blocks) ? body.blocks : [];
      return withSaveTimeout(PageService.appendToPage(pageId, blocks), 'Shared content append', share);
    },
  });
}

export async function saveShareAsDatabaseRow(share: PreparedShare, databaseId: string): Promise<PageRecord> {
  if (!databaseId) throw new Error('Database destination is required');
  return runShareSaveOperation(share, {
    async prepare(userId) {
      // The schema is loaded before the uploads, so a database without a usable title field fails
      // before a file is sent. The operation has not reached the writing phase by then, which
      // leaves the user free to pick another destination.
      const schema = await withSaveTimeout(DatabaseService.loadSchema(databaseId), 'Shared database schema', share);
      const titlePropertyId = schema.find(({ property_type }) => property_type === 'title')?.property_id;
      if (!titlePropertyId?.trim()) {
        throw new Error(
          'This database has no title field. Choose another destination or add a title field before sharing.',
        );
      }
      const { title, content, metadata } = buildSharedPagePayload(share, await uploadSharedFiles(share, userId));
      const initialProps = { [titlePropertyId]: toRichText(title) };
      // The row id is generated inside prepare and so becomes part of the kept body; a retry sends
      // the same id.
      const row = DatabaseService.buildNewRowData(databaseId, {
        rowId: generateUuid(),
        userId,
        titlePropertyId,
        initialProps,
        schema,
      });
      return {
        ...row,
        content,
        from_default_template: true,
        properties: { ...row.properties, android_share: metadata },
      };
    },
    // The created block is converted so that this saver, like the others, resolves to a
    // PageRecord.
    write: async (body) =>
      transformBlockToPage(await withSaveTimeout(DatabaseService.createBlock(body), 'Shared database row', share)),
  });
}

/** Whether the destination still exists for this account. An ended session counts as yes: the save then asks to sign in. */
export async function isShareDestinationValid({ id, type }: ShareDestination): Promise<boolean> {
  // The workspace root has no page record to look up.
  if (!id || type === 'root') return true;
  try {
    const accessToken = (await ensureShareSession({})).access_token;
    const page = await PageService.getPageViaApi(id, { includeChildren: false, accessToken });
    // A row of the home database is a page like any other.
    const isSameKind = (page.type === 'database') === (type === 'database');
    // Both sides must agree on being a database: a destination remembered as a page whose record
    // is now a database gives true === false and is refused.
    return page.id === id && isSameKind && !isPageTrashed(page) && !page.archived;
  } catch (error) {
    // Only 403 and 404 prove the place unusable. ensureShareSession reports an ended session as a
    // plain Error without a status, hence the test on its text. Other failures, such as a 500, are
    // rethrown so that a passing fault is not mistaken for a deleted destination.
    const status = error instanceof ApiError ? error.status : null;
    if (status === 403 || status === 404) return false;
    if (status === 401 || /authentication expired/i.test(errorMessage(error))) return true;
    throw error;
  }
}
