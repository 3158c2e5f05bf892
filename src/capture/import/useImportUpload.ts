import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useBeforeUnloadGuard } from '../../data/autosave/useAutosaveQueue';
import { errorText } from '../../shared/errorText';
import { assertImportFileType, ImportService } from './ImportService';
import { ImportStatusNotification } from './ImportStatusNotification';
import { IMPORT_HISTORY_KEY, isImportDone } from './importJob';

export type ImportUpload =
  | { state: 'idle' }
  | { state: 'active'; file: File; sent: number }
  | { state: 'ready'; file: File }
  | { state: 'error'; file: File; error: string };

interface UploadHandlers {
  onStarted: () => void;
  onImportComplete: () => void;
}

const isAccepted = ({ name, type }: File) =>
  /\.zip$/i.test(name) || /^application\/(?:zip|x-zip-compressed)$/.test(type);

/** Checks and uploads a chosen file, then hands its job to a notice that follows it. */
export function useImportUpload(userId: string | undefined, { onStarted, onImportComplete }: UploadHandlers) {
  const { showNotification } = useNotification();
  const queryClient = useQueryClient();
  const [upload, setUpload] = useState<ImportUpload>({ state: 'idle' });
  useBeforeUnloadGuard(upload.state === 'active' && upload.sent < 1);

  const send = async (file: File, owner: string) => {
    setUpload({ state: 'active', file, sent: 0 });
    try {
      const job = await ImportService.uploadFile(file, owner, (sent) => setUpload({ state: 'active', file, sent }));
      if (isImportDone(job.status)) onImportComplete();
      // An open history only follows the jobs that it knows of.
      else void queryClient.invalidateQueries({ queryKey: [IMPORT_HISTORY_KEY] });
      showNotification({
        component: ImportStatusNotification,
        props: {
          importId: job.id,
          initialFiles: job.files,
          initialStatus: job.status,
          initialProcessedItems: job.processedItems,
          initialTotalItems: job.totalItems,
          onComplete: onImportComplete,
        },
      });
      setUpload({ state: 'ready', file });
      onStarted();
    } catch (failure) {
      const error = errorText(failure, 'An unknown error occurred during upload.');
      setUpload({ state: 'error', file, error });
      showNotification({ type: 'error', message: error });
    }
  };

  const choose = (files: readonly File[]) => {
    const file = files.find(isAccepted) ?? files[0];
    if (!file || upload.state === 'active') return;
    try {
      if (!isAccepted(file)) assertImportFileType(file);
      if (!userId) throw new Error('You must be logged in to import files.');
      void send(file, userId);
    } catch (refusal) {
      setUpload({
        state: 'error',
        file,
        error: errorText(refusal, 'Unsupported import file. Upload a Notion export ZIP (.zip).'),
      });
    }
  };

  return { upload, choose };
}
