import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { copyDatabase } from './database/copyDatabase';
import { openEmbeddedDatabase } from './database/embeddedDatabase';
import { openExternalDatabase } from './database/externalDatabase';
import { lockFolder } from './database/folderLock';

const options = { requestTimeoutMs: 12 * 3_600_000 };

/** Copies a data folder's embedded database to a PostgreSQL server, and says how many rows. The folder keeps its own. */
export async function moveToPostgres(dataDir: string, url: string | undefined): Promise<number> {
  const folder = join(dataDir, 'database');
  if (!url) throw new Error('Name the PostgreSQL database in DATABASE_URL.');
  if (!existsSync(folder)) throw new Error(`There is no workspace in ${dataDir}.`);
  const unlock = lockFolder(dataDir);
  try {
    const source = await openEmbeddedDatabase(folder, options);
    try {
      const target = await openExternalDatabase(url, options);
      return await copyDatabase(source, target).finally(() => target.close());
    } finally {
      await source.close();
    }
  } finally {
    unlock();
  }
}
