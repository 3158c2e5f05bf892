/*
 * Finds the version to display by asking the desktop shell, then the mobile shell, with the
 * configured version or 'web' for a plain browser.
 */
import { config } from '../../core/config';
import { desktopShell } from '../../platform/desktop';
import { mobileShell } from '../../platform/mobile';
import { isDesktopShell, isMobileNativeShell } from '../../platform/shells';
import { logger } from '../../shared/logger';

/** The installed version; null when the mobile shell cannot tell it. */
export async function getAppVersion(): Promise<string | null> {
  try {
    // The awaits stay inside the try, so that a rejected shell call ends in the catch below.
    if (isDesktopShell()) return await (await desktopShell()).appVersion();
    if (!isMobileNativeShell()) return config.appVersion ?? 'web';
    const { version, build } = await (await mobileShell()).appInfo();
    return `${version} (${build})`;
  } catch (error) {
    logger.warn('Could not read the installed version:', error);
    return isDesktopShell() ? 'unavailable' : null;
  }
}
