import { findChangedParts } from '../../shared/blocks/blockIdentity';
import { databasesIn } from '../../shared/blocks/blocks';
import { findBlock } from '../../shared/blocks/blockTree';
import { logger } from '../../shared/logger';
import type { EditorBlock, PageRecord } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import type { AutosaveQueue } from '../autosave/autosaveQueue';
import { saveWhenReachable } from '../autosave/reconnect';
import { removedDatabases } from './removedDatabases';
import { expectReturn } from './trashState';

/** Databases live on when their block leaves a page: in the trash, from where undo or a paste brings them back. */
export interface DatabaseTrash {
  /** Says false when it left the database alone: it belongs to another page, or the stored text of this one shows it. */
  moveToTrash(databaseId: string, pageId: string): Promise<boolean>;
  restoreFromTrash(databaseId: string): Promise<unknown>;
  moveBelow(databaseId: string, pageId: string): Promise<unknown>;
  /** The columns of other databases that lack something without this one, in words; empty where none does. */
  nameReaders(databaseId: string): Promise<string>;
}

export type NotifyOfPage = (type: 'info' | 'error', message: string, until?: Promise<unknown>) => void;

/** What its databases need of an open page. */
interface PageOfDatabases {
  readonly pageId: string;
  readonly blocks: EditorBlock[];
  readonly queue: AutosaveQueue;
  readonly trash: DatabaseTrash;
  notify: NotifyOfPage;
}

const TRASH_NOTICE_MS = 5000;

const idsIn = (blocks: readonly EditorBlock[]) => new Set(databasesIn(blocks).map(({ id }) => id));

/** The databases in the text of an open page: they go to the trash with their blocks, and come back with them. */
export class PageDatabases {
  /** Those that belong to this page. It may show others, too. */
  readonly #own = new Set<string>();
  readonly #removed = new Set<string>();
  /** Those that belonged to this page when their block was removed. */
  readonly #trashed = new Set<string>();

  constructor(private readonly page: PageOfDatabases) {}

  /** Those that came with a loaded page. */
  addStored({ children = [] }: PageRecord): void {
    for (const { id, type } of children) if (type === 'database') this.#own.add(id);
  }

  /** Somebody has edited the text here. */
  follow(before: readonly EditorBlock[], after: readonly EditorBlock[]): void {
    const [had, has] = findChangedParts(before, after).map(idsIn) as [Set<string>, Set<string>];
    for (const id of had) if (!has.has(id)) this.#remove(id);
    for (const id of has) if (!had.has(id)) this.#restore(id);
  }

  /** After a merge: a database that it kept or brought back must not stay in the trash, whichever window removed it. */
  followMerge(common: readonly EditorBlock[], stored: readonly EditorBlock[]): void {
    const [before, there] = [common, stored].map(idsIn);
    for (const id of idsIn(this.page.blocks)) {
      const isRemovedThere = before?.has(id) && !there?.has(id) && this.#own.has(id);
      if (isRemovedThere || removedDatabases.get(id)?.pageId === this.page.pageId) this.#restore(id);
    }
  }

  /** Whether a database that was cut here has been pasted into another page. */
  hasMovedAway(id: string): boolean {
    return this.#trashed.has(id) && !removedDatabases.has(id);
  }

  #isShown(id: string): boolean {
    return findBlock(this.page.blocks, id) !== null;
  }

  #restore(id: string): void {
    const { pageId } = this.page;
    const removed = removedDatabases.get(id);
    if (!removed && !this.#own.has(id)) {
      // One that belongs to another page was left alone when its block went.
      if (!this.#removed.has(id)) this.#own.add(id);
      return;
    }
    this.#own.add(id);
    removedDatabases.delete(id);
    removed?.hideNotice();
    const failure = 'Could not bring back the database. You find it in the trash.';
    const restored = this.#queueTrashAction(id, failure, async (trash) => {
      if (removed && removed.pageId !== pageId) await trash.moveBelow(id, pageId);
      // A merge may have taken it off the page again.
      if (!this.#isShown(id)) return;
      await trash.restoreFromTrash(id);
    });
    expectReturn(id, restored);
  }

  #remove(id: string): void {
    const { pageId, queue } = this.page;
    if (this.#isShown(id)) return;
    this.#removed.add(id);
    // It may only be shown here, from another page.
    if (!this.#own.delete(id) && removedDatabases.get(id)?.pageId !== pageId) return;
    this.#trashed.add(id);
    const isBack = new Promise<void>((hideNotice) => {
      removedDatabases.set(id, { pageId, hideNotice });
    });
    const failure = 'Could not move the database to the trash. It is still in your workspace.';
    const moveToTrash = () =>
      this.#queueTrashAction(id, failure, async (trash) => {
        // An undo or a merge with another window's text may have brought it back by now.
        if (this.#isShown(id) || !(await trash.moveToTrash(id, pageId))) return;
        const readers = await trash.nameReaders(id);
        const isOver = new Promise((resolve) => setTimeout(resolve, TRASH_NOTICE_MS));
        const lacking = readers && ` Until then, it is missing in ${readers}.`;
        const message = `Database moved to trash. Undo or paste brings it back.${lacking}`;
        this.page.notify('info', message, Promise.race([isBack, isOver]));
      });
    // The server leaves it alone while the stored text shows it. Meanwhile it may be pasted into another page.
    void queue
      .flushQueue()
      .then((isSaved) => (isSaved ? undefined : queue.whenSaved()))
      .then(moveToTrash);
  }

  /** One after another for each database, so that a quick undo never overtakes the removal. */
  #queueTrashAction(
    databaseId: string,
    failure: string,
    action: (trash: DatabaseTrash) => Promise<unknown>,
  ): Promise<void> {
    const save = async () => {
      await this.page.queue.flushQueue();
      await action(this.page.trash);
    };
    return runSerially(`trash ${databaseId}`, () => saveWhenReachable(save)).catch((error: unknown) => {
      logger.error(`[NotionPage] ${failure}`, error);
      this.page.notify('error', failure);
    });
  }
}
