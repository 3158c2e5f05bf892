import { dirname } from 'node:path';
import { flushFolder } from '../../flushFolder';
import { openExport } from './archive/openExport';
import { readOutline } from './archive/outline';
import { findDatabases } from './databases/findDatabases';

export interface ExportCounts {
  /** The pages of rows among them. */
  pages: number;
  databases: number;
  media: number;
}

/** Checks the upload in this folder and counts what it holds. From then on, the upload survives a power cut. */
export default async function inspectExport(folder: string): Promise<ExportCounts> {
  flushFolder(folder);
  flushFolder(dirname(folder));
  const { entries, close } = await openExport(folder);
  try {
    const { items, databases, databaseOfRow, attachments } = findDatabases(readOutline(entries));
    const pages = new Set([...items.keys(), ...databaseOfRow.keys()]).size - databases.size;
    return { pages, databases: databases.size, media: attachments.size };
  } finally {
    close();
  }
}
