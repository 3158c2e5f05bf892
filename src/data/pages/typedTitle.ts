import { catchTyping } from '../../kit/typedAhead';
import { logger } from '../../shared/logger';
import { saveWhenReachable } from '../autosave/reconnect';
import { findDocument } from './openPages';
import { PageService } from './PageService';

type Notify = (message: string) => void;

/** A page that is left before it can take what was typed for it keeps that as its title. */
export async function saveTypedTitle(pageId: string, typed: string, notify: Notify): Promise<void> {
  const title = typed.replaceAll('\n', ' ').trim();
  try {
    await saveWhenReachable(() => PageService.updatePage(pageId, { title }));
  } catch (error) {
    logger.error('Error naming a page:', error);
    notify(`Failed to name the page "${title}".`);
  }
}

/** People open a page without a name to name it, and type at once: its title takes that text when the page is there. */
export function catchTitle(pageId: string, notify: Notify): void {
  catchTyping(pageId, {
    onLeft: (typed) => {
      // A page that is there has taken it, unless it has got a name, or none can be written.
      if (!findDocument(pageId)) void saveTypedTitle(pageId, typed, notify);
    },
  });
}

/** Where the name of a new database is typed before it is there. */
export const namePlaceOf = (databaseId: string): string => `name of ${databaseId}`;
