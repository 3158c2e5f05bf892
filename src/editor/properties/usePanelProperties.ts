/*
 * Joins a page's own properties with those of its database and offers the changes to both. Values
 * and the page's own definitions go into its metadata through `changeMetadata`; definitions of the
 * database go to its schema and are announced by sync events.
 */
import { useNotification } from '../../core/notices/NotificationProvider';
import { useDatabaseOperations } from '../../data/databases/useDatabaseOperations';
import { originOfValue } from '../../data/databases/valueOrigins';
import { dispatchDatabaseRowSync } from '../../data/live/rowSyncEvents';
import type { PropertyType, PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import type { JsonRecord } from '../../shared/records';
import { useEditor } from '../page/EditorContext';
import type { PageChrome } from '../page/notionPageProps';
import { listPanelProperties, withDefinition, withNewProperty, withoutProperty } from './panelProperties';
import { configureRowProperty } from './rowSchemaActions';
import { useRowSchema } from './useRowSchema';

/** The properties that the panel lists, and their changes. */
export function usePanelProperties({ page, userId, changeMetadata }: PageChrome) {
  // Null for a page of another type, which then lists its own properties only and never counts as
  // loading.
  const databaseId = page.type === 'database' ? page.id : null;
  const schema = useRowSchema(databaseId, '❌ PagePropertiesPanel - Error loading database schema:');
  const operations = useDatabaseOperations(userId, useNotification().showNotification);
  const currentPage = useEditor().page;
  // A function, so each change starts from the page as it is at the call. `_properties` is written
  // as a whole, so with the metadata of an older render a second addition could drop the first.
  const metadata = () => currentPage()?.metadata ?? {};

  /** The page holds them from now on, until they are saved with it. */
  const store = async (changes: JsonRecord): Promise<boolean> => {
    changeMetadata(changes);
    return true;
  };

  const isOfDatabase = ({ property_id }: SchemaProperty) => schema?.some((other) => other.property_id === property_id);

  return {
    properties: listPanelProperties(page.metadata, schema ?? []),
    isLoading: databaseId !== null && schema === null,

    async updatePanelPropertyValue(property: SchemaProperty, value: PropertyValue = null): Promise<boolean> {
      const { property_id: id } = property;
      // The origin is worked out from the value held before this change, and goes along under the
      // same key.
      changeMetadata({ [id]: value }, { [id]: originOfValue(property, metadata()[id]) });
      return true;
    },

    // Takes out the definition and sets the value under the same id to null in a single change.
    deletePanelProperty: (property: SchemaProperty) => store(withoutProperty(metadata(), property.property_id)),

    // The page's own definition is stored with its name and type too, so it is complete even if
    // the metadata held none for this id.
    updatePanelPropertyConfig: (property: SchemaProperty, config: JsonRecord) =>
      databaseId && isOfDatabase(property)
        ? configureRowProperty(databaseId, property, config)
        : store(
            withDefinition(metadata(), property.property_id, {
              name: property.property_name,
              type: property.property_type,
              config,
            }),
          ),

    async addPanelProperty(type: PropertyType): Promise<void> {
      // Without a database the new definition lives in the page's metadata, and no event is sent.
      if (!databaseId) return changeMetadata(withNewProperty(metadata(), type));
      // The operation reports its own failure.
      const property = await operations.addProperty(databaseId, type, schema ?? []).catch(() => null);
      // Null after a failure, in which case there is nothing to announce.
      if (property) dispatchDatabaseRowSync({ type: 'schema-property-added', databaseId, property });
    },
  };
}
