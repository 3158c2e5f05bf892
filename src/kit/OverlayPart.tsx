import { type ReactNode, Suspense } from 'react';
import styles from './OverlayPart.module.css';

/** Holds a menu or dialog that loads on first use. Where that fails, a card over the page says so. */
export function OverlayPart({ children }: { children: ReactNode }) {
  return (
    <span className={styles.part}>
      <Suspense>{children}</Suspense>
    </span>
  );
}
