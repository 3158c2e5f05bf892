import { type ReactNode, useRef } from 'react';
import { useClippedCount } from '../useClippedCount';
import styles from './options.module.css';

interface ChosenValuesProps {
  names: readonly string[];
  /** The control beside them names them already, so they are only for the eye. */
  isNamed?: boolean;
  children: ReactNode;
}

/** The values of a cell. A table's row of fixed height shows those that fit, and how many more there are. */
export function ChosenValues({ names, isNamed, children }: ChosenValuesProps) {
  const box = useRef<HTMLDivElement>(null);
  const clipped = useClippedCount(box, names.join());
  return (
    <>
      <div ref={box} className={styles.chosen} aria-hidden={isNamed}>
        {children}
      </div>
      {clipped > 0 && (
        <span className={styles.unseen} aria-hidden={isNamed}>
          +{Math.min(clipped, names.length - 1)}
        </span>
      )}
    </>
  );
}
