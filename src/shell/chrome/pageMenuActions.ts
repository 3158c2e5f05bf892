/*
 * Runs three page menu actions and turns their failures into notices. None of them rethrows a
 * caught error, so a caller that awaits one cannot tell failure from success.
 */
import { PageService } from '../../data/pages/PageService';
import { copyTextToClipboard } from '../../platform/clipboard';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { buildAbsolutePageUrl } from '../../shared/pagePaths';
import type { JsonRecord, PageRecord } from '../../shared/records';
import { changePage, duplicatePage, notify, openNewPage } from '../pages';

export async function changePageProperties({ id }: PageRecord, properties: JsonRecord): Promise<void> {
  try {
    // The same properties go to changePage and, through the callback, to the update request, along
    // with the change value that changePage hands over.
    await changePage(id, { properties }, (change) => PageService.updatePage(id, { properties }, { change }));
  } catch (error) {
    logger.error('Error changing a page:', error);
    notify(errorText(error, 'Page action failed.'));
  }
}

export async function openDuplicate(pageId: string): Promise<void> {
  try {
    // openNewPage receives the pending promise, not a finished page, so the duplicate is still
    // being made when it is called.
    await openNewPage(duplicatePage(pageId));
  } catch (error) {
    notify(errorText(error, 'Failed to duplicate page.'));
  }
}

export async function copyPageLink(pageId: string): Promise<void> {
  try {
    await copyTextToClipboard(buildAbsolutePageUrl(window.location.origin, pageId));
    notify('Link copied', 'success');
  } catch (error) {
    logger.warn('The link could not be copied:', error);
    notify('Could not copy the link. Copy it from the address bar.');
  }
}
