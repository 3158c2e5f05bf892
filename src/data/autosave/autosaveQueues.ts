import { registerAccountCache } from '../../core/accountCaches';
import { registerAccountFlush } from '../../core/accountSaves';
import { BackendClient } from '../../core/backend/BackendClient';
import { type OpenText, PageText } from '../pages/pageText';
import { type AutosaveClock, AutosaveQueue, type AutosaveServices, PAGE_GONE } from './autosaveQueue';
import { type BlockChanges, blockWriter, finishBlockChanges, toPagePatch } from './blockWriter';
import { onLeave, setLeaveGuard } from './leaveGuard';
import { registerPageSave, removePageSave } from './openSaves';
import type { UnsavedEdits } from './unsavedEdits';

/** A page whose edits could not be saved, and that was left or no longer exists. */
export interface UnsavedPage {
  pageId: string;
  lastError: string;
}

/** Who made the edits, and how many screens edit the page at the moment. */
interface Holding {
  userId: string;
  holders: number;
}

/** A queue stays until everything in it is saved, however long its editor is gone. */
const queues = new Map<AutosaveQueue, Holding>();
const listeners = new Set<() => void>();
let unsavedPages: readonly UnsavedPage[] = [];

const texts = new WeakMap<AutosaveQueue, PageText>();

function servicesFor(userId: string, text: PageText): AutosaveServices {
  return {
    ...blockWriter,
    savePage: (_pageId, patch) => text.save(patch),
    async savePageWithBlocks(pageId, patch, takeBlocks) {
      let changes: BlockChanges = { written: [], removed: [] };
      const reply = await text.save(patch, () => {
        changes = takeBlocks();
        return toPagePatch(changes);
      });
      await finishBlockChanges(changes, pageId, reply);
    },
    saveLastText: (blocks) => text.saveLast(toPagePatch(blocks)),
    async authorize() {
      const { data } = await BackendClient.auth.ensureFreshSession();
      const current = data.session?.user.id;
      if (userId && current && current !== userId) {
        throw new Error('These edits belong to another account. Switch back to it to save them.');
      }
    },
  };
}

/** The page's queue, with what an earlier editor of the page could not save yet. */
export function openAutosaveQueue(pageId: string, userId = '', clock?: AutosaveClock): AutosaveQueue {
  for (const [queue, holding] of queues) {
    if (queue.pageId === pageId && holding.userId === userId) return queue;
  }
  const text = new PageText(pageId);
  const queue = new AutosaveQueue(pageId, servicesFor(userId, text), clock);
  texts.set(queue, text);
  queue.subscribe(() => updateRegistry(queue));
  return queue;
}

/** The text of the page as the queue saves it. */
export const pageTextOf = (queue: AutosaveQueue): PageText | undefined => texts.get(queue);

/**
 * Keeps a queue for a screen that edits the page. The result gives it back and saves what is left. A screen that edits
 * the page's text names it, so that nothing is saved over what other windows write.
 */
export function holdAutosaveQueue(queue: AutosaveQueue, userId = '', text?: OpenText): () => void {
  const holding = queues.get(queue) ?? { userId, holders: 0 };
  holding.holders += 1;
  queues.set(queue, holding);
  registerPageSave(queue.pageId, queue);
  watchWindow();
  const close = text && texts.get(queue)?.open(text, queue.getState().pendingCount > 0);
  updateRegistry(queue);
  return () => {
    close?.();
    holding.holders -= 1;
    if (holding.holders === 0 && queue.getState().pendingCount > 0) {
      queue.freeze();
      void queue.flushQueue();
    }
    updateRegistry(queue);
  };
}

/** Drops a closed queue once it is empty, and publishes the list of closed pages that failed to save. */
function updateRegistry(queue: AutosaveQueue): void {
  const { pendingCount, isSaving } = queue.getState();
  setLeaveGuard(queue, queues.get(queue)?.holders === 0 && pendingCount > 0);
  if (queues.get(queue)?.holders === 0 && pendingCount === 0 && !isSaving) {
    queues.delete(queue);
    removePageSave(queue.pageId, queue);
  }
  const next = [...queues].flatMap(([{ pageId, getState }, { holders }]) => {
    const { lastError } = getState();
    return lastError && (holders === 0 || lastError === PAGE_GONE) ? [{ pageId, lastError }] : [];
  });
  if (JSON.stringify(next) === JSON.stringify(unsavedPages)) return;
  unsavedPages = next;
  for (const listener of listeners) listener();
}

/** For a notice with "Retry". */
export const getUnsavedPages = (): readonly UnsavedPage[] => unsavedPages;

export function subscribeUnsavedPages(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Tries again to save every page whose last save failed. */
export function retryUnsavedPages(): void {
  for (const queue of queues.keys()) queue.retry();
}

/** Hands the unsaved edits of a page that is gone to `store`, and forgets them unless more was typed meanwhile. */
export async function moveUnsavedEdits<Stored>(
  pageId: string,
  store: (edits: UnsavedEdits | null) => Promise<Stored>,
): Promise<Stored> {
  const queue = [...queues.keys()].find((one) => one.pageId === pageId);
  const edits = queue?.unsavedEdits() ?? null;
  const stored = await store(edits);
  await queue?.flushQueue();
  if (JSON.stringify(queue?.unsavedEdits()) === JSON.stringify(edits)) queue?.discard();
  return stored;
}

const flushAll = (): Promise<unknown> =>
  Promise.all([...queues.keys()].flatMap((queue) => (queue.getState().pendingCount > 0 ? [queue.flushQueue()] : [])));

function saveBeforeClosing(isGone: boolean): void {
  for (const queue of queues.keys()) queue.sendShortTexts();
  void flushAll();
  if (isGone) for (const queue of queues.keys()) queue.sendLastText();
}

let isWatching = false;

function watchWindow(): void {
  if (isWatching || typeof window === 'undefined') return;
  isWatching = true;
  window.addEventListener('online', retryUnsavedPages);
  window.addEventListener('focus', retryUnsavedPages);
  onLeave(saveBeforeClosing);
}

// Edits of one account wait while another one is signed in.
registerAccountCache(() => setTimeout(retryUnsavedPages, 0));
registerAccountFlush(flushAll);
