import { registerAccountCache } from '../../core/accountCaches';
import { blockIdsOf, diffBlockLists } from '../../shared/blocks/blockIdentity';
import { databasesIn, toPersistedBlockProperties } from '../../shared/blocks/blocks';
import { findBlock } from '../../shared/blocks/blockTree';
import { logger } from '../../shared/logger';
import type { EditorBlock, JsonRecord, PageRecord } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import type { AutosaveQueue } from '../autosave/autosaveQueue';
import { saveWhenReachable } from '../autosave/reconnect';
import { removedDatabases } from './removedDatabases';

/** Databases live on when their block leaves a page: in the trash, from where undo or a paste brings them back. */
export interface DatabaseTrash {
  /** Says false when it left the database alone: it belongs to another page, or the stored text of this one shows it. */
  moveToTrash(databaseId: string, pageId: string): Promise<boolean>;
  restoreFromTrash(databaseId: string): Promise<unknown>;
  moveBelow(databaseId: string, pageId: string): Promise<unknown>;
}

export type NotifyOfPage = (type: 'info' | 'error', message: string, until?: Promise<unknown>) => void;

/** What its rows need of an open page. */
interface PageRowsHost {
  readonly pageId: string;
  readonly blocks: EditorBlock[];
  readonly queue: AutosaveQueue;
  readonly databases: DatabaseTrash;
  notify: NotifyOfPage;
}

const TRASH_NOTICE_MS = 5000;

/** Only what a block's row keeps; other fields live in the page's content alone. */
const ROW_FIELDS = ['type', 'properties', 'children', 'url', 'width', 'language'] as const;

const changesRow = (before: EditorBlock | undefined, after: EditorBlock) =>
  ROW_FIELDS.some((field) => before?.[field] !== after[field]);

/** The blocks of an open page that are rows of their own: turns changes of its text into entries of its save queue. */
export class PageRows {
  /** The blocks that are rows of their own besides standing in the page's content. */
  readonly storedIds = new Set<string>();
  private readonly removedIds = new Set<string>();
  /** Databases that belonged to this page when their block was removed. */
  private readonly trashedIds = new Set<string>();

  constructor(private readonly page: PageRowsHost) {}

  /** The rows that came with a loaded page. It may have been read before one was removed here. */
  addStored(page: PageRecord): void {
    const shown = new Set(blockIdsOf(this.page.blocks));
    for (const { id } of page.children ?? []) {
      if (this.removedIds.has(id) && !shown.has(id)) continue;
      this.storedIds.add(id);
      this.removedIds.delete(id);
    }
    if (page.type === 'database') this.storedIds.add(page.id);
  }

  /** Queues the row inserts, updates and deletes for a changed list. */
  queueChanges(before: readonly EditorBlock[], after: readonly EditorBlock[], contentOnly?: ReadonlySet<string>): void {
    const { pageId, queue } = this.page;
    const { removed, added, changed } = diffBlockLists(before, after);
    const old = changed.length > 1 ? new Map(before.map((block) => [block.id, block])) : null;
    const earlier = changed.map(({ id }) => (old ? old.get(id) : before.find((block) => block.id === id)));
    // A database has a row of its own inside another block too, and keeps it when it moves in or out.
    const had = databasesIn([...removed, ...earlier.filter((block) => block !== undefined)]);
    const has = databasesIn([...added, ...changed]);
    const [hadIds, hasIds] = [had, has].map((databases) => new Set(databases.map(({ id }) => id)));
    for (const block of new Set([...removed, ...had])) if (!hasIds?.has(block.id)) this.removeRow(block, pageId);
    for (const block of new Set([...added, ...has])) {
      if (!hadIds?.has(block.id) && !contentOnly?.has(block.id)) this.createRow(block, pageId);
    }
    for (const [index, block] of changed.entries()) {
      // A database's row holds more than its block, and is written only when the database itself changes.
      if (block.type === 'database') continue;
      if (!this.storedIds.has(block.id)) {
        // Backlinks are found by the rows of links, and a page's first block has none.
        if (block.type === 'page_link') this.createRow(block, pageId);
      } else if (changesRow(earlier[index], block)) queue.enqueueBlockUpdate(block.id, this.rowPayload);
    }
  }

  /** Writes the row of one block, whether it had one before or not. */
  queueRow(block: EditorBlock): void {
    const { pageId, queue } = this.page;
    if (this.storedIds.has(block.id)) queue.enqueueBlockUpdate(block.id, this.rowPayload);
    else this.createRow(block, pageId);
  }

  /**
   * After a merge: a row that was queued before it would take the merged words away again, from every page that shows a
   * synced block. And a block that outlived its removal must keep its row, or it would lose its copies. Says whether
   * there was any.
   */
  requeueMerged(mergedIds: ReadonlySet<string>): boolean {
    const hasRow = (id: string) => this.storedIds.has(id) || this.removedIds.has(id);
    const { queue, blocks } = this.page;
    const isOutdated = ({ id, type }: EditorBlock) =>
      type === 'synced_block' || mergedIds.has(id) || queue.holdsBlock(id);
    const rows = blocks.filter((block) => isOutdated(block) && hasRow(block.id));
    for (const block of rows) this.queueRow(block);
    return rows.length > 0;
  }

