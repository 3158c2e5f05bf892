/*
 * Builds the actions a database screen uses to load properties, add rows, change cells, and add or
 * reorder properties. Each call passes its data on to DatabaseService or the property storage,
 * with the user bound when the operations were created. Cell and property changes run through one
 * wrapper that logs a failure, shows it and throws it again, so callers still have to handle the
 * rejection. Adding a row only logs and rethrows, and loading properties is passed straight
 * through. Rows and schemas come from the caller, since nothing is held here between calls.
 */
import { saveAs } from '../../core/accountSaves';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { freeName } from '../../database/engine/layouts/visibility';
import { getDefaultPropertyConfig } from '../../database/engine/rows/firstSettings';
import { SYSTEM_PROPERTY_TYPES } from '../../database/engine/rows/rows';
import { getDefaultPropertyNames } from '../../database/engine/values/presentation';
import type {
  DatabaseRow,
  PropertyType,
  PropertyValue,
  RowProperties,
  SchemaProperty,
} from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import { generateUuid } from '../../shared/ids';
import { logger } from '../../shared/logger';
import type { EditOrigin, JsonRecord } from '../../shared/records';
import { isTemporary } from '../autosave/reconnect';
import { DatabaseService } from './DatabaseService';
import { loadProperties, storeProperties } from './databaseProperties';
import type { NewRowOptions } from './databaseRows';
import { withoutNetworkError } from './networkFailure';

/**
 * These fields are spread last over the defaults in addNewRow, so a `rowId` given here replaces
 * the generated one.
 */
export interface RowContext extends Pick<NewRowOptions, 'schema' | 'templateId' | 'defaults' | 'createdAt'> {
  /** The id of a new row that the screen shows already. */
  rowId?: string;
}

export interface DatabaseOperations {
  loadProperties(databaseId: string): Promise<SchemaProperty[]>;
  /** Returns the stored row, marked as new for the screen. */
  addNewRow(
    databaseId: string,
    titlePropertyId?: string,
    initialProps?: RowProperties,
    context?: RowContext,
  ): Promise<DatabaseRow>;
  /** Returns all values of the row as they are stored now; nothing when the row is unknown or nobody is signed in. */
  updateCell(
    rowId: string,
    propertyId: string,
    value: PropertyValue,
    rows: readonly DatabaseRow[],
    /**
     * `isQuiet` is for a caller that reports the failure itself, or an automatic retry, whose failure the user knows
     * already; `origin` for a typed text or a list; `edit` names the change, so that it is made once.
     */
    options?: { isQuiet?: boolean; origin?: EditOrigin; edit?: string },
  ): Promise<RowProperties | undefined>;
  /** Returns the new property, or the one that is there already when a database can have only one of its type. */
  addProperty(
    databaseId: string,
    type: PropertyType,
    schema: readonly SchemaProperty[],
    name?: string | null,
    config?: JsonRecord | null,
  ): Promise<SchemaProperty>;
  /**
   * The order of the array decides the new positions; the `property_position` values already in it
   * are ignored. The first entry must carry a `database_id`.
   */
  updatePropertyPositions(properties: readonly SchemaProperty[]): Promise<void>;
}

/**
 * Joins the caller's properties with the stored ones, the caller's first, so a search by type
 * finds the caller's copy before the stored one. A property present in both lists appears twice.
 */
async function knownProperties(databaseId: string, held: readonly SchemaProperty[]): Promise<SchemaProperty[]> {
  let stored: SchemaProperty[] = [];
  try {
    stored = await DatabaseService.getDatabaseSchema(databaseId);
  } catch (error) {
    // A failed load is not fatal: the checks for an existing type and a taken name then rest on
    // the held properties alone.
    logger.warn('Warning: could not load existing schema for de-duplication:', error);
  }
  return [...held, ...stored];
}

