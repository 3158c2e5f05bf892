import { FileText } from 'lucide-react';
import { useState } from 'react';
import { useSignedUrl } from '../../data/blocks/useMediaAddress';
import { asRecord } from '../../shared/json';
import type { PageIcon } from '../../shared/records';
import { toSafeHttpUrl } from '../../shared/safeUrl';
import styles from './PageIconView.module.css';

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
  const [failedUrl, setFailedUrl] = useState<string | null>(null);
  if (!text) return null;
  const picture =
    url && url === failedUrl ? (
      <FileText size="1em" strokeWidth={1.25} />
    ) : (
      url && <img src={url} alt="" referrerPolicy="no-referrer" onError={() => setFailedUrl(url)} />
    );
  return (
    <span className={styles.icon} aria-hidden>
      {address ? picture : text}
    </span>
  );
}
