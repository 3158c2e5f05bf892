/*
 * Lists recent import jobs and, above them, the upload that is still on its way from this device.
 * The jobs come from a query that repeats while one of them is active and starts afresh when the
 * count of completed imports changes. The last list that loaded is kept in state apart from the
 * query, so a failed reload does not blank the page. The upload comes from its own hook, because
 * the server has no job for it yet.
 */
import { useQuery } from '@tanstack/react-query';
import { CircleCheck, CircleX, RefreshCw, Upload } from 'lucide-react';
import { useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { useAuth } from '../../core/auth/useAuth';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Button, cx, Progress, StatePanel } from '../../kit';
import { ScreenHeader } from '../../kit/ScreenHeader';
import { StatusBadge } from '../../kit/StatusBadge';
import { errorText } from '../../shared/errorText';
import { formatFileSize } from '../../shared/fileSize';
import { logger } from '../../shared/logger';
import { useImportDialog } from './ImportDialogProvider';
import styles from './ImportHistoryPage.module.css';
import { ImportService } from './ImportService';
import {
  ACTIVE_IMPORT_STATUSES,
  computeImportProgress,
  formatImportTime,
  IMPORT_HISTORY_KEY,
  type ImportJob,
  isImportDone,
  isImportFailed,
} from './importJob';
import { useCurrentUpload } from './useImportUpload';

const RELOAD_MS = 5000;

/**
 * Decides both whether the list keeps reloading and whether a job's bar is drawn as ended.
 */
const isActive = ({ status }: ImportJob) => ACTIVE_IMPORT_STATUSES.includes(status);

/** A load that fails leaves the list as it was. The timer's reloads report the same failure only once. */
function useImportHistory(importCompletionVersion: number) {
  const { showNotification } = useNotification();
  // Null until a load succeeds for the first time, which sets a failed first load apart from an
  // empty history.
  const [jobs, setJobs] = useState<ImportJob[] | null>(null);
  // The text of the last reported failure. A ref suits it, since changing it should not cause a
  // render.
  const reported = useRef<string | null>(null);

  const loadImportHistory = async () => {
    try {
      const loaded = await ImportService.listImportHistory({ limit: 25 });
      // Forgets the old failure, so the same one is reported again if it returns after a good
      // load.
      reported.current = null;
      return loaded;
    } catch (error) {
      logger.error('[ImportHistoryPage] Failed to load import history:', error);
      const message = errorText(error, 'Failed to load import history.');
      if (message !== reported.current) showNotification({ type: 'error', message });
      // The next reload five seconds later compares with this text: an identical failure stays
      // silent, a different one is shown.
      reported.current = message;
      // Thrown on so that the query counts as failed; returning here would store undefined as its
      // result.
      throw error;
    }
  };
  // A completed import changes the key and so starts a new query whose data is empty at first. The
  // interval is false when no job is active, which stops the timer. Loading is attempted even when
  // the browser reports being offline, and without retries, so a failure is reported at once.
  const { data, isFetched, isFetching, refetch } = useQuery({
    queryKey: [IMPORT_HISTORY_KEY, importCompletionVersion],
    queryFn: loadImportHistory,
    refetchInterval: jobs?.some(isActive) === true && RELOAD_MS,
    networkMode: 'always',
    retry: false,
    gcTime: 0,
  });
  // Setting state during render makes React repeat the render at once with the new list. The
  // comparison ends this after one round, and missing data leaves the old list in place.
  if (data && data !== jobs) setJobs(data);

  const refresh = () => {
    // Someone who asks for a reload should hear of a failure even if the timer has already
    // reported the same one.
    reported.current = null;
    void refetch();
  };
  // A failed load counts as fetched too, so isLoading ends either way and the page can show the
  // failure. Reloads by the timer also set isRefreshing.
  return { jobs, isLoading: !isFetched, isRefreshing: isFetched && isFetching, refresh };
}

