import { useState } from 'react';
import { useBeforeUnloadGuard } from '../../data/autosave/useBeforeUnloadGuard';
import { logger } from '../../shared/logger';

export interface UploadFailure {
  logLine: string;
  /** The sentence for the user. */
  describe: (error: unknown) => string;
}

/** One upload at a time, with the sentence to show when it has failed. */
export function useUpload(send: (file: File) => Promise<void>, { logLine, describe }: UploadFailure) {
  const [isUploading, setUploading] = useState(false);
  const [error, setError] = useState<string | null>(null);
  useBeforeUnloadGuard(isUploading);
  async function upload(file: File | undefined): Promise<void> {
    if (!file || isUploading) return;
    setUploading(true);
    setError(null);
    try {
      await send(file);
    } catch (failure) {
      logger.error(logLine, failure);
      setError(describe(failure));
    }
    setUploading(false);
  }
  return { upload, isUploading, error };
}
