import { Check, TriangleAlert } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { retryUnsavedPages } from '../../data/pages/openPages';
import { Spinner } from '../../kit/Spinner';
import { type SaveStateSource, useSaveState } from '../page/useSaveState';
import styles from './SaveStatus.module.css';

const SAVED_MS = 2000;

/** How the saving of a page stands: in the bar that passes its queue, or else floating at the top of the page. */
export function SaveStatus({ queue }: { queue?: SaveStateSource }) {
  const { isSaving, lastError } = useSaveState(queue);
  const place = queue ? styles.inBar : styles.place;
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
      <div className={place}>
        <div className={styles.failed} role="alert" title={lastError}>
          {isSaving ? <Spinner size="sm" /> : <TriangleAlert aria-hidden />} Error saving
          {/* The button goes when the save succeeds, and the text must not lose the focus to it. */}
          <button type="button" onMouseDown={(event) => event.preventDefault()} onClick={retryUnsavedPages}>
            Retry
          </button>
          <span className={styles.reason}>{lastError}</span>
        </div>
      </div>
    );
  }
  return (
    <div className={place}>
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
