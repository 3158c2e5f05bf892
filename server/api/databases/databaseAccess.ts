/*
 * Reads the access settings stored with a database block and throws a 403 with a fitting message
 * if they deny the right asked for.
 */
import { normalizeDatabaseAccessConfig } from '../../../src/database/engine/rows/access';
import type { Sql } from '../../database/database';
import { ApiFailure } from '../frame';

const REFUSALS = {
  can_export: 'Export is disabled for this database.',
  can_duplicate: 'Duplicating is disabled for this database.',
};

/** Refuses what a database's access settings forbid. Any other block passes. */
export async function requireDatabaseRight(sql: Sql, id: string, right: keyof typeof REFUSALS): Promise<void> {
  const [found] = await sql.query<{ settings: unknown }>(
    `select access.settings_of(properties) as settings from talvo_mindra.blocks where id = $1 and type = 'database'`,
    [id],
  );
  // An id that is no database gives no row, so the normalizer gets undefined and its defaults
  // decide.
  if (!normalizeDatabaseAccessConfig(found?.settings)[right]) throw new ApiFailure(403, REFUSALS[right], 'forbidden');
}
