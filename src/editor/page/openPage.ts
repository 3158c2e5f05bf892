import { dequal } from 'dequal';
import { isFreshLocalSyncTimestamp } from '../../data/pages/localStamps';
import type { OpenText } from '../../data/pages/pageText';
import type { LoadedPage } from '../../data/pages/routePages';
import { isBlockContentEmpty } from '../../shared/blockContent';
import { areSameBlocks, blocksToJson, diffBlockLists } from '../../shared/blocks/blockIdentity';
import { mergeBlocks, withKnownIds, withoutRepeatedDatabases } from '../../shared/blocks/mergeBlocks';
import { blocksOfPage, prepareBlocks } from '../../shared/blocks/pageBlocks';
import type { EditorBlock, PageRecord } from '../../shared/records';
import { textDigest } from '../../shared/textDigest';
import type { CaretNavigator } from '../text/editing';
import { type BlockOperations, createBlockOperations } from './blockOperations';
import { createCaretNavigator } from './caretNavigation';
import { PageEditor, type PageEditorHost } from './pageEditor';
import { PageSaving, type PageSavingOptions, storedBlockIds } from './pageSaving';

export interface OpenPageHost extends PageEditorHost, Omit<PageSavingOptions, 'blocks' | 'notify'> {
  /** Whether the save queue holds or writes something. */
  isBusy(): boolean;
  /** The shown text is the one that the server holds. */
  onTextLoaded(): void;
}

/** One page while it is open: its blocks, what can be done to them, and how newer copies of the page come in. */
export class OpenPage {
  readonly saving: PageSaving;
  readonly editor: PageEditor;
  readonly operations: BlockOperations;
  readonly navigate: CaretNavigator;
  /** `performance.now()` when the save queue was last empty and idle after being busy. */
  lastIdleAt = 0;

  private seenContent: unknown;
  private seenRouteStamp: unknown;
  private textRevision: string | null;
  private loadedDigest: string;

  constructor(
    page: LoadedPage,
    private readonly host: OpenPageHost,
  ) {
    this.saving = new PageSaving({
      ...host,
      blocks: () => this.editor.blocks,
    });
    this.editor = new PageEditor(blocksOfPage(page), this.saving, host);
    this.operations = createBlockOperations(this.editor);
    this.navigate = createCaretNavigator(this.editor);
    this.seenContent = page.content;
    this.seenRouteStamp = page._routeHydratedAt;
    this.textRevision = page._textRevision ?? null;
    this.loadedDigest = page._textDigest ?? textDigest(page.content);
    this.addStoredIds(page);
  }

  /**
   * Another copy of the same page: freshly loaded, or echoed back by the owner. Its text replaces
   * the shown one only while nothing here is newer. True when the copy was taken as a whole, title included.
   */
  receive(page: LoadedPage): boolean {
    this.addStoredIds(page);
    const isLoaded = page._routeHydratedAt !== undefined && page._routeHydratedAt !== this.seenRouteStamp;
    const isKnown = page.content === this.seenContent || page.content === this.saving.publishedContent;
    this.seenContent = page.content;
    if (isLoaded) {
      if (this.host.isBusy()) {
        this.seenRouteStamp = page._routeHydratedAt;
        return false;
      }
      const started = page._routeRequestStartedAt;
      if ([this.saving.lastEditAt, this.lastIdleAt].some((stamp) => isFreshLocalSyncTimestamp(stamp, started))) {
        return false;
      }
      this.seenRouteStamp = page._routeHydratedAt;
      if (!isKnown) this.replaceBlocks(page);
      return true;
    }
    // Content that arrives late fills an editor that nobody has written in.
    const isWaiting = !this.saving.hasEdits && isBlockContentEmpty(this.editor.blocks);
    if (!isKnown && isWaiting && page.type !== 'database') {
      const blocks = blocksOfPage(page);
      if (!isBlockContentEmpty(blocks)) this.replaceBlocks(page);
    }
    return false;
  }

  /** The page's text, as the merge with other windows sees it. */
  readonly text: OpenText = {
    blocks: () => this.editor.blocks,
    loadedRevision: () => this.textRevision,
    loadedDigest: () => this.loadedDigest,
    toContent: blocksToJson,
    mergeRemote: (page, confirmed, unanswered) => {
      const stored = withKnownIds(prepareBlocks(page.content), confirmed, page.content ?? '');
      // This window's own save is no change from elsewhere: what was undone or deleted since must not come back.
      const common = unanswered.find((sent) => areSameBlocks(sent, stored)) ?? confirmed;
      this.addStoredIds(page);
      const versions = new Set([...this.editor.blocks, ...stored]);
      const merged = withoutRepeatedDatabases(mergeBlocks(common, this.editor.blocks, stored, unanswered.length > 0));
      if (merged.length > 0 && blocksToJson(merged) !== blocksToJson(this.editor.blocks)) {
        this.saving.forgetRemoved(diffBlockLists(this.editor.blocks, merged).removed);
        this.editor.mergeRemote(merged);
        this.saving.publishRemoteChange();
      }
      if (merged.length > 0) this.saving.removeOutdatedRows(diffBlockLists(stored, merged).removed);
      this.saving.restoreMergedDatabases(common, stored);
      const mergedIds = new Set(merged.filter((block) => !versions.has(block)).map(({ id }) => id));
      if (this.host.isBusy()) this.saving.requeueMergedRows(mergedIds);
      // Undoing the removal would write the copy's older lines into every page that shows them.
      if (stored.some((block) => this.isOutdatedRemoval(block, common))) this.editor.forgetHistory();
      return stored;
    },
    takeOver: (blocks) => {
      if (blocksToJson(blocks) !== blocksToJson(this.editor.blocks)) this.editor.replaceBlocks([...blocks]);
    },
  };

  /** A synced block that was removed here, and written in elsewhere before the server learned of that. */
  private isOutdatedRemoval({ id, type, children }: EditorBlock, common: readonly EditorBlock[]): boolean {
    if (type !== 'synced_block' || !this.saving.wasRemoved(id)) return false;
    return !dequal(children, common.find((block) => block.id === id)?.children);
  }

  private replaceBlocks(page: LoadedPage): void {
    const blocks = blocksOfPage(page);
    if (blocksToJson(blocks) !== blocksToJson(this.editor.blocks)) this.editor.replaceBlocks(blocks);
    this.textRevision = page._textRevision ?? null;
    this.loadedDigest = page._textDigest ?? textDigest(page.content);
    this.host.onTextLoaded();
  }

  private addStoredIds(page: PageRecord): void {
    for (const id of storedBlockIds(page)) if (!this.saving.wasRemoved(id)) this.saving.storedIds.add(id);
    if (page.type === 'database') this.saving.storedIds.add(page.id);
  }
}