function ImportEntry({ job }: { job: ImportJob }) {
  const { processed, total, percent } = computeImportProgress(job);
  const hasFailed = isImportFailed(job.status);
  // Any status that is neither done nor failed gets the refresh icon, including one that this code
  // does not know.
  const Icon = isImportDone(job.status) ? CircleCheck : hasFailed ? CircleX : RefreshCw;
  return (
    <li className={styles.entry}>
      <div>
        <strong>{job.fileName ?? `Import ${job.id}`}</strong>
        <p className={styles.muted}>
          {formatImportTime(job.createdAt)} - {processed}/{total || '?'} items
        </p>
      </div>
      <StatusBadge variant={hasFailed ? 'error' : 'neutral'}>
        <Icon aria-hidden />
        {job.status || 'unknown'}
      </StatusBadge>
      <Progress
        className={cx(styles.bar, !isActive(job) && styles.ended)}
        aria-label={`${percent}% complete`}
        value={percent}
      />
      {job.errorMessage && <p className={styles.error}>{job.errorMessage}</p>}
    </li>
  );
}

/** An export on its way to the server, which knows nothing of it yet. */
function UploadEntry({ file, sent }: { file: File; sent: number }) {
  // The percentage is rounded down, so 0.996 shows 99. At 1 the bar gets null, as the end of the
  // server's check cannot be foretold.
  return (
    <li className={styles.entry}>
      <div>
        <strong>{file.name}</strong>
        <p className={styles.muted}>{formatFileSize(file.size)} - keep this window open until it is sent</p>
      </div>
      <StatusBadge variant="neutral">
        <Upload aria-hidden />
        uploading
      </StatusBadge>
      <Progress
        className={styles.bar}
        aria-label="Import upload in progress"
        value={sent < 1 ? Math.floor(sent * 100) : null}
      />
    </li>
  );
}

export function ImportHistoryPage() {
  usePageMetadata({ title: 'Imports', description: 'Review recent TalvoMindra import jobs and progress.' });
  // The opener may be missing, in which case the button below leads to the documents screen
  // instead.
  const { openImportDialog, importCompletionVersion } = useImportDialog();
  const { jobs, isLoading, isRefreshing, refresh } = useImportHistory(importCompletionVersion);
  const upload = useCurrentUpload(useAuth().user?.id);
  const navigate = useNavigate();

  // The cases are tested in order: loading, no list ever loaded, an empty list, then the jobs. An
  // older list therefore outlives a failed reload. The text for an empty history is held back
  // while an upload is active or has failed, since its entry already stands above.
  return (
    <div className={styles.page}>
      <ScreenHeader title="Imports" description="Recent Notion import jobs and their current progress.">
        <div className={styles.actions}>
          <Button variant="outline" busy={isRefreshing} onClick={refresh}>
            <RefreshCw aria-hidden className={cx(isRefreshing && styles.spinning)} /> Refresh
          </Button>
          <Button onClick={() => (openImportDialog ? openImportDialog() : navigate('/talvodocs'))}>
            <Upload aria-hidden /> Start Import
          </Button>
        </div>
      </ScreenHeader>
      <section className={styles.card} aria-labelledby="import-history">
        <h2 id="import-history">Import History</h2>
        {upload.state === 'active' && (
          <ul>
            <UploadEntry {...upload} />
          </ul>
        )}
        {upload.state === 'error' && (
          <ul>
            <li className={styles.entry}>
              <strong>{upload.file.name}</strong>
              <StatusBadge variant="error">
                <CircleX aria-hidden />
                not imported
              </StatusBadge>
              <p className={styles.error}>{upload.error}</p>
            </li>
          </ul>
        )}
        {isLoading ? (
          <StatePanel state="loading" text="Loading imports..." />
        ) : !jobs ? (
          <StatePanel
            state="failed"
            text="Failed to load import history."
            isRetrying={isRefreshing}
            onRetry={refresh}
          />
        ) : jobs.length === 0 ? (
          !['active', 'error'].includes(upload.state) && <StatePanel state="empty" text="No imports yet." />
        ) : (
          <ul>
            {jobs.map((job) => (
              <ImportEntry key={job.id} job={job} />
            ))}
          </ul>
        )}
      </section>
    </div>
  );
}
