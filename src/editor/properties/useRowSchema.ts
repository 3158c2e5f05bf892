import { useEffect, useState } from 'react';
import { registerAccountCache } from '../../core/accountCaches';
import { followRowSync } from '../../data/live/rowSyncEvents';
import { applySchemaSyncEvent } from '../../database/engine/rows/rowSync';
import type { SchemaProperty } from '../../shared/databaseTypes';
import { logger } from '../../shared/logger';

/** The properties of databases as they were last seen, so that a row's page has all its lines from the start. */
const seen = new Map<string, SchemaProperty[]>();

registerAccountCache(() => seen.clear());

/** Reads the properties of a row's database. Never rejects: without them, a row shows what it holds. */
export async function loadRowSchema(
  databaseId: string,
  failureLog = '[NotionPage] Failed to load database row property schema:',
): Promise<SchemaProperty[]> {
  try {
    // Most pages are no rows, and need none of this.
    const { getDatabaseSchema } = await import('../../data/databases/databaseSchemas');
    const schema = await getDatabaseSchema(databaseId);
    seen.set(databaseId, schema);
    return schema;
  } catch (error) {
    logger.warn(failureLog, error);
    return seen.get(databaseId) ?? [];
  }
}

/** The properties of a row's database, null until they are known. They follow every change, also from other windows. */
export function useRowSchema(databaseId: string | null, failureLog?: string): readonly SchemaProperty[] | null {
  const [schema, setSchema] = useState(() => seen.get(databaseId ?? '') ?? null);
  useEffect(() => {
    if (!databaseId) return;
    let isCurrent = true;
    const load = () => void loadRowSchema(databaseId, failureLog).then((loaded) => isCurrent && setSchema(loaded));
    load();
    const stopFollowing = followRowSync((change) => {
      if (change.type === 'settings-changed' && change.databaseId === databaseId) load();
      setSchema((now) => {
        const next = now && applySchemaSyncEvent(now, change, databaseId);
        if (next) seen.set(databaseId, next);
        return next;
      });
    }, load);
    return () => {
      isCurrent = false;
      stopFollowing();
    };
  }, [databaseId, failureLog]);
  return schema;
}
