import { useRef } from 'react';
import { trackAccountSave } from '../../core/accountSaves';
import { useNotification } from '../../core/notices/NotificationProvider';
import { setLeaveGuard } from '../../data/autosave/leaveGuard';
import { useDatabaseOperations } from '../../data/databases/useDatabaseOperations';
import { dispatchDatabaseRowSync } from '../../data/live/rowSyncEvents';
import { PageService } from '../../data/pages/PageService';
import { deviceTimeZone } from '../../platform/deviceZone';
import type { PropertyType, PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { useEditor } from '../page/EditorContext';
import type { PageChrome } from '../page/notionPageProps';
import { listPanelProperties, withDefinition, withNewProperty, withoutProperty } from './panelProperties';
import { configureRowProperty } from './rowSchemaActions';
import { useRowSchema } from './useRowSchema';

const notUpdated = () => 'Failed to update property. Please try again.';

/** What a person is told when a change fails, by its name in the log. */
const FAILURES = {
  'updating property': notUpdated,
  'updating property config': notUpdated,
  'deleting property': () => 'Failed to delete property.',
  'adding property': (error: unknown) => `Failed to add property: ${errorText(error, 'Unknown error')}`,
};

/** The properties that the panel lists, and their changes. A change shows at once and is taken back if it fails. */
export function usePanelProperties({ page, userId, showMetadata }: PageChrome) {
  const databaseId = page.type === 'database' ? page.id : null;
  const schema = useRowSchema(databaseId, '❌ PagePropertiesPanel - Error loading database schema:');
  const { showNotification } = useNotification();
  const operations = useDatabaseOperations(userId, showNotification);
  const currentPage = useEditor().page;
  const metadata = () => currentPage()?.metadata ?? {};
  // Each write carries whole values, so the writes must arrive in order.
  const lastWrite = useRef<Promise<unknown>>(Promise.resolve());

  async function write(changes: JsonRecord, action: keyof typeof FAILURES): Promise<boolean> {
    const before = Object.fromEntries(Object.keys(changes).map((key) => [key, metadata()[key] ?? null]));
    // A date reminds of its page, as one of a database does of its row.
    const patch = { metadata: changes, reminder_timezone: deviceTimeZone() };
    // The window may close right after the field.
    const send = () => PageService.updatePage(page.id, patch, { keepalive: true });
    const saving = trackAccountSave(lastWrite.current.then(send));
    showMetadata(changes, saving);
    lastWrite.current = saving.catch(() => {});
    setLeaveGuard(saving, true);
    try {
      await saving;
      return true;
    } catch (error) {
      logger.error(`❌ PagePropertiesPanel - Error ${action}:`, error);
      showMetadata(before);
      showNotification({ message: FAILURES[action](error) });
      return false;
    } finally {
      setLeaveGuard(saving, false);
    }
  }

  const isOfDatabase = ({ property_id }: SchemaProperty) => schema?.some((other) => other.property_id === property_id);

  return {
    properties: listPanelProperties(page.metadata, schema ?? []),
    isLoading: databaseId !== null && schema === null,

    updatePanelPropertyValue: (property: SchemaProperty, value: PropertyValue = null) =>
      write({ [property.property_id]: value }, 'updating property'),

    deletePanelProperty: (property: SchemaProperty) =>
      write(withoutProperty(metadata(), property.property_id), 'deleting property'),

    updatePanelPropertyConfig: (property: SchemaProperty, config: JsonRecord) =>
      databaseId && isOfDatabase(property)
        ? configureRowProperty(databaseId, property, config)
        : write(
            withDefinition(metadata(), property.property_id, {
              name: property.property_name,
              type: property.property_type,
              config,
            }),
            'updating property config',
          ),

    async addPanelProperty(type: PropertyType): Promise<void> {
      if (!databaseId) {
        await write(withNewProperty(metadata(), type), 'adding property');
        return;
      }
      // The operation reports its own failure.
      const property = await operations.addProperty(databaseId, type, schema ?? []).catch(() => null);
      if (property) dispatchDatabaseRowSync({ type: 'schema-property-added', databaseId, property });
    },
  };
}
