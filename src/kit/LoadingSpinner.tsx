import styles from './LoadingSpinner.module.css';
import { Spinner } from './Spinner';

/** Fills its parent's height with a centred spinner. */
export function LoadingSpinner() {
  return (
    <div className={styles.box}>
      <Spinner size="xl" role="status" aria-label="Loading" />
    </div>
  );
}
