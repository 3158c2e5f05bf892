import { Check, TriangleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { retryUnsavedPages } from '../../data/autosave/useAutosaveQueue';
import { Spinner } from '../../kit/Spinner';
import { useSaveState } from '../page/useSaveState';
import styles from './SaveStatus.module.css';

const SAVED_MS = 2000;

/** How the saving of the page stands, at the page's upper edge wherever one reads. */
export function SaveStatus() {
  const { isSaving, lastError } = useSaveState();
  const [isSaved, setSaved] = useState(false);
  const wasSaving = useRef(false);
  useEffect(() => {
    const hasEnded = wasSaving.current && !isSaving && !lastError;
    wasSaving.current = isSaving;
    if (!hasEnded) return;
    setSaved(true);
    const timer = setTimeout(() => setSaved(false), SAVED_MS);
    return () => clearTimeout(timer);
  }, [isSaving, lastError]);

  // The error stays while it is retried, so that it does not flash every few seconds.
  if (lastError) {
    return (
      <div className={styles.place}>
        <div className={styles.failed} role="alert" title={lastError}>
          {isSaving ? <Spinner size="sm" /> : <TriangleAlert aria-hidden />} Error saving
          <button type="button" onClick={retryUnsavedPages}>
            Retry
          </button>
        </div>
      </div>
    );
  }
  return (
    <div className={styles.place}>
      {isSaving ? (
        <span className={styles.status}>
          <Spinner size="sm" /> Saving...
        </span>
      ) : (
        isSaved && (
          <span className={styles.status}>
            <Check aria-hidden /> Saved
          </span>
        )
      )}
    </div>
  );
}
