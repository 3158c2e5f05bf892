/*
 * Shows the count and a bar for a CSV merge as long as the panels store holds one in csvMerge, and
 * draws nothing when it holds none.
 */
import { useStore } from 'zustand';
import { Progress } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import styles from './screen.module.css';

/** How far a running CSV merge has come. */
export function MergeProgress() {
  const merge = useStore(useDatabaseSession().panels, (state) => state.csvMerge);
  if (!merge) return null;
  return (
    <div className={styles.merge}>
      <span>
        Merging CSV: {merge.done.toLocaleString()} of {merge.total.toLocaleString()} rows
      </span>
      <Progress aria-label="Merging CSV" value={merge.done} max={merge.total} />
    </div>
  );
}
