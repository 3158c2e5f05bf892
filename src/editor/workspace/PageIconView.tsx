import { toSafeHttpUrl } from '../../core/links/safeUrl';
import { useSignedUrl } from '../../data/blocks/useMediaAddress';
import { asRecord } from '../../shared/json';
import type { PageIcon } from '../../shared/records';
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
  if (!text) return null;
  return (
    <span className={styles.icon} aria-hidden>
      {address ? url && <img src={url} alt="" referrerPolicy="no-referrer" /> : text}
    </span>
  );
}
