import { TEXT_FIELD } from '../../kit/hand/keyOwner';
import { isCatchingTyping } from '../../kit/hand/typedAhead';
import { leaveWritingPlace } from '../../kit/hand/writingPlace';
import { desktopShell } from '../../platform/desktop';
import { mobileShell } from '../../platform/mobile';
import { isDesktopShell, isMobileNativeShell } from '../../platform/shells';
import { logger } from '../../shared/logger';
import { toSafeUrl } from '../../shared/safeUrl';
import { currentPath, navigateHistory, watchWaiting } from '../app/historyNavigation';
import { classifyAppLink, normalizeLink, pagePath } from './appLinks';

interface LinkedPage {
  id: string;
}

declare global {
  interface Window {
    /** The pages that the signed-in workspace holds, published while it is on screen. */
    __talvoMindraWorkspacePages?: readonly LinkedPage[];
  }
}

let loadPage: (pageId: string) => Promise<LinkedPage | null> = async () => null;

/** How to ask the server for a page that the workspace does not hold; set once at start-up. */
export function configurePageLookup(lookup: typeof loadPage): void {
  loadPage = lookup;
}

async function pageExists(pageId: string, pages: readonly LinkedPage[]): Promise<boolean> {
  const isPage = (page: LinkedPage) => page.id === pageId;
  if (pages.some(isPage) || window.__talvoMindraWorkspacePages?.some(isPage)) return true;
  try {
    return Boolean((await loadPage(pageId))?.id);
  } catch {
    return false;
  }
}

/** Opens a web, mail or phone address outside the app. Other schemes could start programs, so they do nothing. */
export async function openExternalUrl(text: string): Promise<void> {
  const url = toSafeUrl(normalizeLink(text));
  if (!url) return;
  try {
    if (isDesktopShell()) return await (await desktopShell()).openUrlInDesktopShell(url);
    if (isMobileNativeShell()) return await (await mobileShell()).openBrowser(url);
  } catch (error) {
    logger.error('[openExternalUrl]', error);
  }
  window.open(url, '_blank', 'noopener,noreferrer');
}

/** Moves the app to one of its own paths. One that it is at already leads to its place on the page again. */
export function navigateInApp(path: string): void {
  if (!path) return;
  const { activeElement } = document;
  const isOtherScreen = new URL(path, window.location.href).pathname !== window.location.pathname;
  const isText = activeElement?.matches(TEXT_FIELD) && !isCatchingTyping();
  // Some fields save what was typed when they are left, which no field is told that goes with its screen.
  if (isOtherScreen && isText) leaveWritingPlace();
  navigateHistory(path, { replace: path === currentPath() });
}

export interface OpenLinkOptions {
  event?: Pick<Event, 'preventDefault' | 'stopPropagation'>;
  pages?: readonly LinkedPage[];
  onNavigate?: (pageId: string) => void;
}

/** A click on any link: the app's own open inside the app, all others outside it. */
export async function openLink(href: string, { event, pages = [], onNavigate }: OpenLinkOptions = {}): Promise<void> {
  event?.preventDefault();
  event?.stopPropagation();
  const { isTalvoMindra, isUserAppRoute, pageId, webPath, absoluteUrl } = classifyAppLink(href);
  const isWaiting = watchWaiting();
  if (isTalvoMindra && pageId && (await pageExists(pageId, pages))) {
    if (!isWaiting()) return;
    if (onNavigate) onNavigate(pageId);
    else navigateInApp(webPath?.replace(pagePath, '/files/editor/$1') ?? '');
  } else if (isTalvoMindra && !pageId && isUserAppRoute && webPath) {
    navigateInApp(webPath);
  } else {
    await openExternalUrl(absoluteUrl ?? href);
  }
}
