import { saveExport } from '../../core/saveExportFile';
import { savePageBeforeReading } from '../../data/pages/openPages';
import { PageService } from '../../data/pages/PageService';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { extractTitle } from '../../shared/titles';
import { notify } from '../pages';
import {
  buildExportFileName,
  findExportFormat,
  getExportErrorMessage,
  getExportMimeType,
  type PageExportOptions,
} from './exportFormats';

/** Saves a page as a file. A failure is shown as a notice and rethrown, for a dialog that shows it too. */
export async function handleExport(page: PageRecord, formatId = 'md', options: PageExportOptions = {}): Promise<void> {
  try {
    const format = findExportFormat(formatId === 'markdown' ? 'md' : formatId, page.type);
    if (!format) throw new Error(`Export format "${formatId}" is not available for this page.`);
    // The server writes the export, so it must have what was typed a moment ago.
    await savePageBeforeReading(page.id);
    const content = await PageService.exportPage(page.id, format.id, options);
    const file = new Blob([content], { type: getExportMimeType(format.mimeType, options) });
    const { status, fileName } = await saveExport(
      file,
      buildExportFileName(extractTitle(page), format.extension, options),
    );
    if (status !== 'cancelled')
      notify(status === 'saved' ? 'Export saved' : `Download started: ${fileName}`, 'success');
  } catch (error) {
    logger.error('[ProtectedRoutes.handleExport] Failed to export page:', error);
    notify(getExportErrorMessage(error));
    throw error;
  }
}
