/*
 * Builds a view's address from the database id and the view id. Copying uses the full URL with the
 * page's origin, while opening uses the path alone and stays inside the app.
 */
import { navigateInApp } from '../../../core/links/openLink';
import type { Notifications } from '../../../core/notices/NotificationProvider';
import { copyTextToClipboard } from '../../../platform/clipboard';
import { logger } from '../../../shared/logger';
import { buildViewPath, buildViewUrl } from '../../../shared/pagePaths';
import type { LinkActions } from '../actions';
import type { ViewStore } from '../stores/viewStore';

/** The address of a view, to copy or to open. */
export function createLinkActions({
  databaseId,
  views,
  notify,
}: {
  databaseId: string;
  views: ViewStore;
  notify: Notifications['showNotification'];
}): LinkActions {
  const current = () => views.getState().currentViewId;
  return {
    // The default is worked out at each call, so it names the view shown at that moment. It is
    // `null` when none is shown, and then nothing happens.
    async copyViewLink(viewId = current()) {
      if (!viewId) return;
      try {
        await copyTextToClipboard(buildViewUrl(window.location.origin, databaseId, viewId));
        notify({ message: 'View link copied to clipboard', type: 'success' });
      } catch (error) {
        logger.error('Failed to copy database view link:', error);
        notify({ message: 'Failed to copy view link', type: 'error' });
      }
    },
    openAsFullPage(viewId = current()) {
      if (viewId) navigateInApp(buildViewPath(databaseId, viewId));
    },
  };
}
