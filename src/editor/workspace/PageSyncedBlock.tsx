/*
 * Connects a synced block to the page around it. The block itself is drawn by SyncedBlock, and the
 * callbacks given to it open the copy dialog, lead to the original, or turn the block into
 * ordinary ones. Looking up the original needs the server, while the other two work on the blocks
 * that the editor holds.
 */
import { useState } from 'react';
import { watchWaiting } from '../../core/app/historyNavigation';
import { navigateInApp } from '../../core/links/openLink';
import { BlockService } from '../../data/blocks/BlockService';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import { cloneBlockWithFreshIds, createBlockOfType, getNestedBlocks, isBlockLike } from '../../shared/blocks/blocks';
import { findBlock } from '../../shared/blocks/blockTree';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../../shared/pagePaths';
import { SyncedBlock } from '../blocks/SyncedBlock';
import { type BlockSlotProps, useEditor } from '../page/EditorContext';

const SyncedCopyDialog = lazyComponent(() => import('./SyncedCopyDialog'));

/** A synced block on its page: what its menu does there. */
export function PageSyncedBlock({ data, isActive, readOnly, renderNestedBlocks }: BlockSlotProps) {
  const { editor, operations } = useEditor();
  const [isCopying, setCopying] = useState(false);

  const startCopy = () => {
    // Looks at the top level only, so a block nested in a column or a list is not found and gets
    // the notice.
    if (editor.blocks.some(({ id }) => id === data.id)) setCopying(true);
    else editor.notify('info', 'A synced block inside another block cannot be copied to another page.');
  };

  const goToOriginal = async (blockId: string) => {
    // Taken before the request and asked after it: if it no longer holds by then, a path that was
    // found is dropped without a notice.
    const isWaiting = watchWaiting();
    try {
      const [original] = await BlockService.findBlocks([blockId]);
      // Empty both when no block comes back and when the block has no parent, so both end in the
      // same notice.
      const path = original?.parent_id && `${buildPagePath(original.parent_id)}#block-${blockId}`;
      if (path && isWaiting()) navigateInApp(path);
      else if (!path) editor.notify('info', 'The original block no longer exists.');
    } catch (error) {
      logger.warn('[SyncedBlock] The original could not be looked up:', error);
      editor.notify('error', 'Could not open the original block. Check your connection and try again.');
    }
  };

  // The lines are read now, as more may have been typed while the link was removed. Their old ids stay the original's.
  const showAsRegularBlocks = () => {
    const lines = getNestedBlocks(findBlock(editor.blocks, data.id) ?? data);
    // An empty synced block still leaves one paragraph, as the replacement needs a first block.
    const [first = createBlockOfType('paragraph'), ...rest] = lines.map((line) => cloneBlockWithFreshIds(line));
    // The first line takes over the id of the synced block and the others keep their fresh ones:
    // lines A and B become A under data.id and B under a new id.
    operations.replaceByPasted(data.id, [{ ...first, id: data.id }, ...rest], 0);
  };

  return (
    <>
      <SyncedBlock
        data={data}
        onChange={showAsRegularBlocks}
        onNavigate={goToOriginal}
        onCopy={startCopy}
        isActive={isActive}
        readOnly={readOnly}
        renderContent={(content) => renderNestedBlocks(content.filter(isBlockLike))}
      />
      {isCopying && (
        <OverlayPart onCancel={() => setCopying(false)}>
          <SyncedCopyDialog blockId={data.id} onClose={() => setCopying(false)} />
        </OverlayPart>
      )}
    </>
  );
}
