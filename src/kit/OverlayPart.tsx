import { type ReactNode, Suspense } from 'react';
import styles from './OverlayPart.module.css';
import { StatePanel } from './States';

/** Holds a menu or dialog that loads on first use. Where that takes long or fails, a card over the page says so. */
export function OverlayPart({ children }: { children: ReactNode }) {
  return (
    <span className={styles.part}>
      <Suspense fallback={<StatePanel state="loading" />}>{children}</Suspense>
    </span>
  );
}
