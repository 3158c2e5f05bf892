/*
 * Runs a save function and keeps its outcome as state: the status it returned, or the error it
 * threw.
 */
import { useState } from 'react';
import type { ExportSaveResult } from '../../core/saveExportFile';
import { logger } from '../../shared/logger';

type DownloadState = { status: 'idle' | 'running' | ExportSaveResult['status'] } | { status: 'failed'; error: unknown };

/** One download at a time, and how the last one ended. */
export function useDownload(save: () => Promise<ExportSaveResult>): [DownloadState, () => Promise<void>] {
  const [state, setState] = useState<DownloadState>({ status: 'idle' });
  async function download(): Promise<void> {
    setState({ status: 'running' });
    // A failure ends up in the state and the log, so the returned promise does not reject for it.
    try {
      setState(await save());
    } catch (error) {
      logger.error('Download failed:', error);
      setState({ status: 'failed', error });
    }
  }
  return [state, download];
}
