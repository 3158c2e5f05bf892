/*
 * Shows a synced block with a header that says whether it is an original or a copy, and offers a
 * menu to match. A hook loads the block's link and the number of its copies, and loads them again
 * whenever the service announces a change for the source. The link decides, along with the stored
 * source id, which of the two kinds the block is. Unlinking goes to the service first and changes
 * the block itself afterwards.
 */
import { Ellipsis, RefreshCw } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { type SyncedBlockLink, SyncedBlockService } from '../../data/blocks/SyncedBlockService';
import { cx, DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../kit';
import { asRecord, nonEmptyText } from '../../shared/json';
import type { EditorBlock, RichTextSpan } from '../../shared/records';
import styles from './SyncedBlock.module.css';

type SyncedContent = Array<RichTextSpan | EditorBlock>;

export interface SyncedBlockProps {
  data: EditorBlock;
  onChange: (block: EditorBlock) => void;
  onNavigate?: (blockId: string) => void;
  onCopy: () => void;
  isActive?: boolean;
  readOnly?: boolean;
  /**
   * Draws the content in full; without it the block falls back to the plain text of its first
   * child.
   */
  renderContent?: (blocks: SyncedContent) => ReactNode;
}

interface SyncState {
  /** Undefined until it is known. */
  info?: SyncedBlockLink | null;
  /**
   * Stays 0 for a block that names another as its source, as copies are counted for sources alone.
   */
  copies: number;
}

function useSyncState(blockId: string, sourceId: string): SyncState {
  const [state, setState] = useState<SyncState>({ copies: 0 });
  const isSource = blockId === sourceId;
  const load = useCallback(async () => {
    // Both answers are awaited together, so the label never mixes a new link with an old count.
    const [info, copies] = await Promise.all([
      SyncedBlockService.getSyncInfo(blockId),
      isSource ? SyncedBlockService.getSyncedInstances(blockId) : [],
    ]);
    return { info, copies: copies.length };
  }, [blockId, isSource]);
  useEffect(() => {
    if (!blockId) return;
    // Numbers the loads so that a slow early answer cannot overwrite a later one. If load 1 comes
    // back after load 2 has begun, 1 no longer equals latestLoad and its result is dropped.
    let latestLoad = 0;
    const refresh = () => {
      // A failed load is logged and leaves the state as it was.
      const ownLoad = ++latestLoad;
      return load().then(
        (loaded) => ownLoad === latestLoad && setState(loaded),
        (error: unknown) => console.error('Error loading sync info:', error),
      );
    };
    void refresh();
    const unsubscribe = SyncedBlockService.subscribeToSyncChanges(sourceId, refresh);
    return () => {
      // Raising the number makes a load that is still under way stale, so it sets no state after
      // the cleanup.
      latestLoad += 1;
      unsubscribe();
    };
  }, [blockId, sourceId, load]);
  return state;
}

function sourceLabel(copies: number): string {
  if (copies === 0) return 'Original block (no copies)';
  return `Original block (${copies} ${copies === 1 ? 'copy' : 'copies'})`;
}

/**
 * Whatever carries a text string counts as a span; the rest is treated as a block.
 */
const isSpan = (child: RichTextSpan | EditorBlock | undefined): child is RichTextSpan =>
  typeof child?.text === 'string';

/** The text of the first child, for where nothing draws the content itself. */
function firstText(content: SyncedContent): string {
  // A first child that is a span gives its own text. A block gives the joined text of its direct
  // spans, so children "a" and "b" give "ab"; anything nested deeper adds nothing.
  const [first] = content;
  if (!first || isSpan(first)) return first?.text ?? '';
  return (first.children ?? []).map((child) => (isSpan(child) ? child.text : '')).join('');
}

/** A block whose content shows in several places: the original, or one of its copies. */
export function SyncedBlock({
  data,
  onChange,
  onNavigate,
  onCopy,
  isActive = false,
  readOnly = false,
  renderContent,
}: SyncedBlockProps) {
  const properties = asRecord(data.properties);
  // A block without a source id is its own source, which is how an original is recognised.
  const sourceId = nonEmptyText(properties.synced_from) ?? data.id;
  const { info, copies } = useSyncState(data.id, sourceId);
  // A duplicate of a copy, and a copy whose original is gone, have no link: they stand on their own.
  const isSource = sourceId === data.id || info === null;
  const [hasFailed, setHasFailed] = useState(false);
  // Children win over the older place in the properties even when they are an empty list. Anything
  // that is not a list shows as no content.
  const own = data.children ?? properties.content;
  const content: SyncedContent = Array.isArray(own) ? own : [];

  const unlink = async () => {
    // Declining leaves the block, and an error message from an earlier try, as they are.
    if (!window.confirm('Unlink this synced block? It will become a regular block.')) return;
    setHasFailed(false);
    try {
      // The link has to go first. If this fails, the block keeps its type and its source id, and
      // the person can try again.
      await SyncedBlockService.unlinkInstance(data.id);
      // Drops the source id and keeps the rest, since a paragraph with a source id would still
      // point at the original.
      const { synced_from: _source, ...rest } = properties;
      onChange({ ...data, type: 'paragraph', properties: rest });
    } catch (error) {
      console.error('Error unlinking block:', error);
      setHasFailed(true);
    }
  };

  return (
    <div className={cx('synced-block', styles.block, isActive && 'active', isSource ? 'original' : 'instance')}>
      <div className={styles.header} contentEditable={false}>
        <RefreshCw aria-hidden />
        <span>{isSource ? sourceLabel(copies) : 'Synced copy'}</span>
        <DropdownMenu>
          <DropdownMenuTrigger className={styles.menuButton} title="Sync options" aria-label="Sync options">
            <Ellipsis aria-hidden />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {isSource ? (
              <DropdownMenuItem disabled={readOnly} onClick={onCopy}>
                Copy to another page
              </DropdownMenuItem>
            ) : (
              <>
                <DropdownMenuItem onClick={() => onNavigate?.(sourceId)}>Go to original</DropdownMenuItem>
                <DropdownMenuItem disabled={readOnly} onClick={unlink}>
                  Unlink from original
                </DropdownMenuItem>
              </>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      </div>
      {hasFailed && (
        <p role="alert" className={styles.error}>
          Failed to unlink block
        </p>
      )}
      {renderContent ? (
        renderContent(content)
      ) : (
        <p className={styles.placeholder}>{firstText(content) || 'Empty synced block'}</p>
      )}
    </div>
  );
}
