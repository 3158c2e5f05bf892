import { type ReactNode, useState } from 'react';
import { useMediaAddress } from '../data/blocks/useMediaAddress';
import { cx } from '../kit/cx';
import { getPageIconDisplay } from '../shared/pageIcons';
import styles from './PageIcon.module.css';

interface PageIconProps {
  /** In any of its stored forms. */
  icon: unknown;
  /** As large as the text around it, unless it stands in a list, in the page tree or above a page's title. */
  size?: 'text' | 'list' | 'tree' | 'page';
  /** Shown when there is no icon, or its picture cannot be loaded. */
  fallback?: ReactNode;
}

/** The decorative icon of a page, a row or a view: an emoji or a picture. */
export function PageIcon({ icon, size = 'text', fallback }: PageIconProps) {
  const display = getPageIconDisplay(icon);
  if (!display && !fallback) return null;
  return (
    <span className={cx(styles.icon, styles[size])} aria-hidden>
      {display?.type === 'image' ? (
        <Picture stored={display.value} fallback={fallback} />
      ) : (
        (display?.value ?? fallback)
      )}
    </span>
  );
}

function Picture({ stored, fallback }: { stored: string; fallback: ReactNode }) {
  const media = useMediaAddress(stored);
  const [broken, setBroken] = useState<string | null>(null);
  if (media?.state === 'waiting') return null;
  if (media?.state !== 'ready' || media.address === broken) return fallback;
  return <img src={media.address} alt="" referrerPolicy="no-referrer" onError={() => setBroken(media.address)} />;
}
