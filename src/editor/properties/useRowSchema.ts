import { useEffect, useState } from 'react';
import { logger } from '../../core/logger';
import { PageService } from '../../data/PageService';
import { normalizeSchemaProperties } from '../../database/engine/panel';
import { applySchemaSyncEvent, DATABASE_ROW_SYNC_EVENT } from '../../database/engine/rowSync';
import type { SchemaProperty } from '../../database/engine/types';

/** The properties of a row's database, null until they are known. They follow every change that is made on this screen. */
export function useRowSchema(databaseId: string | null): readonly SchemaProperty[] | null {
  const [loaded, setLoaded] = useState<{ databaseId: string; schema: SchemaProperty[] } | null>(null);
  useEffect(() => {
    if (!databaseId) return;
    let isCurrent = true;
    const show = (schema: unknown) => {
      if (isCurrent) setLoaded({ databaseId, schema: normalizeSchemaProperties(schema) });
    };
    PageService.getDatabaseSchema(databaseId).then(show, (error: unknown) => {
      logger.warn('[NotionPage] Failed to load database row property schema:', error);
      show([]);
    });
    const onSync = (event: Event) => {
      if (!(event instanceof CustomEvent)) return;
      setLoaded((now) => {
        if (!now) return now;
        const schema = applySchemaSyncEvent(now.schema, event.detail, databaseId);
        return schema === now.schema ? now : { databaseId, schema };
      });
    };
    window.addEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
    return () => {
      isCurrent = false;
      window.removeEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
    };
  }, [databaseId]);
  return loaded?.databaseId === databaseId ? loaded.schema : null;
}
