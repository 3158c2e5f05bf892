import { useEffect, useState } from 'react';
import { logger } from '../../shared/logger';
import { getSignedMediaUrl, peekSignedMediaUrl } from './mediaStorage';

export type MediaAddress = { state: 'ready'; address: string } | { state: 'waiting' } | { state: 'failed' };

/**
 * The address at which the browser can load a stored file; null for none. Files are signed when they are shown, because
 * a signature expires. A higher `attempt` signs again.
 */
export function useMediaAddress(stored: string | null, attempt = 0): MediaAddress | null {
  const [found, setFound] = useState<{ stored: string; attempt: number; media: MediaAddress } | null>(null);
  useEffect(() => {
    if (!stored) return;
    let isCurrent = true;
    const show = (media: MediaAddress) => isCurrent && setFound({ stored, attempt, media });
    getSignedMediaUrl(stored, { fresh: attempt > 0 }).then(
      (address) => show({ state: 'ready', address }),
      (error: unknown) => {
        logger.warn('Exception while preparing image display resource:', error);
        show({ state: 'failed' });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [stored, attempt]);

  if (!stored) return null;
  if (found?.stored === stored && found.attempt === attempt) return found.media;
  const known = attempt === 0 ? peekSignedMediaUrl(stored) : undefined;
  return known ? { state: 'ready', address: known } : { state: 'waiting' };
}

/** For decoration that has no loading or failed state: the address, or null until there is one. */
export function useSignedUrl(stored: string | null): string | null {
  const media = useMediaAddress(stored);
  return media?.state === 'ready' ? media.address : null;
}
