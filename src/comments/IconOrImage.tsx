import type { ReactNode } from 'react';
import { useSignedUrl } from '../data/blocks/useMediaAddress';
import { cx } from '../kit';
import { toSafeHttpUrl } from '../shared/safeUrl';
import styles from './IconOrImage.module.css';

interface IconOrImageProps {
  /** An emoji or a picture's address. */
  icon: string | null | undefined;
  /** Shown when there is neither. */
  fallback: ReactNode;
  className?: string;
}

const EMOJI = /\p{Extended_Pictographic}|\p{Regional_Indicator}|\u20e3/u;

/** The decorative icon in front of a name. */
export function IconOrImage({ icon, fallback, className }: IconOrImageProps) {
  const text = icon?.trim() ?? '';
  const address = toSafeHttpUrl(text);
  const picture = useSignedUrl(address);
  return (
    <span className={cx(styles.icon, className)} aria-hidden>
      {address
        ? picture && <img src={picture} alt="" referrerPolicy="no-referrer" />
        : text !== '' && (text.length <= 2 || EMOJI.test(text))
          ? text
          : fallback}
    </span>
  );
}
