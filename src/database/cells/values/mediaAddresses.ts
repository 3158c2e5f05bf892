import { useEffect, useState } from 'react';
import { toSafeHttpUrl } from '../../../core/links/safeUrl';
import { saveAttachment } from '../../../core/saveExportFile';
import {
  getSignedMediaUrl,
  resolveStoredMediaLocation,
  toSafeStorageFileName,
} from '../../../data/blocks/mediaStorage';
import { isDesktopShell, isMobileShell } from '../../../platform/shells';
import type { MediaItem } from '../../../shared/databaseTypes';

type MediaAddress = { state: 'ready'; address: string } | { state: 'waiting' } | { state: 'failed' };

/** The address at which a media element finds a stored file; null for none. */
export function useMediaAddress(stored: string | null): MediaAddress | null {
  const isSigned = stored !== null && resolveStoredMediaLocation(stored) !== null;
  const [found, setFound] = useState<{ stored: string; address: MediaAddress } | null>(null);
  useEffect(() => {
    if (!stored || !isSigned) return;
    let isCurrent = true;
    const show = (address: MediaAddress) => isCurrent && setFound({ stored, address });
    getSignedMediaUrl(stored).then(
      (address) => show({ state: 'ready', address }),
      () => show({ state: 'failed' }),
    );
    return () => {
      isCurrent = false;
    };
  }, [stored, isSigned]);

  if (!stored) return null;
  if (!isSigned) return { state: 'ready', address: stored };
  return found?.stored === stored ? found.address : { state: 'waiting' };
}

interface SafeFrame {
  src: string;
  /** Left out for a page of another site that needs none of ours. */
  sandbox?: string;
}

/**
 * What a frame may load: pages of other sites, sandboxed. A page of our own address gets no origin, because a file that
 * somebody uploaded must not act as the app.
 */
export function embedFrame(address: string | null): SafeFrame | null {
  const src = address ? toSafeHttpUrl(address) : '';
  if (!src) return null;
  const isOwn = new URL(src).origin === window.location.origin;
  return { src, sandbox: `allow-scripts allow-popups allow-presentation${isOwn ? '' : ' allow-same-origin'}` };
}

/** Saves the file behind an item on this device. */
export async function downloadMedia({ download_url, name }: MediaItem): Promise<void> {
  if (!download_url) return;
  const address = await getSignedMediaUrl(download_url);
  const fileName = toSafeStorageFileName(name).replace(/^[^a-z0-9]+/i, '') || 'file';
  if (isDesktopShell() || isMobileShell()) {
    const reply = await fetch(address);
    if (!reply.ok) throw new Error('This file could not be loaded.');
    await saveAttachment(await reply.blob(), fileName);
    return;
  }
  const link = document.createElement('a');
  const url = new URL(address);
  url.searchParams.set('download', fileName);
  link.href = url.href;
  link.download = name;
  link.click();
}
