import { dequal } from 'dequal';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { logger } from '../../shared/logger';
import { saveAsWriter } from '../autosave/leaveGuard';

interface Upload {
  /** The file that is on its way. */
  file: File | null;
  error: string | null;
}

const NONE: Upload = { file: null, error: null };

/** The latest one by the place that it is for. It goes on while nothing draws the place. */
const uploads = createStore<Record<string, Upload>>(() => ({}));

export interface UploadFailure {
  logLine: string;
  /** The sentence for the user. */
  describe: (error: unknown) => string;
}

interface UploadTarget<Holder, Value> extends UploadFailure {
  /** Names the place that the file is for. */
  place: string;
  /** Gives what holds the place by now, such as its page. */
  find: () => Holder | Promise<Holder>;
  /** What stands in the place. Whatever has been chosen for it meanwhile stays. */
  read: (holder: Holder) => unknown;
  send: (file: File) => Promise<Value>;
  put: (holder: Holder, value: Value) => unknown;
}

/** Uploads the file that was chosen last for a place, with the sentence to show when it has failed. */
export function useUpload<Holder, Value>(target: UploadTarget<Holder, Value>) {
  const { place, find, read, send, put, logLine, describe } = target;
  const latest = useStore(uploads, (all) => all[place] ?? NONE);
  async function upload(file: File | undefined): Promise<void> {
    if (!file) return;
    const own: Upload = { file, error: null };
    const isLatest = () => uploads.getState()[place] === own;
    uploads.setState({ [place]: own });
    try {
      const before = read(await find());
      const value = await saveAsWriter(() => send(file));
      const holder = await find();
      if (!isLatest()) return;
      if (dequal(read(holder), before)) await put(holder, value);
      uploads.setState({ [place]: NONE });
    } catch (failure) {
      logger.error(logLine, failure);
      if (isLatest()) uploads.setState({ [place]: { file: null, error: describe(failure) } });
    }
  }
  return { upload, isUploading: latest.file !== null, error: latest.error };
}
