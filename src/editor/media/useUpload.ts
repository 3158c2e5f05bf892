import { useState } from 'react';
import { useBeforeUnloadGuard } from '../../data/autosave/useAutosaveQueue';
import { logger } from '../../shared/logger';

/** One upload at a time, with the sentence to show when it has failed. */
export function useUpload(send: (file: File) => Promise<void>, describeFailure: (error: unknown) => string) {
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
      logger.error('Upload failed:', failure);
      setError(describeFailure(failure));
    }
    setUploading(false);
  }
  return { upload, isUploading, error };
}
