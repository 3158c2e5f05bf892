import { Spinner } from '../../../kit';
import styles from './LoadingDatabase.module.css';

export function LoadingDatabase() {
  return (
    <div className={styles.loading} role="status">
      <Spinner /> Loading...
    </div>
  );
}
