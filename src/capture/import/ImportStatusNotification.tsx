/*
 * Follows one import in a notice, asking for its status until that is done or failed.
 * useImportStatus keeps the last reply in state, and the component derives tone, icon, message and
 * progress bar from it. Values from the upload's reply bridge the time until the first status
 * arrives. After a failed request no timer is set; the next question is handed to
 * holdFailedRequest instead.
 */
import { CircleCheck, CircleX, TriangleAlert } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { cx, Progress, Spinner } from '../../kit';
import { holdFailedRequest } from '../../kit/failedRequests';
import { logger } from '../../shared/logger';
import { ImportService } from './ImportService';
import styles from './ImportStatusNotification.module.css';
import {
  computeImportProgress,
  type ImportFileCounts,
  type ImportJob,
  isImportDone,
  isImportFailed,
} from './importJob';

/**
 * Counted from the arrival of a reply, not from the request: when an answer takes 3 seconds, the
 * next question goes out 4 seconds after the last.
 */
const POLL_MS = 1000;

interface ImportStatusNotificationProps {
  importId: string;
  initialFiles?: ImportFileCounts;
  initialStatus?: string;
  initialProcessedItems?: number;
  initialTotalItems?: number;
  /**
   * Called when a status request finds the import completed, but not when initialStatus already
   * said so; useImportUpload covers that case itself.
   */
  onComplete?: (job: ImportJob) => void;
  onClose: () => void;
}

/**
 * Whatever is neither done nor failed counts as still going, even an empty or unfamiliar status,
 * and keeps the requests coming.
 */
const isFinal = (status: string) => isImportDone(status) || isImportFailed(status);

/** Asks one request at a time, so that a late reply never undoes the final one. */
function useImportStatus({
  importId,
  initialStatus,
  initialProcessedItems = 0,
  onComplete,
}: ImportStatusNotificationProps) {
  const firstStatus = initialStatus || 'processing';
  // The total starts at 0 because the component fills it in from initialTotalItems or the file
  // counts while the server names none.
  const [job, setJob] = useState<Pick<ImportJob, 'status' | 'processedItems' | 'totalItems' | 'errorMessage'>>({
    status: firstStatus,
    processedItems: initialProcessedItems,
    totalItems: 0,
    errorMessage: null,
  });
  // As an effect event this calls the newest onComplete without being a dependency. As a
  // dependency, a new callback on each render would restart the requests.
  const complete = useEffectEvent((completed: ImportJob) => onComplete?.(completed));
  useEffect(() => {
    if (!importId || isFinal(firstStatus)) return;
    // Clearing the timer cannot recall a request that is under way. This flag makes its reply or
    // error be dropped after the cleanup, so neither setJob nor onComplete runs then.
    let isFollowing = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let stopHolding = () => {};
    const ask = async () => {
      // Gives up the earlier hold before asking again, so that the same question is not held twice
      // after repeated failures.
      stopHolding();
      try {
        const reply = await ImportService.getImportStatus(importId);
        if (!isFollowing) return;
        setJob(reply);
        if (isImportDone(reply.status)) complete(reply);
        if (!isFinal(reply.status)) timer = setTimeout(ask, POLL_MS);
      } catch (error) {
        logger.error('Failed to get import status:', error);
        if (!isFollowing) return;
        // Status and counts stay as last known, so the bar does not jump back. The next reply
        // replaces the whole job and with it this message.
        setJob((last) => ({ ...last, errorMessage: 'Could not retrieve import status.' }));
        // Once the server answers again, the result is wanted, above all why an import has failed.
        stopHolding = holdFailedRequest(ask);
      }
    };
    void ask();
    return () => {
      isFollowing = false;
      clearTimeout(timer);
      stopHolding();
    };
  }, [importId, firstStatus]);
  return job;
}

export function ImportStatusNotification(props: ImportStatusNotificationProps) {
  const { initialFiles: files, initialTotalItems, onClose } = props;
  const { status, processedItems, errorMessage, ...job } = useImportStatus(props);
  // The first total that is not 0 wins: the last status, then the upload's reply, then the sum of
  // its files. With 0, 0 and 12 pages, 3 databases and 5 media files, the notice counts up to 20.
  const totalItems = job.totalItems || initialTotalItems || (files ? files.pages + files.databases + files.media : 0);
  const detail = errorMessage ?? (isImportFailed(status) ? 'An unknown error occurred.' : null);

  let look = {
    tone: styles.working,
    icon: <Spinner size="sm" />,
    message: `Importing... (${processedItems}/${totalItems})`,
  };
  if (isImportFailed(status)) look = { tone: styles.failed, icon: <CircleX aria-hidden />, message: 'Import failed.' };
  if (isImportDone(status)) {
    // A completed job may report 0 processed items; the total then stands in for them.
    const message = `Successfully imported ${processedItems || totalItems} items.`;
    // A completed import that still has an error message gets the warning look, since that text
    // names what could not be read.
    look = detail
      ? { tone: styles.partly, icon: <TriangleAlert aria-hidden />, message }
      : { tone: styles.done, icon: <CircleCheck aria-hidden />, message };
  }

  // The bar needs the exact status "processing". A job that is queued or pending shows the spinner
  // and the counts alone.
  return (
    <div className={cx('import-status-notification', styles.notice, look.tone)}>
      <div className={styles.header}>
        {look.icon}
        <strong>Importing Notion File</strong>
        <button type="button" className={styles.close} aria-label="Close import status" onClick={onClose}>
          ×
        </button>
      </div>
      {/* A screen reader is told the result, not each second's count. */}
      <p aria-live={isFinal(status) ? 'polite' : 'off'}>{look.message}</p>
      {detail && <p className={styles.detail}>{detail}</p>}
      {status === 'processing' && (
        <Progress aria-label="Import progress" value={computeImportProgress({ processedItems, totalItems }).percent} />
      )}
    </div>
  );
}
