import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { storedJson } from '../../../src/shared/storableJson';
import { reportProgress } from '../../workers/reportProgress';
import { openExport } from './archive/openExport';
import { readOutline } from './archive/outline';
import { convertExport } from './convertExport';
import { findDatabases } from './databases/findDatabases';
import type { ImportSettings } from './importSettings';
import { sliceName, toSlices } from './slices';

/**
 * Converts the upload in this folder and reports the number of each slice once it is written there: on the disk, slices
 * can wait for a database that is slower than this. Gives a sentence for each thing that could not be read.
 */
export default async function sliceExport(folder: string, settings: ImportSettings): Promise<string[]> {
  const { entries, close } = await openExport(folder);
  try {
    const plan = findDatabases(readOutline(entries));
    const problems: string[] = [];
    let index = 0;
    for await (const slice of toSlices(convertExport(plan, folder, settings, problems))) {
      await writeFile(join(folder, sliceName(index)), storedJson(slice), { mode: 0o600 });
      reportProgress(index++);
    }
    return problems;
  } finally {
    close();
  }
}
