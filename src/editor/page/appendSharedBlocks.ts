import { normalizeBlockContent } from '../../shared/blockContent';
import { blocksToJson } from '../../shared/blocks/blockIdentity';
import type { EditorBlock, PageRecord } from '../../shared/records';
import { TimeoutError } from '../../shared/withTimeout';
import type { PageEditor } from './pageEditor';

const LONGEST_CONTENT = 65_535;

/** Adds what the phone shared to the open page. A retry brings the same block ids, which are skipped. */
export async function appendSharedBlocks(
  editor: PageEditor,
  page: PageRecord,
  shared: readonly EditorBlock[],
): Promise<PageRecord> {
  if (editor.isLocked)
    throw new Error('Unlock this page before appending shared content, or choose another destination.');
  const missing = normalizeBlockContent(shared, { recoverImages: false }).filter(
    ({ id }) => !editor.store.hasBlock(id),
  );
  const next = [...editor.blocks, ...missing];
  const content = blocksToJson(next);
  if (missing.length > 0) {
    if (content.length > LONGEST_CONTENT) {
      throw new Error('This page is too large to append safely in the open editor. Save the share as a new page.');
    }
    editor.change(next);
  }
  // Like a timeout, this leaves open whether the content will reach the server.
  if (!(await editor.document.queue.flushQueue())) {
    throw new TimeoutError(
      'The shared content is still pending in the editor. Check your connection and retry saving.',
    );
  }
  return { ...page, content };
}
