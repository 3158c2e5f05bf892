/*
 * Turns a page's type into an icon and a label, and its record into a title, with fallbacks for
 * types without an icon and missing titles.
 */
import type { PageRecord } from '../../shared/records';
import { extractTitle } from '../../shared/titles';

const ICONS: Readonly<Record<string, string>> = {
  database_row: '📄',
  database: '🗃️',
  transcription: '🎤',
  import: '📥',
};

export const iconOfType = (type: string): string => ICONS[type] ?? '📝';

/** "database_row" reads "Database Row". */
export const labelOfType = (type: string): string =>
  type.replace('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase());

export const titleOf = (page: PageRecord): string => extractTitle(page) || 'Untitled';
