import { watchWaiting } from '../../core/app/historyNavigation';
import { catchTyping, isCatchingTyping, leaveTyping, moveTyping } from '../../kit/hand/typedAhead';
import { writeLinesAbove } from '../../shared/blocks/pageBlocks';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { extractTitle } from '../../shared/titles';
import { withUnloadGuard } from '../autosave/leaveGuard';
import { saveWhenReachable } from '../autosave/reconnect';
import { requireUserId } from '../currentUser';
import { findDocument } from './openPages';
import { PageService } from './PageService';
import { openDocument } from './pageDocument';

type Notify = (message: string) => void;

/** What somebody types for a page that is not there yet: its title up to the first Enter, and then its text. */
export function splitTyped(typed: string): { title: string; lines: string[] } {
  const [title = '', ...lines] = typed.trimEnd().split('\n');
  return { title: title.trim(), lines };
}

/** Begins a page with these lines, whether it is open here or not. Its document sends them until they are stored. */
export async function beginTextWith(pageId: string, lines: readonly string[]): Promise<void> {
  if (lines.length === 0) return;
  const stored = findDocument(pageId) ? null : await saveWhenReachable(() => PageService.getPage(pageId));
  const document = findDocument(pageId) ?? (stored && openDocument(stored, await requireUserId()));
  const [first, ...others] = document?.blocks ?? [];
  if (!document || !first) return;
  // A database has a name and no text.
  if (document.page.type === 'database')
    document.changeTitle([extractTitle(document.page), ...lines].join(' ').replace(/\s+/g, ' '));
  else document.edit([...writeLinesAbove(first, lines), ...others]);
  await document.queue.flushQueue();
}

/** A page that is left before it can take what was typed for it keeps that all the same. */
export async function saveTyped(pageId: string, typed: string, notify: Notify): Promise<void> {
  const { title, lines } = splitTyped(typed);
  try {
    if (title !== '') await saveWhenReachable((change) => PageService.updatePage(pageId, { title }, { change }));
    await beginTextWith(pageId, lines);
  } catch (error) {
    logger.error('Error saving what was typed for a page:', error);
    notify(`Failed to save what you typed for a new page: "${[title, ...lines].join(' ').trim()}".`);
  }
}

/** People open a page without a name to name it, and type at once: its title takes that text when the page is there. */
export function catchTitle(pageId: string, notify: Notify): void {
  catchTyping(pageId, {
    onLeft: (typed) => {
      // A page that is there has taken it, unless it has got a name, or none can be written.
      if (!findDocument(pageId)) void saveTyped(pageId, typed, notify);
    },
  });
}

interface NewPage {
  making: Promise<PageRecord | null>;
  open: (page: PageRecord) => void;
  /** Names the page with what was typed for it before somebody went elsewhere. */
  name: (page: PageRecord, typed: string) => Promise<void>;
  /** By which `readTypedAhead` knows the page until it is there. */
  place?: symbol;
}

/**
 * Leads into the title of a page that is being made: what is typed from now on is its name, in place of one that it gets by
 * itself. Call it directly from the press. Whoever goes elsewhere meanwhile, or writes on, stays there.
 */
export async function openInTitle({ making, open, name, place = Symbol('new page') }: NewPage): Promise<void> {
  catchTyping(place, {
    isRenaming: true,
    // Given up earlier, it would leave the rest of the name to the page that is still open.
    longestWaitMs: Number.POSITIVE_INFINITY,
    onLeft: (typed) =>
      withUnloadGuard(async () => {
        const page = await making.catch(() => null);
        if (page) await name(page, typed);
      }),
  });
  const isWaiting = watchWaiting();
  let page: PageRecord | null = null;
  try {
    page = await making;
  } finally {
    // A redirect alone leaves the focus where it was.
    if (page && (isCatchingTyping(place) || isWaiting())) {
      moveTyping(place, page.id);
      open(page);
    } else {
      leaveTyping(place);
    }
  }
}

/** Where the name of a new database is typed before it is there. */
export const namePlaceOf = (databaseId: string): string => `name of ${databaseId}`;
