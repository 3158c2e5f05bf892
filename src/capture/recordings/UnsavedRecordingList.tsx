import { useEffect } from 'react';
import { useStore } from 'zustand';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { buildPagePath } from '../../database/engine/layouts/links';
import capture from '../capture.module.css';
import type { RecordingSave } from './RecordingSave';
import { SaveStatus } from './SaveStatus';
import styles from './UnsavedRecordingList.module.css';

function UnsavedRecording({ save }: { save: RecordingSave }) {
  const { showNotification } = useNotification();
  const pageId = useStore(save.store, (progress) => (progress.phase === 'saved' ? progress.saved.pageId : null));
  useEffect(() => {
    if (!pageId) return;
    save.forget();
    const action = { label: 'Open', onClick: () => navigateInApp(buildPagePath(pageId)) };
    showNotification({ type: 'success', message: 'Recording saved to TalvoDocs.', action });
  }, [pageId, save, showNotification]);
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
