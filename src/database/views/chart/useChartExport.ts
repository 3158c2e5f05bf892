/*
 * Queues changes to a chart's settings and runs its export, with one status message shared by
 * both. An export first passes its checks, then requests the image, then hands it to the file
 * saver. A failure in any of these steps is thrown and turned into the error message in one place.
 */
import { useRef, useState } from 'react';
import { useStore } from 'zustand';
import { saveExport } from '../../../core/saveExportFile';
import type { ViewRecord } from '../../../data/databases/DatabaseViewService';
import type { DatabaseRow, ViewFormat } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { MAX_EXPORTED_CHART_ROWS } from '../../engine/layouts/charts';
import { useDatabaseSession } from '../../session/session';
import { type ChartImageFormat, chartFileName, EXPORT_FAILURE, requestChartExport } from './requestChartExport';

const SAVE_FAILURE = 'Could not save chart settings. Retry the change before exporting.';

/** Saves a chart's settings and exports it. The server draws the saved view, so an export waits for the last save. */
export function useChartExport(view: ViewRecord, rows: readonly DatabaseRow[]) {
  const { databaseId, display, actions } = useDatabaseSession();
  const canExport = useStore(display, (state) => state.access.can_export);
  const [status, setStatus] = useState<{ text: string; isError: boolean } | null>(null);
  const [isExporting, setExporting] = useState(false);
  // Null until the first change. Being a ref, it gives an export the newest promise, whichever
  // render the handler came from.
  const lastSave = useRef<Promise<boolean> | null>(null);

  const changeSettings = (patch: ViewFormat) => {
    setStatus(null);
    lastSave.current = actions.queueViewFormatUpdate(patch).then((saved) => {
      if (!saved) setStatus({ text: SAVE_FAILURE, isError: true });
      return Boolean(saved);
    });
  };

  async function download(format: ChartImageFormat): Promise<string> {
    if (!canExport) throw new Error('Export is disabled for this database.');
    if (view.is_local_only) throw new Error('Save this chart view before exporting.');
    // Waits for a running save. Null passes, as nothing was changed, and a later save that
    // succeeds replaces an earlier one that failed.
    if ((await lastSave.current) === false) throw new Error(SAVE_FAILURE);
    if (rows.length > MAX_EXPORTED_CHART_ROWS) {
      throw new Error(`This chart has more than ${MAX_EXPORTED_CHART_ROWS} rows. Narrow the filters before exporting.`);
    }
    const image = await requestChartExport({ databaseId, viewId: view.id, rowIds: rows.map(({ id }) => id), format });
    const { status: outcome, fileName } = await saveExport(image, chartFileName(view.name, format));
    // Cancelling is an outcome and not an error, so it is shown as a plain status.
    if (outcome === 'cancelled') return 'Export cancelled.';
    return outcome === 'saved' ? `Saved ${fileName}.` : `Download started: ${fileName}.`;
  }

  async function exportChart(format: ChartImageFormat): Promise<void> {
    // The export buttons are just marked as disabled while an export runs, so a second click is
    // turned away here.
    if (isExporting) return;
    setExporting(true);
    setStatus(null);
    try {
      setStatus({ text: await download(format), isError: false });
    } catch (error) {
      setStatus({ text: errorText(error, EXPORT_FAILURE), isError: true });
    } finally {
      setExporting(false);
    }
  }

  return { status, canExport, isExporting, changeSettings, exportChart };
}
