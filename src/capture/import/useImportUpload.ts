/*
 * Uploads a chosen export and keeps its progress in a store outside React, under the account's id,
 * so it survives the component that started it. choose picks and checks a file, then send moves
 * the entry from active to ready or error. A finished upload hands its job to
 * ImportStatusNotification, which follows it from there. While bytes are still going out, the
 * store also sets the leave guard.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { useNotification } from '../../core/notices/NotificationProvider';
import { setLeaveGuard } from '../../data/autosave/leaveGuard';
import { errorText } from '../../shared/errorText';
import { assertImportFileType, ImportService } from './ImportService';
import { ImportStatusNotification } from './ImportStatusNotification';
import { IMPORT_HISTORY_KEY, isImportDone } from './importJob';

/**
 * "ready" means that the server has answered the upload, not that the import is complete. sent is
 * a fraction, from 0 at the start to 1 when the whole file has gone out.
 */
export type ImportUpload =
  | { state: 'idle' }
  | { state: 'active'; file: File; sent: number }
  | { state: 'ready'; file: File }
  | { state: 'error'; file: File; error: string };

/**
 * One shared object, so that the selector below returns the same reference while there is no
 * entry. A new object per call would look like a change to useStore each time.
 */
const IDLE: ImportUpload = { state: 'idle' };

/** What this window sends for each account, or sent last. It goes on while the dialog is closed or another one is used. */
const uploadsStore = createStore<Record<string, ImportUpload>>(() => ({}));
uploadsStore.subscribe((uploads) => {
  // An upload with sent at 1 is still active while it waits for the answer, but no longer counts
  // as sending.
  const isSending = Object.values(uploads).some((upload) => upload.state === 'active' && upload.sent < 1);
  setLeaveGuard(uploadsStore, isSending);
});

export const useCurrentUpload = (userId = ''): ImportUpload =>
  useStore(uploadsStore, (uploads) => uploads[userId] ?? IDLE);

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
  const upload = useCurrentUpload(userId);

  const send = async (file: File, owner: string) => {
    // setState merges, so entries of other accounts stay. The owner is fixed when sending starts,
    // so progress lands under the right account even if another one is in use by then.
    const show = (next: ImportUpload) => uploadsStore.setState({ [owner]: next });
    show({ state: 'active', file, sent: 0 });
    try {
      const job = await ImportService.uploadFile(file, owner, (sent) => show({ state: 'active', file, sent }));
      show({ state: 'ready', file });
      // The notice sends no status requests for a job that is already completed and so would not
      // call onComplete. It has to be reported here.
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
      // Failures end here as state and notice, which is why choose can call send without waiting
      // for it.
      const error = errorText(failure, 'An unknown error occurred during upload.');
      show({ state: 'error', file, error });
      showNotification({ type: 'error', message: error });
    }
  };

  const choose = (files: readonly File[]) => {
    // Prefers the first acceptable file of several. If there is none, the first one is taken so
    // that the refusal can name its extension; an empty choice does nothing.
    const file = files.find(isAccepted) ?? files[0];
    if (!file || upload.state === 'active') return;
    try {
      if (!isAccepted(file)) assertImportFileType(file);
      if (!userId) throw new Error('You must be logged in to import files.');
      void send(file, userId);
    } catch (refusal) {
      const error = errorText(refusal, 'Unsupported import file. Upload a Notion export ZIP (.zip).');
      // Without a user the entry goes under the empty key, the same one that useCurrentUpload
      // reads when it gets no id, so the message still shows.
      uploadsStore.setState({ [userId ?? '']: { state: 'error', file, error } });
    }
  };

  return { upload, choose };
}
