import { useQueryClient } from '@tanstack/react-query';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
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

const uploadStore = createStore<{ upload: ImportUpload }>(() => ({ upload: { state: 'idle' } }));

const setUpload = (upload: ImportUpload) => uploadStore.setState({ upload });

/** What was sent for one account is nothing to tell the next one of. */
registerAccountCache(() => setUpload({ state: 'idle' }));

/** The export that this window sends, or sent last. It goes on when its dialog is closed. */
export const useCurrentUpload = (): ImportUpload => useStore(uploadStore, ({ upload }) => upload);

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
  const upload = useCurrentUpload();
  useBeforeUnloadGuard(upload.state === 'active' && upload.sent < 1);

  const send = async (file: File, owner: string) => {
    const show = (next: ImportUpload) => {
      const { upload: shown } = uploadStore.getState();
      const isCurrent = shown.state === 'active' && shown.file === file;
      if (isCurrent) setUpload(next);
      return isCurrent;
    };
    setUpload({ state: 'active', file, sent: 0 });
    try {
      const job = await ImportService.uploadFile(file, owner, (sent) => show({ state: 'active', file, sent }));
      if (!show({ state: 'ready', file })) return;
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
      onStarted();
    } catch (failure) {
      const error = errorText(failure, 'An unknown error occurred during upload.');
      if (show({ state: 'error', file, error })) showNotification({ type: 'error', message: error });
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
