import { logger } from '../../shared/logger';
import { saveWhenReachable } from '../autosave/reconnect';
import { PageService } from './PageService';

/** A page that is left before it can take what was typed for it keeps that as its title. */
export async function saveTypedTitle(pageId: string, typed: string, notify: (message: string) => void): Promise<void> {
  const title = typed.replaceAll('\n', ' ').trim();
  try {
    await saveWhenReachable(() => PageService.updatePage(pageId, { title }));
  } catch (error) {
    logger.error('Error naming a page:', error);
    notify(`Failed to name the page "${title}".`);
  }
}
