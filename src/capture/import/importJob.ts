/*
 * Brings the server's differing replies about an import into one ImportJob and reads status,
 * progress and time from it. Missing fields become empty strings, zeros or nulls, so users of a
 * job need no checks of their own. The status tests compare with lower-case words, so a raw status
 * has to pass through normalizeImportJob first.
 */
import { asRecord, nonEmptyText } from '../../shared/json';

export interface ImportFileCounts {
  pages: number;
  databases: number;
  media: number;
}

export interface ImportJob {
  /**
   * Empty when the reply carries neither importId nor id.
   */
  id: string;
  fileName: string | null;
  /** In lower case; empty when the server names none. */
  status: string;
  processedItems: number;
  totalItems: number;
  files: ImportFileCounts;
  createdAt: string | null;
  /** Why it failed, or what a completed import could not read. */
  errorMessage: string | null;
}

export const ACTIVE_IMPORT_STATUSES: readonly string[] = ['pending', 'processing', 'running', 'queued'];

export const isImportDone = (status: string): boolean => status === 'completed' || status === 'complete';
export const isImportFailed = (status: string): boolean => status === 'failed' || status === 'error';

/**
 * Accepts numbers sent as text, so "12" gives 12. Undefined, "abc" and infinite values give 0,
 * which keeps NaN out of the totals and the percentage.
 */
const count = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : 0);

/** The upload, the status and the history each name a job's fields in their own way. */
export function normalizeImportJob(reply: unknown): ImportJob {
  const job = asRecord(reply);
  const { pages, databases, media } = asRecord(job.files);
  // The first name that holds a value wins. For the counts, ?? passes over only null and
  // undefined, so a processed_items of 0 is kept and does not fall through to processedItems.
  return {
    id: String(job.importId ?? job.id ?? ''),
    fileName: nonEmptyText(job.file_name) ?? nonEmptyText(job.filename),
    status: String(job.status ?? '').toLowerCase(),
    processedItems: count(job.processed_items ?? job.processedItems),
    totalItems: count(job.total_items ?? job.totalItems),
    files: { pages: count(pages), databases: count(databases), media: count(media) },
    createdAt: nonEmptyText(job.created_at),
    errorMessage: nonEmptyText(job.error_message) ?? nonEmptyText(job.error),
  };
}

export function computeImportProgress({
  processedItems,
  totalItems,
}: Pick<ImportJob, 'processedItems' | 'totalItems'>) {
  // Without a total there is nothing to divide by, so the progress stays at 0.
  if (totalItems <= 0) return { processed: 0, total: 0, percent: 0 };
  // 3 of 8 gives 37.5 and rounds to 38, while 12 of 10 is cut from 120 to 100. Only the percentage
  // is limited; the processed count is returned as it came.
  const percent = Math.min(100, Math.max(0, Math.round((processedItems / totalItems) * 100)));
  return { processed: processedItems, total: totalItems, percent };
}

export function formatImportTime(createdAt: string | null): string {
  // NaN stands in for null because new Date(null) would be a valid date in 1970 and not lead to
  // "Unknown time".
  const time = new Date(createdAt ?? Number.NaN);
  if (Number.isNaN(time.getTime())) return 'Unknown time';
  return time.toLocaleString(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
}

export const IMPORT_HISTORY_KEY = 'import-history';
