/*
 * Shares a page's absolute link through the Web Share API, with the clipboard as the other route.
 * Failures end here as a log entry and a notice, and are not rethrown.
 */
import { copyTextToClipboard } from '../../platform/clipboard';
import { logger } from '../../shared/logger';
import { buildAbsolutePageUrl } from '../../shared/pagePaths';
import type { PageRecord } from '../../shared/records';
import { extractTitle } from '../../shared/titles';
import { notify } from '../pages';

/** Offers a page's link in the system's share sheet, or copies it where there is none. */
export async function handleShare(page: PageRecord): Promise<void> {
  const url = buildAbsolutePageUrl(window.location.origin, page.id);
  try {
    if (typeof navigator.share === 'function') {
      await navigator.share({ title: extractTitle(page) || 'TalvoMindra page', url });
    } else {
      await copyTextToClipboard(url);
      notify('Page link copied', 'success');
    }
  } catch (error) {
    // navigator.share rejects with AbortError when the user dismisses the sheet, which is a choice
    // and not a failure, so no notice appears.
    if (error instanceof Error && error.name === 'AbortError') return;
    logger.error('[ProtectedRoutes.handleShare] Failed to share page:', error);
    notify('Failed to share page link.');
  }
}
