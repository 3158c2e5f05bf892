import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { copyDatabase } from './database/copyDatabase';
import { openEmbeddedDatabase } from './database/embeddedDatabase';
import { openExternalDatabase } from './database/externalDatabase';
import { lockFolder } from './database/folderLock';

const options = { requestTimeoutMs: 12 * 3_600_000 };

const markerIn = (dataDir: string) => join(dataDir, 'moved-to-postgres');

/** With DATABASE_URL forgotten once, people would write into the database that was left behind, and lose it there. */
export function refuseMovedFolder(dataDir: string): void {
  if (!existsSync(markerIn(dataDir))) return;
  throw new Error(
    `This workspace was moved to PostgreSQL: set DATABASE_URL and SERVER_SECRET. To go back to how it was before the move, delete ${markerIn(dataDir)}.`,
  );
}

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
      const rows = await copyDatabase(source, target).finally(() => target.close());
      await writeFile(markerIn(dataDir), 'While this file exists, the server starts only with DATABASE_URL.\n');
      return rows;
    } finally {
      await source.close();
    }
  } finally {
    unlock();
  }
}
