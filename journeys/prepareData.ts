import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startServer } from './fixtures';

/** Makes one data folder for all workers to copy: creating a database takes long and much memory. */
export default async function prepareData(): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), 'journeys-prepared-'));
  await (await startServer(folder)).stop();
  process.env.JOURNEY_PREPARED_DATA = folder;
  return () => rm(folder, { recursive: true, force: true });
}
