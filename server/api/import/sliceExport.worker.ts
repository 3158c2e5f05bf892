import { reportProgress } from '../../workers/reportProgress';
import { openExport } from './archive/openExport';
import { readOutline } from './archive/outline';
import { convertExport } from './convertExport';
import { findDatabases } from './databases/findDatabases';
import type { ImportSettings } from './importSettings';
import { toSlices } from './slices';
import { type Findings, Staging } from './staging';

/**
 * Converts the upload in this folder and reports the number of each slice once it lies there: on the disk, slices can
 * wait for a database that is slower than this. Another run goes on after the last one.
 */
export default async function sliceExport(folder: string, settings: ImportSettings): Promise<Findings> {
  reportProgress(null);
  const staging = new Staging(folder);
  for (let index = 0; index < staging.sliceCount; index += 1) reportProgress(index);
  const { entries, close } = await openExport(folder);
  try {
    const plan = findDatabases(readOutline(entries));
    for await (const slice of toSlices(convertExport(plan, settings, staging), staging)) {
      staging.add(slice);
      reportProgress(staging.sliceCount - 1);
    }
    return staging.findings;
  } finally {
    close();
  }
}
