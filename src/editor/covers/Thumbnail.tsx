/*
 * Draws a button around a picture, with the label as its accessible name and the children on top
 * of the button's content. While useSignedUrl has no address to give, the img has no src.
 */
import type { ReactNode } from 'react';
import { useSignedUrl } from '../../data/blocks/useMediaAddress';
import styles from './pickers.module.css';

interface ThumbnailProps {
  address: string;
  label: string;
  onClick: () => void;
  children?: ReactNode;
}

/** A picture to choose. */
export function Thumbnail({ address, label, onClick, children }: ThumbnailProps) {
  const url = useSignedUrl(address);
  return (
    <button type="button" className={styles.thumbnail} aria-label={label} onClick={onClick}>
      <img src={url ?? undefined} alt="" loading="lazy" referrerPolicy="no-referrer" />
      {children}
    </button>
  );
}
