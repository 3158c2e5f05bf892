import { useEffect, useMemo, useRef, useState } from 'react';
import { dispatchRowPropertiesUpdated } from '../../data/live/rowSyncEvents';
import { PageService } from '../../data/pages/PageService';
import { hasDateReminder, TaskReminderService } from '../../data/reminders/TaskReminderService';
import { mergeRowMetadata } from '../../database/engine/values/panel';
import { getRawPropertyValue } from '../../database/engine/values/values';
import type { DatabaseRow, PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import type { EditorPageContext, PageChrome } from '../page/notionPageProps';
import { toStoredRowValue } from './rowValues';

/** For this long, echoes of earlier saves do not overwrite newer input. */
const HOLD_MS = 3000;

/** Keeps a date's reminders in step with it: also when it had some and has none any more. */
async function syncReminder(row: DatabaseRow, property: SchemaProperty, before: PropertyValue, value: PropertyValue) {
  if (property.property_type !== 'date') return;
  if (![before, value].some((date) => hasDateReminder(property, date ?? ''))) return;
  try {
    const rowProperties = row.properties;
    await TaskReminderService.syncDatePropertyReminder({ targetBlockId: row.id, property, value, rowProperties });
  } catch (error) {
    logger.error('[NotionPage] Failed to sync row date reminder:', error);
  }
}

interface RowValues {
  /** The row as the cells of its database read it. */
  row: DatabaseRow;
  /** True once the value is on its way; a place is stored by then. */
  save: (property: SchemaProperty, value: PropertyValue) => Promise<boolean>;
}

/** The values of a row whose page is open. A change shows at once, here and in the tables that show the row. */
export function useRowValues(chrome: PageChrome, setPage: EditorPageContext['setPage']): RowValues {
  const { page } = chrome;
  const [entered, setEntered] = useState<JsonRecord>({});
  const row = useMemo<DatabaseRow>(() => {
    const whole = mergeRowMetadata<DatabaseRow>(page);
    return { ...whole, properties: { ...whole.properties, ...entered } };
  }, [page, entered]);

  const latest = useRef({ chrome, setPage, row });
  useEffect(() => {
    latest.current = { chrome, setPage, row };
  });
  const release = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(release.current), []);

  const save = useMemo(() => {
    const show = (propertyId: string, value: PropertyValue) => {
      const { chrome: open, setPage: change } = latest.current;
      const own = { [propertyId]: value };
      setEntered((before) => ({ ...before, ...own }));
      clearTimeout(release.current);
      release.current = setTimeout(() => setEntered({}), HOLD_MS);
      change((current) => {
        if (current?.id !== open.page.id) return current;
        const metadata = asRecord(current.metadata);
        return {
          ...current,
          properties: { ...current.properties, ...own },
          metadata: propertyId in metadata ? { ...metadata, ...own } : metadata,
        };
      });
      dispatchRowPropertiesUpdated(open.rowDatabaseId, open.page.id, own);
    };

    return async (property: SchemaProperty, edited: PropertyValue): Promise<boolean> => {
      const { chrome: open, row: shown } = latest.current;
      const propertyId = property.property_id;
      const before = getRawPropertyValue(shown, property);
      const value = toStoredRowValue(property, before, edited);
      const changes = { properties: { [propertyId]: value } };
      if (property.property_type === 'place') {
        // Its dialog stays open until the place is stored.
        const saved = await PageService.updatePage(open.page.id, changes);
        if (saved?.id !== open.page.id) return false;
        show(propertyId, value);
        return true;
      }
      show(propertyId, value);
      open.queuePageUpdate(changes);
      void open.flushQueue();
      void syncReminder(shown, property, before, value);
      return true;
    };
  }, []);

  return { row, save };
}