/** What a database screen can do, for one user. The operations keep nothing and can be called at any time. */
export function createDatabaseOperations(
  userId: string | null | undefined,
  showNotification: Notifications['showNotification'],
): DatabaseOperations {
  // Used for loading and for new rows, where null stands for no user. updateCell checks `userId`
  // itself and refuses to save without one.
  const author = userId ?? null;

  /** Shows a success or error notification; errors are rethrown. */
  async function withNotifications<Result>(
    work: () => Promise<Result>,
    { success, failure, log }: { success?: string; failure: (error: unknown) => string; log: string },
  ): Promise<Result> {
    try {
      const result = await work();
      if (success) showNotification({ message: success, type: 'success' });
      return result;
    } catch (error) {
      logger.error(log, error);
      showNotification({ message: withoutNetworkError(failure(error)), type: 'error' });
      throw error;
    }
  }

  async function createProperty(
    databaseId: string,
    type: PropertyType,
    held: readonly SchemaProperty[],
    wantedName: string | null,
    wantedConfig: JsonRecord | null,
  ): Promise<SchemaProperty> {
    const known = await knownProperties(databaseId, held);
    const existing = known.find((property) => property.property_type === type);
    // Title and system types exist once per database, so asking again returns the existing
    // property and stores nothing. For other types a match is ignored and a further property is
    // created.
    if (existing && (type === 'title' || SYSTEM_PROPERTY_TYPES.has(type))) {
      return { ...existing, database_id: databaseId, ...(type !== 'title' && { is_system: true }) };
    }
    const taken = new Set(known.map((property) => property.property_name.trim()));
    // A name of blanks trims to an empty string and falls through to the type's default name, then
    // to 'Property'.
    const name = freeName(wantedName?.trim() || getDefaultPropertyNames()[type] || 'Property', taken);
    // Only null takes the default settings; an empty object from the caller is kept.
    const config = wantedConfig ?? getDefaultPropertyConfig(type);
    // A title property gets the fixed id 'title', the same id addNewRow assumes when none is
    // passed.
    const created = await DatabaseService.createDatabaseProperty(databaseId, {
      name,
      type,
      config,
      ...(type === 'title' && { id: 'title' }),
    });
    // If no position comes back, the length of the joined list is used. With 3 held and the same 3
    // stored that is 6, which still sorts after positions 0 to 2.
    return {
      database_id: databaseId,
      property_id: created.property_id,
      property_name: created.name,
      property_type: created.type,
      property_config: created.config,
      property_position: created.position ?? known.length,
    };
  }

  return {
    loadProperties: (databaseId) => loadProperties(databaseId, author),

    async addNewRow(databaseId, titlePropertyId = 'title', initialProps = {}, context = {}) {
      try {
        const { content: _content, ...row } = await DatabaseService.createRow(databaseId, {
          rowId: generateUuid(),
          userId: author,
          titlePropertyId,
          initialProps,
          ...context,
        });
        logger.debug('Successfully created new row:', row.id);
        // The marker is added only to the returned copy, after the row was stored;
        // updateRowProperties passes values through stripUiState before saving.
        return { ...row, properties: { ...row.properties, _uiState: { isNew: true } } };
      } catch (error) {
        logger.error('Error adding new row:', error);
        throw error;
      }
    },

    async updateCell(rowId, propertyId, value, rows, { isQuiet = false, origin, edit } = {}) {
      const row = rows.find((held) => held.id === rowId);
      if (!row) {
        logger.error('[useDatabaseOperations] Row not found:', rowId);
        return undefined;
      }
      if (!userId) {
        logger.error('[useDatabaseOperations] userId is missing, skipping cell update');
        return undefined;
      }
      // The `database_id` check sits inside `save`, so its error is reported like a failed
      // request, or reaches a quiet caller as a rejection.
      const save = async () => {
        if (!row.database_id) throw new Error('Database row is missing database_id reference');
        // Everything is keyed by the property: value 5 for 'p' with edit 'e1' gives properties {
        // p: 5 } and edits { p: 'e1' }.
        const change = {
          properties: { [propertyId]: value },
          typedOver: origin && { [propertyId]: origin },
          edits: edit ? { [propertyId]: edit } : {},
        };
        return saveAs(userId, () => DatabaseService.updateRowProperties(rowId, change));
      };
      // A quiet save skips both log and notification; the caller gets the bare rejection.
      if (isQuiet) return save();
      return withNotifications(save, {
        failure: (error) => {
          const message = `Failed to update cell: ${errorText(error, 'Unknown error')}`;
          // One closing full stop is cut before the advice is added, so 'Timed out.' does not end
          // in two.
          return isTemporary(error)
            ? `${message.replace(/\.$/, '')}. Keep this window open, and your change is saved later.`
            : message;
        },
        log: 'Error updating cell:',
      });
    },

    addProperty: (databaseId, type, schema, name = null, config = null) =>
      withNotifications(() => createProperty(databaseId, type, schema, name, config), {
        failure: () => 'Failed to add property',
        log: 'Error adding property:',
      }),

    updatePropertyPositions: (properties) =>
      withNotifications(
        async () => {
          // An empty list has no first entry, so it throws here and the user sees the general
          // column order failure.
          const databaseId = properties[0]?.database_id;
          if (!databaseId) throw new Error('The properties name no database');
          // Positions are counted from 0 in array order: b, a, c become 0, 1, 2. A partial list
          // would also start at 0, so pass all properties of the database.
          await storeProperties(
            databaseId,
            properties.map(({ property_id }, property_position) => ({ property_id, property_position })),
          );
        },
        {
          success: 'Column order updated successfully',
          failure: () => 'Failed to update column order',
          log: 'Error updating column order:',
        },
      ),
  };
}
