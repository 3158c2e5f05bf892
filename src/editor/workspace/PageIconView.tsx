import { useEffect, useState } from 'react';
import { toSafeHttpUrl } from '../../core/links/safeUrl';
import { getSignedMediaUrl } from '../../data/blocks/mediaStorage';
import { asRecord } from '../../shared/json';
import type { PageIcon } from '../../shared/records';
import styles from './PageIconView.module.css';

/** An address that opens; stored files are signed when they are drawn, as a signature ends with the day. */
export function useSignedUrl(address: string): string | null {
  const [signed, setSigned] = useState<{ of: string; url: string } | null>(null);
  useEffect(() => {
    if (!address) return;
    let isCurrent = true;
    getSignedMediaUrl(address).then(
      (url) => isCurrent && setSigned({ of: address, url }),
      () => isCurrent && setSigned({ of: address, url: address }),
    );
    return () => {
      isCurrent = false;
    };
  }, [address]);
  return signed?.of === address ? signed.url : null;
}

/** The text of an icon in any of its stored forms: an emoji or a picture's address. */
function iconText(icon: PageIcon): string {
  if (typeof icon === 'string') return icon.trim();
  const { url, emoji } = asRecord(icon);
  return [url, emoji].find((text): text is string => typeof text === 'string' && text !== '') ?? '';
}

/** A page's icon, large, above its title. */
export function PageIconView({ icon }: { icon: PageIcon }) {
  const text = iconText(icon);
  const address = toSafeHttpUrl(text);
  const url = useSignedUrl(address);
  if (!text) return null;
  return (
    <div className={styles.icon} aria-hidden>
      {address ? url && <img src={url} alt="" referrerPolicy="no-referrer" /> : text}
    </div>
  );
}
