import { useEffect } from 'react';
import { useStore } from 'zustand';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { buildPagePath } from '../../database/engine/layouts/links';
import capture from '../capture.module.css';
import type { RecordingSave } from './RecordingSave';
import { describeSavedAudio, SCREEN_RECORDING_SAVED } from './recordingTexts';
import { SaveStatus } from './SaveStatus';
import styles from './UnsavedRecordingList.module.css';

function UnsavedRecording({ save }: { save: RecordingSave }) {
  const { showNotification } = useNotification();
  const saved = useStore(save.store, (progress) => (progress.phase === 'saved' ? progress.saved : null));
  useEffect(() => {
    if (!saved) return;
    save.forget();
    const { mode, transcript } = save.details;
    const message = mode === 'audio' ? describeSavedAudio(transcript, saved) : SCREEN_RECORDING_SAVED;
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

export function UnsavedRecordingList({ saves }: { saves: readonly RecordingSave[] }) {
  return (
    <ul className={styles.list} aria-label="Unsaved recordings">
      {saves.map((save) => (
        <UnsavedRecording key={save.details.filePath} save={save} />
      ))}
    </ul>
  );
}
