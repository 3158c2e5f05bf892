import { apiFetch } from '../../core/backend/apiRequest';
import { toDownloadName } from '../../core/fileNames';
import { type ExportSaveResult, saveAttachment } from '../../core/saveExportFile';
import { toSafeHttpUrl } from '../../shared/safeUrl';

/** Saves an attached file on this device. The message of a failure is meant for the user. */
export async function downloadAttachment(address: string, name: string): Promise<ExportSaveResult> {
  if (!address.trim()) throw new Error('This attachment has no saved file. Share it again from the source app.');
  const reply = await apiFetch('/v1/media/download', {
    query: { url: address },
    noSessionMessage: 'Sign in again to download this attachment.',
  });
  if (!reply.ok) {
    throw new Error(`Could not download this attachment (${reply.status}). Check your access and try again.`);
  }
  return saveAttachment(await reply.blob(), toDownloadName(name, 'attachment'));
}

/** Lets the browser download a file by itself, so that a large one never passes through the page's memory. */
export function startBrowserDownload(address: string, fileName: string, isStored: boolean): void {
  const url = new URL(toSafeHttpUrl(address));
  if (isStored) url.searchParams.set('download', fileName);
  Object.assign(document.createElement('a'), {
    href: url.href,
    download: fileName,
    target: '_blank',
    rel: 'noopener',
  }).click();
}
