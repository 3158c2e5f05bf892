import { useSyncExternalStore } from 'react';
import { registerAccountCache } from '../../core/accountCaches';
import { registerUnsaved } from '../../core/accountSaves';
import { endFailure, noteFailure } from '../../core/notices/savedAgain';
import type { PageRecord } from '../../shared/records';
import { extractTitle, UNTITLED } from '../../shared/titles';
import { withTimeout } from '../../shared/withTimeout';
import { onLeave, setLeaveGuard } from '../autosave/leaveGuard';
import { followRowSync } from '../live/rowSyncEvents';
import { onPageSaved } from '../live/savedPages';
import type { PageDocument } from './pageDocument';

/*
 * The pages that are open, each held by one document. It stays when no screen shows it any more until everything is saved,
 * and the latest stay longer, so that going back to one shows it at once.
 */

const MOST_KEPT = 8;

/** Those of the signed-in account, the one that was shown last at the end. */
const documents = new Map<string, PageDocument>();
/** Those with edits that wait until their account is signed in again. */
const waiting = new Set<PageDocument>();

/** Pages that were just made, for the editor that is about to open them. */
const newPages = new Map<string, PageRecord>();

const listeners = new Set<() => void>();
const changeListeners = new Set<(page: PageRecord, before: PageRecord) => void>();

export const findDocument = (pageId: string | null | undefined): PageDocument | null =>
  (pageId && documents.get(pageId)) || null;

/** A page that is open, or was a moment ago, with what is not saved yet. Its text stays in its document. */
export const findOpenPage = (pageId: string | null | undefined): PageRecord | null =>
  findDocument(pageId)?.page ?? null;

/** Calls back when a page is opened or forgotten, and when anything but its text changes. */
export function subscribeToOpenPages(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export const useOpenPageRecord = (pageId: string | null | undefined): PageRecord | null =>
  useSyncExternalStore(subscribeToOpenPages, () => findOpenPage(pageId));

/** Calls back with each changed page, for the list that shows its name. */
export function onOpenPageChange(listener: (page: PageRecord, before: PageRecord) => void): () => void {
  changeListeners.add(listener);
  return () => changeListeners.delete(listener);
}

const notify = () => {
  for (const listener of listeners) listener();
};

export function announceChange(document: PageDocument, before: PageRecord): void {
  if (documents.get(document.pageId) !== document) return;
  notify();
  for (const listener of changeListeners) listener(document.page, before);
}

export function addDocument(document: PageDocument): void {
  documents.set(document.pageId, document);
  newPages.delete(document.pageId);
  updateRegistry(document);
  notify();
}

/** A screen came or went, or the page's saving has changed. */
export function updateRegistry(document: PageDocument): void {
  const { pageId, isShown, isSaved } = document;
  setLeaveGuard(document, !isSaved);
  if (document.queue.getState().lastError && !document.isGone) noteFailure(document);
  else endFailure(document, !document.isGone);
  if (isSaved) waiting.delete(document);
  if (isShown && documents.delete(pageId)) documents.set(pageId, document);
  const unused = [...documents.values()].filter((one) => !one.isShown && one.isSaved);
  for (const one of unused.slice(0, -MOST_KEPT)) documents.delete(one.pageId);
  listUnsaved();
}

/** Lets the editor show a new page without loading it first. */
export const expectNewPage = (page: PageRecord): unknown => newPages.set(page.id, page);

export const findNewPage = (pageId: string): PageRecord | null => newPages.get(pageId) ?? null;

export const shownPageIds = (): string[] =>
  [...documents.values()].flatMap(({ isShown, pageId }) => (isShown ? pageId : []));

// What is not saved yet

/** A page whose edits could not be saved, and that was left or no longer exists. */
export interface UnsavedPage {
  pageId: string;
  lastError: string;
  isGone: boolean;
}

let unsavedPages: readonly UnsavedPage[] = [];

function listUnsaved(): void {
  const next = [...documents.values()].flatMap(({ pageId, isShown, isGone, queue }) => {
    const { lastError } = queue.getState();
    return lastError && (!isShown || isGone) ? [{ pageId, lastError, isGone }] : [];
  });
  if (JSON.stringify(next) === JSON.stringify(unsavedPages)) return;
  unsavedPages = next;
  notify();
}

/** For a notice with "Retry". */
export const useUnsavedPages = (): readonly UnsavedPage[] =>
  useSyncExternalStore(subscribeToOpenPages, () => unsavedPages);

/** Tries again to save every page whose last save failed. */
export function retryUnsavedPages(): void {
  for (const { queue } of documents.values()) queue.retry();
}

const unsavedDocuments = () => [...documents.values()].filter(({ isSaved }) => !isSaved);

/** Reading a page waits no longer than this for its edits. */
const LONGEST_WAIT_MS = 5000;

/**
 * Saves what was edited in a page a moment ago, for whoever asks the server for it. A synced block that was edited on
 * another page may stand on this one too.
 */
export async function savePageBeforeReading(pageId: string): Promise<void> {
  const saves = [...documents.values()].flatMap((document) =>
    !document.isSaved && (document.pageId === pageId || document.hasSyncedEdits) ? document.queue.flushQueue() : [],
  );
  if (saves.length > 0)
    await withTimeout(Promise.all(saves), LONGEST_WAIT_MS, 'The edits are not saved yet.').catch(() => {});
}

registerUnsaved({
  flush: () => Promise.all(unsavedDocuments().map(({ queue }) => queue.flushQueue())),
  list: () => unsavedDocuments().map(({ page }) => `the page "${extractTitle(page) || UNTITLED}"`),
});
registerAccountCache((userId) => {
  for (const document of unsavedDocuments()) waiting.add(document);
  documents.clear();
  for (const document of waiting) {
    if (document.userId === userId && waiting.delete(document)) documents.set(document.pageId, document);
    // Without its account, the save waits.
    void document.queue.flushQueue();
  }
  newPages.clear();
  listUnsaved();
  notify();
});
/** A page that is on screen reads itself again as a whole, and the list brings the databases. */
const readElsewhere = () => {};
onPageSaved((page) => findDocument(page.id)?.receiveFields(page), readElsewhere);
onLeave(() => {
  for (const document of documents.values()) document.sendUnsaved();
});
if (typeof window !== 'undefined') {
  window.addEventListener('online', retryUnsavedPages);
  window.addEventListener('focus', retryUnsavedPages);
  followRowSync((change) => {
    if (change.type !== 'row-properties-updated') return;
    findDocument(change.rowId)?.receiveValues(change.properties, change.updatedAt);
  }, readElsewhere);
}
