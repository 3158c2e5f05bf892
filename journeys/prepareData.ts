import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildClient, buildServer } from '../scripts/prepare.mjs';
import { startServer } from './fixtures';

/**
 * Builds what has changed, and makes one data folder for all workers to copy: creating a database takes long and much
 * memory.
 */
export default async function prepareData(): Promise<() => Promise<void>> {
  await Promise.all([buildServer(), buildClient()]);
  const folder = await mkdtemp(join(tmpdir(), 'journeys-prepared-'));
  await (await startServer(folder)).stop();
  process.env.JOURNEY_PREPARED_DATA = folder;
  return () => rm(folder, { recursive: true, force: true });
}
