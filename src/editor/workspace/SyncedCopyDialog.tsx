import { useRef, useState } from 'react';
import { SyncedBlockService } from '../../data/blocks/SyncedBlockService';
import { Dialog, DialogContent } from '../../kit/Dialog';
import { stepFocus } from '../../kit/hand/keys';
import { StateLine } from '../../kit/States';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import type { PageRecord } from '../../shared/records';
import { useEditor } from '../page/EditorContext';
import type { PageEditor } from '../page/pageEditor';
import { PageChoices } from '../pageLinks/PageChoices';
import styles from '../pageLinks/PageLinkPicker.module.css';
import { getPageLinkTitle } from '../pageLinks/pageLinks';

/** A copy is made from the block's row. Until now the block may have lived in the page's content alone. */
async function storeAsOriginal(editor: PageEditor, blockId: string): Promise<void> {
  const block = editor.blocks.find(({ id }) => id === blockId);
  if (!block) throw new Error('This block is no longer on the page.');
  editor.handleBlockChange(blockId, { properties: { ...asRecord(block.properties), synced_from: null } });
  editor.document.saveText();
  if (!(await editor.document.queue.flushQueue()))
    throw new Error('This page is not saved yet. Check your connection and try again.');
}

/** Asks for the page that gets a synced copy of a block, and makes the copy. */
export default function SyncedCopyDialog({ blockId, onClose }: { blockId: string; onClose: () => void }) {
  const { editor, page } = useEditor();
  const search = useRef<HTMLInputElement>(null);
  const [isCopying, setCopying] = useState(false);
  const [error, setError] = useState('');

  const copyTo = async (target: PageRecord) => {
    if (isCopying) return;
    setCopying(true);
    setError('');
    try {
      await storeAsOriginal(editor, blockId);
      await SyncedBlockService.createSyncedCopy(blockId, target.id);
      editor.notify('success', `Synced copy added to "${getPageLinkTitle(target)}"`);
      onClose();
    } catch (failure) {
      setError(errorText(failure, 'Failed to copy block. Try again.'));
    } finally {
      setCopying(false);
    }
  };

  return (
    // It stays open while the copy is made: what was typed meanwhile would not be in it.
    <Dialog open onOpenChange={(open) => !open && !isCopying && onClose()}>
      <DialogContent aria-label="Copy to another page" className={styles.panel} initialFocus={search}>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys belong to the field and the buttons inside */}
        <div className={styles.choice} onKeyDown={(event) => stepFocus(event, 'input, [data-page]')}>
          <header className={styles.header}>
            <h2>Copy to another page</h2>
            <p>Select a page to create a synced copy.</p>
          </header>
          <PageChoices
            search={search}
            label="Search pages"
            isOffered={({ id, type }) => type !== 'database' && id !== page()?.id}
            onChoose={copyTo}
          >
            {isCopying && (
              <StateLine state="loading" className={styles.message}>
                Copying...
              </StateLine>
            )}
            {error && (
              <StateLine state="failed" className={styles.message}>
                {error}
              </StateLine>
            )}
          </PageChoices>
        </div>
      </DialogContent>
    </Dialog>
  );
}
