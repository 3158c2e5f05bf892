/*
 * Loads the version entries of a page and lists them in a dialog, with a line of its own for
 * loading, failure and an empty history. One state value carries all of these, and retrying means
 * setting it back to its start, which makes the effect load again.
 */
import { useEffect, useState } from 'react';
import { PageService } from '../../data/pages/PageService';
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { StateLine } from '../../kit/States';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import styles from './VersionHistoryDialog.module.css';
import { type PageVersion, readPageVersions } from './versionHistory';

function Versions({ pageId }: { pageId: string }) {
  // Null means still loading and `failed` a failed load; an array is the result, and it may be
  // empty.
  const [versions, setVersions] = useState<PageVersion[] | 'failed' | null>(null);
  // The effect depends on this flag and not on `versions`, so a finished load does not start
  // another. A failure turns it from false to true, and the effect returns early. Retry sets null,
  // the flag is false again, and the effect loads once more.
  const hasFailed = versions === 'failed';
  useEffect(() => {
    if (hasFailed) return;
    // Belongs to this run of the effect. An answer that arrives after the page has changed or the
    // dialog has gone is then not shown.
    let isCurrent = true;
    PageService.getVersionHistory(pageId).then(
      (entries) => isCurrent && setVersions(readPageVersions(entries)),
      (error: unknown) => {
        // Logged even when the answer comes too late to be shown.
        logger.error('Error loading the version history:', error);
        if (isCurrent) setVersions('failed');
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [pageId, hasFailed]);

  if (versions === null) return <StateLine state="loading">Loading version history...</StateLine>;
  if (versions === 'failed') {
    return (
      <StateLine state="failed" onRetry={() => setVersions(null)}>
        Version history could not be loaded.
      </StateLine>
    );
  }
  if (versions.length === 0) return <StateLine state="empty">No page versions recorded yet.</StateLine>;
  return (
    <ol className={styles.versions}>
      {versions.map(({ id, changes, time, editor }) => (
        <li key={id}>
          <strong>{changes}</strong>
          <span>{time}</span>
          <span>{editor}</span>
        </li>
      ))}
    </ol>
  );
}

interface VersionHistoryDialogProps {
  page: PageRecord;
  isOpen: boolean;
  onClose: () => void;
}

/** Who changed what of the page, and when. */
export function VersionHistoryDialog({ page, isOpen, onClose }: VersionHistoryDialogProps) {
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent className={styles.dialog}>
        <DialogHeader>
          <DialogTitle>Version history</DialogTitle>
          <DialogDescription>{page.title || 'Untitled'}</DialogDescription>
        </DialogHeader>
        <Versions pageId={page.id} />
      </DialogContent>
    </Dialog>
  );
}
