/*
 * Creates, renames, configures and deletes a database's properties, then tells the views on screen
 * through row sync events. An event goes out only after its request has succeeded; a rejection
 * reaches the caller with nothing announced. Creations and changes announce what came back from
 * saving, not what was asked for. No state is kept between calls.
 */
import type { Recall } from '../../data/autosave/recall';
import {
  addPropertyOption,
  createDatabaseProperty,
  deleteDatabaseProperty,
  updateDatabaseProperty,
} from '../../data/databases/databaseSchemas';
import { dispatchDatabaseRowSync } from '../../data/live/rowSyncEvents';
import { getUniquePropertyName } from '../../database/engine/layouts/visibility';
import { getDefaultPropertyConfig } from '../../database/engine/rows/firstSettings';
import { hasOption } from '../../database/engine/values/options';
import type { PropertyType, SchemaProperty, SelectOption } from '../../shared/databaseTypes';
import type { JsonRecord } from '../../shared/records';
import { loadRowSchema } from './useRowSchema';

/* Changes of a database's properties from the page of one of its rows. Every view of the database on screen follows. */

export async function createRowProperty(
  databaseId: string,
  name: string,
  type: PropertyType,
  recall: Recall,
): Promise<void> {
  const draft = { name: name.trim(), type, config: getDefaultPropertyConfig(type) };
  const saved = await createDatabaseProperty(databaseId, draft, recall);
  // Without a position in the answer the property gets the largest safe integer, which puts it
  // last in ascending order.
  const property: SchemaProperty = {
    database_id: databaseId,
    property_id: saved.property_id,
    property_name: saved.name,
    property_type: saved.type,
    property_config: saved.config,
    property_position: saved.position ?? Number.MAX_SAFE_INTEGER,
  };
  dispatchDatabaseRowSync({ type: 'schema-property-added', databaseId, property });
}

/** Reads the schema again after the property dialog, as a two-way relation may have added its reverse side too. */
export async function announceProperties(databaseId: string, known: readonly SchemaProperty[]): Promise<void> {
  // Nothing is compared, so known properties are announced even if unchanged. With `a` known and
  // `a` and `b` loaded, `a` gets a renamed and an updated event, and `b` an added one.
  for (const property of await loadRowSchema(databaseId)) {
    const { property_id: propertyId, property_name: propertyName, property_config: config } = property;
    if (known.some(({ property_id }) => property_id === propertyId)) {
      dispatchDatabaseRowSync({ type: 'schema-property-renamed', databaseId, propertyId, propertyName });
      dispatchDatabaseRowSync({ type: 'schema-property-updated', databaseId, propertyId, config });
    } else dispatchDatabaseRowSync({ type: 'schema-property-added', databaseId, property });
  }
}

/**
 * The part of a property that an update sends, used both for the new state and for the one the
 * user was looking at.
 */
const definitionOf = ({ property_name, property_type, property_config }: SchemaProperty) => ({
  name: property_name,
  type: property_type,
  config: property_config,
});

export async function renameRowProperty(databaseId: string, property: SchemaProperty, name: string): Promise<void> {
  const propertyId = property.property_id;
  // Loaded anew, so the name is checked against the present ones. The property itself is left out,
  // or its own name would count as taken.
  const others = (await loadRowSchema(databaseId)).filter(({ property_id }) => property_id !== propertyId);
  const shown = definitionOf(property);
  const draft = { ...shown, name: getUniquePropertyName(name.trim(), others) };
  const saved = await updateDatabaseProperty(databaseId, propertyId, draft, shown);
  // The saved name may differ from the typed one, as it has been made unique.
  dispatchDatabaseRowSync({ type: 'schema-property-renamed', databaseId, propertyId, propertyName: saved.name });
  dispatchDatabaseRowSync({ type: 'schema-property-updated', databaseId, propertyId, config: saved.config });
}

/** False when somebody else has made another option of the added one's name. */
export async function configureRowProperty(
  databaseId: string,
  property: SchemaProperty,
  config: JsonRecord,
  added?: SelectOption,
): Promise<boolean> {
  const propertyId = property.property_id;
  const shown = definitionOf(property);
  // A new option is sent alone, and `config` is then not used. Otherwise the whole `config` is
  // sent with the name and type as shown.
  const saved = added
    ? await addPropertyOption(databaseId, propertyId, added)
    : await updateDatabaseProperty(databaseId, propertyId, { ...shown, config }, shown);
  dispatchDatabaseRowSync({ type: 'schema-property-updated', databaseId, propertyId, config: saved.config });
  // The event above has gone out either way, so the views show the saved options even when this is
  // false.
  return !added || hasOption(saved.config, added);
}

/**
 * Removes the definition only; the row panel clears its own row's value afterwards.
 */
export async function deleteRowProperty(databaseId: string, propertyId: string): Promise<void> {
  await deleteDatabaseProperty(databaseId, propertyId);
  dispatchDatabaseRowSync({ type: 'schema-property-deleted', databaseId, propertyId });
}
