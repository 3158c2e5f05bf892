import { useEffect, useState } from 'react';
import { registerAccountCache } from '../../core/accountCaches';
import { logger } from '../../core/logger';
import { PageService } from '../../data/PageService';
import { normalizeSchemaProperties } from '../../database/engine/panel';
import { applySchemaSyncEvent, DATABASE_ROW_SYNC_EVENT } from '../../database/engine/rowSync';
import type { SchemaProperty } from '../../database/engine/types';

/** The properties of databases as they were last seen, so that a row's page has all its lines from the start. */
const seen = new Map<string, SchemaProperty[]>();

registerAccountCache(() => seen.clear());

/** Reads the properties of a row's database. Never rejects: without them, a row shows what it holds. */
export async function loadRowSchema(databaseId: string): Promise<SchemaProperty[]> {
  try {
    const schema = normalizeSchemaProperties(await PageService.getDatabaseSchema(databaseId));
    seen.set(databaseId, schema);
    return schema;
  } catch (error) {
    logger.warn('[NotionPage] Failed to load database row property schema:', error);
    return seen.get(databaseId) ?? [];
  }
}

/** The properties of a row's database, null until they are known. They follow every change made on this screen. */
export function useRowSchema(databaseId: string | null): readonly SchemaProperty[] | null {
  const [schema, setSchema] = useState(() => seen.get(databaseId ?? '') ?? null);
  useEffect(() => {
    if (!databaseId) return;
    let isCurrent = true;
    void loadRowSchema(databaseId).then((loaded) => isCurrent && setSchema(loaded));
    const onSync = (event: Event) => {
      if (!(event instanceof CustomEvent)) return;
      setSchema((now) => {
        const next = now && applySchemaSyncEvent(now, event.detail, databaseId);
        if (next) seen.set(databaseId, next);
        return next;
      });
    };
    window.addEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
    return () => {
      isCurrent = false;
      window.removeEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
    };
  }, [databaseId]);
  return schema;
}
