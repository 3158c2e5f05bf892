import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { dispatchRowInserted } from '../../data/live/rowSyncEvents';
import { buildPagePath } from '../../shared/pagePaths';
import capture from '../capture.module.css';
import type { RecordingSave } from './RecordingSave';
import { describeSavedAudio, describeSavedScreen, OTHER_ACCOUNT_TEXTS } from './recordingTexts';
import { SaveStatus } from './SaveStatus';
import styles from './UnsavedRecordingList.module.css';
import { nextAccountChange } from './unsavedRecordings';

function UnsavedRecording({ save }: { save: RecordingSave }) {
  const { showNotification } = useNotification();
  const saved = useStore(save.store, (progress) => (progress.phase === 'saved' ? progress.saved : null));
  useEffect(() => {
    if (!saved) return;
    save.forget();
    // Its account may only just have come back, and the live feed with it.
    dispatchRowInserted(saved.page?.database_id, saved.page);
    const { mode, transcript } = save.details;
    const message = mode === 'audio' ? describeSavedAudio(transcript, saved) : describeSavedScreen(saved);
    const open = () => navigateInApp(buildPagePath(saved.pageId));
    // Someone who has gone on to another page, or has begun to type, is not taken away from it.
    const isAwaited = save.awaitedAt === location.href && !document.activeElement?.matches(':read-write');
    showNotification({ type: 'success', message, action: isAwaited ? undefined : { label: 'Open', onClick: open } });
    if (isAwaited) open();
  }, [saved, save, showNotification]);
  return (
    <li className={capture.stack}>
      <strong>{save.details.fileName}</strong>
      <SaveStatus
        save={save}
        describeFailure={(message) => `Failed to save recording: ${message}`}
        onDiscard={() => save.forget()}
      />
    </li>
  );
}

/** The recording itself is only its owner's to open, download or discard; anyone else may put the line about it away. */
function OtherAccountRecording({ save }: { save: RecordingSave }) {
  const { showNotification } = useNotification();
  const phase = useStore(save.store, (progress) => progress.phase);
  const [hasFailed, setHasFailed] = useState(phase === 'failed');
  // Further attempts begin by themselves, and must not bring back a line that was put away.
  if (phase === 'failed' && !hasFailed) setHasFailed(true);
  const message = OTHER_ACCOUNT_TEXTS[hasFailed ? 'failed' : 'saving'];
  useEffect(() => {
    let hide = () => {};
    const until = new Promise<void>((resolve) => {
      hide = resolve;
    });
    showNotification({ type: 'info', message, until });
    return hide;
  }, [message, showNotification]);
  useEffect(() => {
    if (phase !== 'saved') return;
    save.forget();
    // Whoever has changed the account in another window is looking there.
    showNotification({ type: 'info', message: OTHER_ACCOUNT_TEXTS.saved, until: nextAccountChange() });
  }, [phase, save, showNotification]);
  return null;
}

/** Notices stand above the list, or they would lie on its buttons. */
function liftNotices(list: HTMLUListElement) {
  const { style } = document.documentElement;
  const observer = new ResizeObserver(() =>
    style.setProperty('--unsaved-recordings-room', `calc(${list.offsetHeight}px + var(--space-2))`),
  );
  observer.observe(list);
  return () => {
    observer.disconnect();
    style.removeProperty('--unsaved-recordings-room');
  };
}

interface UnsavedRecordingListProps {
  userId: string;
  saves: readonly RecordingSave[];
}

export function UnsavedRecordingList({ userId, saves }: UnsavedRecordingListProps) {
  const own = saves.filter((save) => save.userId === userId);
  return (
    <>
      {own.length > 0 && (
        <ul ref={liftNotices} className={styles.list} aria-label="Unsaved recordings">
          {own.map((save) => (
            <UnsavedRecording key={save.details.filePath} save={save} />
          ))}
        </ul>
      )}
      {saves.map(
        (save) =>
          save.userId !== userId && <OtherAccountRecording key={`${userId} ${save.details.filePath}`} save={save} />,
      )}
    </>
  );
}
