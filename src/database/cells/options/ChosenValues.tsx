import { type ReactNode, useRef } from 'react';
import { useClippedCount } from '../useClippedCount';
import styles from './options.module.css';

interface ChosenValuesProps {
  names: readonly string[];
  children: ReactNode;
}

/** The values of a cell. A table's row of fixed height shows those that fit, and how many more there are. */
export function ChosenValues({ names, children }: ChosenValuesProps) {
  const box = useRef<HTMLDivElement>(null);
  const clipped = useClippedCount(box, names.join());
  return (
    <>
      <div ref={box} className={styles.chosen}>
        {children}
      </div>
      {clipped > 0 && <span className={styles.unseen}>+{Math.min(clipped, names.length - 1)}</span>}
    </>
  );
}