  /** After a merge: a database that it kept or brought back must not stay in the trash, whichever window removed it. */
  restoreMergedDatabases(common: readonly EditorBlock[], stored: readonly EditorBlock[]): void {
    const { pageId } = this.page;
    const [before, there] = [common, stored].map((blocks) => new Set(databasesIn(blocks).map(({ id }) => id)));
    for (const { id } of databasesIn(this.page.blocks)) {
      const isRemovedThere = before?.has(id) && !there?.has(id) && this.storedIds.has(id);
      if (isRemovedThere || removedDatabases.get(id)?.pageId === pageId) this.restoreDatabase(id, pageId);
    }
  }

  /** After a merge without these blocks. */
  forgetRemoved(blocks: readonly EditorBlock[]): void {
    if (blocks.length > 0) this.page.queue.forgetBlocks(blocks.map(({ id }) => id));
  }

  /**
   * After a merge without these stored blocks. Another window may have made their rows after they were removed here, and
   * the words of a row that is left would stand in the page once more.
   */
  removeOutdatedRows(blocks: readonly EditorBlock[]): void {
    for (const { id, type } of blocks) {
      if (type === 'database') continue;
      this.storedIds.delete(id);
      this.removedIds.add(id);
      this.page.queue.enqueueBlockDeletion(id);
    }
  }

  private readonly rowPayload = (blockId: string): JsonRecord | null => {
    const block = this.page.blocks.find(({ id }) => id === blockId);
    return block ? { type: block.type, properties: toPersistedBlockProperties(block) } : null;
  };

  private createRow(block: EditorBlock, pageId: string): void {
    if (block.type === 'database' && this.restoreDatabase(block.id, pageId)) return;
    this.storedIds.add(block.id);
    this.removedIds.delete(block.id);
    this.page.queue.enqueueBlockCreation(block.id, {
      id: block.id,
      type: block.type,
      parentId: pageId,
      properties: toPersistedBlockProperties(block),
    });
  }

  /** Takes a database out of the trash that stands on the page again. False for one that may not be stored. */
  private restoreDatabase(id: string, pageId: string): boolean {
    const removed = removedDatabases.get(id);
    // One that belongs to another page was left alone when its block went.
    if (!removed && !this.storedIds.has(id)) return this.removedIds.has(id);
    this.storedIds.add(id);
    this.removedIds.delete(id);
    removedDatabases.delete(id);
    removed?.hideNotice();
    this.queueTrashAction(id, 'Could not bring back the database. You find it in the trash.', async (trash) => {
      if (removed && removed.pageId !== pageId) await trash.moveBelow(id, pageId);
      // A merge may have taken it off the page again.
      if (!this.isShown(id)) return;
      await trash.restoreFromTrash(id);
    });
    return !removed?.isNew;
  }

  /** Whether a database that was cut here has been pasted into another page. */
  hasMovedAway(id: string): boolean {
    return this.trashedIds.has(id) && !removedDatabases.has(id);
  }

  private isShown(id: string): boolean {
    return findBlock(this.page.blocks, id) !== null;
  }

  /** A row that was deleted here may still stand in a copy of the page that was loaded before. */
  wasRemoved(blockId: string): boolean {
    return this.removedIds.has(blockId);
  }

  private removeRow({ id, type }: EditorBlock, pageId: string): void {
    if (type === 'database') {
      this.removeDatabase(id, pageId);
      return;
    }
    // Another window may have brought back what was removed here before.
    if (!this.storedIds.delete(id) && !this.removedIds.has(id)) return;
    this.removedIds.add(id);
    this.page.queue.enqueueBlockDeletion(id);
  }

  private removeDatabase(id: string, pageId: string): void {
    if (this.isShown(id)) return;
    this.removedIds.add(id);
    // It may only be shown here, from another page.
    if (!this.storedIds.delete(id) && removedDatabases.get(id)?.pageId !== pageId) return;
    this.trashedIds.add(id);
    const queue = this.page.queue;
    const isNew = queue.createsBlock(id);
    // Stored later, it would stand on the page again.
    if (isNew) queue.forgetBlocks([id]);
    const isBack = new Promise<void>((hideNotice) => {
      removedDatabases.set(id, { pageId, hideNotice, isNew });
    });
    const failure = 'Could not move the database to the trash. It is still in your workspace.';
    const moveToTrash = () =>
      this.queueTrashAction(id, failure, async (trash) => {
        // An undo or a merge with another window's text may have brought it back by now.
        if (this.isShown(id) || !(await trash.moveToTrash(id, pageId))) return;
        const isOver = new Promise((resolve) => setTimeout(resolve, TRASH_NOTICE_MS));
        const message = 'Database moved to trash. Undo or paste brings it back.';
        this.page.notify('info', message, Promise.race([isBack, isOver]));
      });
    // The server leaves it alone while the stored text shows it. Meanwhile it may be pasted into another page.
    void queue
      .flushQueue()
      .then((isSaved) => (isSaved ? undefined : queue.whenSaved()))
      .then(moveToTrash);
  }

  /** One after another for each database, so that a quick undo never overtakes the removal. */
  private queueTrashAction(
    databaseId: string,
    failure: string,
    action: (trash: DatabaseTrash) => Promise<unknown>,
  ): void {
    const save = async () => {
      await this.page.queue.flushQueue();
      await action(this.page.databases);
    };
    let hasLeft = false;
    const forget = registerAccountCache(() => {
      hasLeft = true;
    });
    runSerially(`trash ${databaseId}`, () => saveWhenReachable(save))
      .catch((error: unknown) => {
        logger.error(`[NotionPage] ${failure}`, error);
        // Another account has no such database.
        if (!hasLeft) this.page.notify('error', failure);
      })
      .finally(forget);
  }
}
