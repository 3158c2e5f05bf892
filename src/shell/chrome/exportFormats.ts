/*
 * Holds the table of page export formats and derives from it the file name, MIME type and error
 * text of one export. A format is looked up only among those the page type allows, so csv is found
 * for databases alone. The includeChildren option switches both the name and the MIME type to a
 * ZIP, so callers must pass the same options to both builders.
 */
import { replaceUnsafeCharacters, truncateToBytes } from '../../core/fileNames';
import { errorText } from '../../shared/errorText';

export interface PageExportFormat {
  id: 'md' | 'html' | 'pdf' | 'csv';
  label: string;
  extension: string;
  mimeType: string;
  databaseOnly?: boolean;
}

export interface PageExportOptions {
  /** The page with all its subpages, as one ZIP archive. */
  includeChildren?: boolean;
}

export const PAGE_EXPORT_FORMATS = [
  { id: 'md', label: 'Markdown', extension: 'md', mimeType: 'text/markdown;charset=utf-8' },
  { id: 'html', label: 'HTML', extension: 'html', mimeType: 'text/html;charset=utf-8' },
  { id: 'pdf', label: 'PDF', extension: 'pdf', mimeType: 'application/pdf' },
  { id: 'csv', label: 'CSV', extension: 'csv', mimeType: 'text/csv;charset=utf-8', databaseOnly: true },
] as const satisfies readonly PageExportFormat[];

export const EXPORT_FAILED = 'Failed to export page. Please try again.';

export function getExportFormatsForType(pageType = 'page'): PageExportFormat[] {
  return PAGE_EXPORT_FORMATS.filter((format: PageExportFormat) => !format.databaseOnly || pageType === 'database');
}

export function findExportFormat(id: string, pageType?: string): PageExportFormat | null {
  return getExportFormatsForType(pageType).find((format) => format.id === id) ?? null;
}

export function getExportErrorMessage(error: unknown): string {
  const message = error instanceof Error ? errorText(error, '').trim() : '';
  // A thrown value that is not an Error, an empty message, or one above 300 characters gives the
  // fixed sentence.
  return message && message.length <= 300 ? message : EXPORT_FAILED;
}

export function buildExportFileName(title: string, extension = 'md', { includeChildren }: PageExportOptions = {}) {
  // Underscores are stripped only at the start, hyphens at both ends: "__Plan--" becomes "Plan".
  const words = replaceUnsafeCharacters(title, '_').replace(/^[-_]+|-+$/g, '');
  // The 160 bytes bound the base alone; the extension or "-export.zip" is added after the cut.
  const base = truncateToBytes(words.toLowerCase() || 'untitled', 160);
  return includeChildren ? `${base}-export.zip` : `${base}.${extension}`;
}

export const getExportMimeType = (mimeType: string, { includeChildren }: PageExportOptions = {}): string =>
  includeChildren ? 'application/zip' : mimeType;
