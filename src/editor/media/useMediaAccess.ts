import { useCallback, useEffect, useRef, useState } from 'react';
import {
  isPublicElsewhere,
  resolveStoredMediaLocation,
  type StoredMediaLocation,
  signStoredMedia,
} from '../../data/blocks/mediaStorage';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { EditorBlock } from '../../shared/records';
import { withTimeout } from '../../shared/withTimeout';

const RENEWAL_TIMEOUT_MS = 15_000;
const CHECK_EVERY_MS = 30 * 60_000;
/** A signed address is valid for 24 hours. */
const RENEW_AFTER_MS = 23 * 60 * 60_000;

/** Where a player's file is stored; null for a file on another site. */
export function mediaLocationOf({ url, filePath, metadata }: EditorBlock): StoredMediaLocation | null {
  // An address that is not private plays as it is, even if the block also names a path.
  const isOpen = URL.canParse(url ?? '') && !asRecord(metadata).isPrivate;
  return resolveStoredMediaLocation(url) ?? (filePath && !isOpen ? { bucketName: 'recordings', filePath } : null);
}

export interface MediaAccess {
  /** What the media element loads; empty while there is nothing to load. */
  source: string;
  location: StoredMediaLocation | null;
  isRefreshing: boolean;
  hasFailed: boolean;
  renew: () => Promise<void>;
}

/**
 * Keeps a player's address valid. A stored file is signed when its player appears and again before that expires; the
 * signed address is never written into the block, so opening a page does not edit it.
 */
export function useMediaAccess(block: EditorBlock): MediaAccess {
  const [location] = useState(() => mediaLocationOf(block));
  const [signed, setSigned] = useState('');
  const [state, setState] = useState<'ready' | 'refreshing' | 'failed'>(location ? 'refreshing' : 'ready');
  const signedAt = useRef(0);

  const renew = useCallback(async () => {
    if (!location) return;
    setState('refreshing');
    try {
      setSigned(await withTimeout(signStoredMedia(location), RENEWAL_TIMEOUT_MS, 'Access renewal timed out'));
      signedAt.current = Date.now();
      setState('ready');
    } catch (error) {
      if (isPublicElsewhere(block.url)) {
        setSigned(block.url ?? '');
        setState('ready');
        return;
      }
      logger.error(`Error refreshing ${block.type} access`, error instanceof Error && error.name);
      setState('failed');
    }
  }, [location, block.type, block.url]);

  useEffect(() => {
    void renew();
    const timer = setInterval(() => Date.now() - signedAt.current > RENEW_AFTER_MS && renew(), CHECK_EVERY_MS);
    return () => clearInterval(timer);
  }, [renew]);

  const own = block.url && URL.canParse(block.url) ? block.url : '';
  return {
    source: location ? signed : own,
    location,
    isRefreshing: state === 'refreshing',
    hasFailed: state === 'failed',
    renew,
  };
}
