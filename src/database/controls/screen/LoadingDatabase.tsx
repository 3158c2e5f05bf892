import type { ComponentProps } from 'react';
import { cx, LoadingSpinner } from '../../../kit';
import styles from './LoadingDatabase.module.css';

/** Paper does not wait for a database, so it says what is missing there. */
export const LoadingDatabase = (shown: ComponentProps<typeof LoadingSpinner>) => (
  <div className={cx('database-loading', styles.place)}>
    <LoadingSpinner {...shown} />
    <p>This database was not loaded yet. Print again to include it.</p>
  </div>
);
