import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Button } from '../../kit/Button';
import { Progress } from '../../kit/Progress';
import { errorText } from '../../shared/errorText';
import capture from '../capture.module.css';
import type { RecordingSave } from './RecordingSave';
import { ENDED_FOR_ROOM } from './recordingTexts';

interface SaveStatusProps {
  save: RecordingSave;
  /** The line for a failure; none where the recorder shows the failure itself. */
  describeFailure?: (message: string) => string;
  /** Offered once the recording has been downloaded, so that one slip cannot destroy it. */
  onDiscard?: () => void;
}

/** How far saving has come; after a failure, the ways to keep the recording. */
export function SaveStatus({ save, describeFailure, onDiscard }: SaveStatusProps) {
  const progress = useStore(save.store);
  const { showNotification } = useNotification();
  const [hasDownloaded, setHasDownloaded] = useState(false);
  const download = () =>
    save
      .download()
      .catch((error: unknown) => showNotification({ message: errorText(error, 'Failed to download recording.') }))
      .finally(() => setHasDownloaded(true));

  // The button that began the attempt is gone while it runs, so a failure has to give the focus a new place.
  const retryButton = useRef<HTMLButtonElement>(null);
  const [hasRetried, setHasRetried] = useState(false);
  const retry = () => {
    setHasRetried(true);
    void save.run();
  };
  useEffect(() => {
    const button = retryButton.current;
    if (progress.phase !== 'failed' || !button) return;
    const isFocusLost = document.activeElement?.contains(button);
    if (isFocusLost && (hasRetried || button.closest('[role="dialog"]'))) button.focus();
  }, [progress.phase, hasRetried]);

  if (progress.phase === 'saved') return null;
  const reason = save.details.hasFilledRoom && <p role="status">{ENDED_FOR_ROOM}</p>;
  if (progress.phase === 'failed') {
    return (
      <div className={capture.stack}>
        {reason}
        {describeFailure && (
          <p role="status" className={capture.error}>
            {describeFailure(progress.message)}
          </p>
        )}
        <div className={capture.row}>
          <Button ref={retryButton} onClick={retry}>
            Try again
          </Button>
          <Button variant="outline" onClick={download}>
            Download
          </Button>
          {onDiscard && hasDownloaded && (
            <Button variant="ghost" onClick={onDiscard}>
              Discard
            </Button>
          )}
        </div>
      </div>
    );
  }
  const uploading = save.details.mode === 'audio' ? 'Uploading audio...' : 'Uploading recording...';
  // Once the last byte is sent, the server still needs a while for a long recording.
  const isUploading = progress.phase === 'uploading' && progress.fraction < 1;
  return (
    <div className={capture.stack}>
      {reason}
      <p role="status" className={capture.muted}>
        {isUploading ? uploading : 'Creating recording page...'}
      </p>
      <Progress
        aria-label="Upload progress"
        value={progress.phase === 'uploading' ? Math.round(progress.fraction * 100) : 100}
      />
    </div>
  );
}
