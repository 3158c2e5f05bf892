/*
 * Saves a media item's file on the device, by way of the address that `getSignedMediaUrl` gives
 * for it. A desktop or mobile shell fetches the bytes and hands them to `saveAttachment`; a
 * browser follows a link instead.
 */
import { toDownloadName } from '../../../core/fileNames';
import { saveAttachment } from '../../../core/saveExportFile';
import { getSignedMediaUrl } from '../../../data/blocks/mediaStorage';
import { isDesktopShell, isMobileNativeShell } from '../../../platform/shells';
import type { MediaItem } from '../../../shared/databaseTypes';

/** Saves the file behind an item on this device. */
export async function downloadMedia({ download_url, name }: MediaItem): Promise<void> {
  if (!download_url) return;
  const address = await getSignedMediaUrl(download_url);
  const fileName = toDownloadName(name, 'file');
  if (isDesktopShell() || isMobileNativeShell()) {
    const reply = await fetch(address);
    // `fetch` resolves for an error status too, so without this check the error page would be
    // saved as the file.
    if (!reply.ok) throw new Error('Could not load this file.');
    await saveAttachment(await reply.blob(), fileName);
    return;
  }
  const link = document.createElement('a');
  const url = new URL(address);
  // Browsers ignore a link's `download` name for another origin, so the name also travels in the
  // query.
  url.searchParams.set('download', fileName);
  link.href = url.href;
  link.download = name;
  link.click();
}
