import { useQuery } from '@tanstack/react-query';
import { CircleCheck, CircleX, RefreshCw, Upload } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { useNavigate } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Button, cx, Progress } from '../../kit';
import { errorText } from '../../shared/errorText';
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

const RELOAD_MS = 5000;

const isActive = ({ status }: ImportJob) => ACTIVE_IMPORT_STATUSES.includes(status);

async function loadImportHistory(): Promise<ImportJob[]> {
  try {
    return await ImportService.listImportHistory({ limit: 25 });
  } catch (error) {
    logger.error('[ImportHistoryPage] Failed to load import history:', error);
    throw error;
  }
}

function ImportEntry({ job }: { job: ImportJob }) {
  const { processed, total, percent } = computeImportProgress(job);
  const hasFailed = isImportFailed(job.status);
  const Icon = isImportDone(job.status) ? CircleCheck : hasFailed ? CircleX : RefreshCw;
  return (
    <li className={styles.entry}>
      <div>
        <strong>{job.fileName ?? `Import ${job.id}`}</strong>
        <p className={styles.muted}>
          {formatImportTime(job.createdAt)} - {processed}/{total || '?'} items
        </p>
      </div>
      <span className={cx(styles.badge, hasFailed && styles.failed)}>
        <Icon aria-hidden />
        {job.status || 'unknown'}
      </span>
      <Progress
        className={cx(styles.bar, !isActive(job) && styles.ended)}
        aria-label={`${percent}% complete`}
        value={percent}
      />
      {job.errorMessage && <p className={styles.error}>{job.errorMessage}</p>}
    </li>
  );
}

export function ImportHistoryPage() {
  usePageMetadata({ title: 'Imports', description: 'Review recent TalvoMindra import jobs and progress.' });
  const { openImportDialog, importCompletionVersion } = useImportDialog();
  const { showNotification } = useNotification();
  const navigate = useNavigate();
  const {
    data: jobs,
    error,
    isPending,
    isFetching,
    refetch,
  } = useQuery({
    queryKey: [IMPORT_HISTORY_KEY, importCompletionVersion],
    queryFn: loadImportHistory,
    refetchInterval: ({ state }) => state.data?.some(isActive) === true && RELOAD_MS,
    networkMode: 'always',
    retry: false,
    gcTime: 0,
  });

  // Once, however often the reload fails in the same way.
  const failure = error && errorText(error, 'Failed to load import history.');
  const tell = useEffectEvent((message: string) => showNotification({ type: 'error', message }));
  useEffect(() => {
    if (failure) tell(failure);
  }, [failure]);

  let note: string | null = jobs?.length ? null : 'No imports yet.';
  if (!jobs) note = isPending ? 'Loading imports...' : 'Failed to load import history.';

  return (
    <div className={styles.page}>
      <header className={styles.header}>
        <div>
          <h1>Imports</h1>
          <p className={styles.muted}>Recent Notion import jobs and their current progress.</p>
        </div>
        <div className={styles.actions}>
          <Button variant="outline" disabled={isFetching} onClick={() => refetch()}>
            <RefreshCw aria-hidden className={cx(isFetching && !isPending && styles.spinning)} /> Refresh
          </Button>
          <Button onClick={() => (openImportDialog ? openImportDialog() : navigate('/talvodocs'))}>
            <Upload aria-hidden /> Start Import
          </Button>
        </div>
      </header>
      <section className={styles.card} aria-labelledby="import-history">
        <h2 id="import-history">Import History</h2>
        {note ? (
          <p className={styles.note} role="status">
            {note}
          </p>
        ) : (
          <ul>
            {jobs?.map((job) => (
              <ImportEntry key={job.id} job={job} />
            ))}
          </ul>
        )}
      </section>
    </div>
  );
}
