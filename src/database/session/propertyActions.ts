/*
 * Carries out what users do to the columns of a database: adding, naming, copying, ordering,
 * showing and deleting them. Changes to an existing column appear in the stores first and go to
 * the server afterwards; a failure takes them back, unless a later change has replaced them. A new
 * column is created on the server first, then loaded into the schema and shown in the view. Which
 * columns are visible belongs to the view and goes through `patches`, apart from the schema.
 */
import { dequal } from 'dequal';
import type { Notifications } from '../../core/notices/NotificationProvider';
import type { DatabaseService } from '../../data/databases/DatabaseService';
import type { DatabaseOperations } from '../../data/databases/databaseOperations';
import { catchTyping, isCatchingTyping, leaveTyping, moveTyping } from '../../kit/hand/typedAhead';
import type { PropertyType, SchemaProperty, SelectOption } from '../../shared/databaseTypes';
import type { JsonRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { runSerially } from '../../shared/runSerially';
import { getShownIds, showAll, showOnly } from '../engine/layouts/shownProperties';
import { toggleItem } from '../engine/layouts/viewFormats';
import {
  addVisibleProperty,
  buildDuplicatePropertyDraft,
  buildPropertyUpdate,
  getAdjacentPropertyId,
  getUniquePropertyName,
  getVisiblePropertyIds,
  type PropertyDraft,
  removePropertyValues,
  reorderProperties,
} from '../engine/layouts/visibility';
import { isSystemProperty } from '../engine/rows/rows';
import { hasOption } from '../engine/values/options';
import { needsSettings } from '../engine/values/propertyTypes';
import type { PropertyActions } from './actions';
import { readColumn, readEachRow } from './cells/readColumn';
import { restoreReminders } from './restoreReminders';
import { linkedRowIds, linkRow } from './rows/copyLinks';
import { runConcurrently } from './runConcurrently';
import type { SchemaLoader } from './schemaLoader';
import type { PanelStore } from './stores/panelStore';
import type { RowStore } from './stores/rowStore';
import type { SchemaStore } from './stores/schemaStore';
import { currentViewOf, type ViewStore } from './stores/viewStore';
import type { ViewPatches } from './views/viewPatches';

/** Applies a draft under both spellings of each field, as readers use either. */
const withDraft = (property: SchemaProperty, { name, type, config }: PropertyDraft): SchemaProperty => ({
  ...property,
  name,
  property_name: name,
  type,
  property_type: type,
  config,
  property_config: config,
});

/**
 * The stores and services that the actions share. Failures of `operations` have already been shown
 * to the user, so they are not announced again here; those of `service` have not, so the actions
 * notify.
 */
interface PropertyActionContext {
  databaseId: string;
  rows: RowStore;
  schema: SchemaStore;
  views: ViewStore;
  panels: PanelStore;
  patches: ViewPatches;
  operations: () => DatabaseOperations;
  service: Pick<
    typeof DatabaseService,
    'deleteDatabaseProperty' | 'updateDatabaseProperty' | 'addPropertyOption' | 'saveValuesOfRows' | 'queryRows'
  >;
  notify: Notifications['showNotification'];
  loadDatabaseProperties: SchemaLoader['loadDatabaseProperties'];
  saveProperties: SchemaLoader['saveProperties'];
  refreshRows: () => Promise<void>;
}

export function createPropertyActions(context: PropertyActionContext): PropertyActions {
  const { databaseId, rows, schema, views, panels, patches, operations, service, notify } = context;
  // Gives a new array each time, so a list kept for undoing is not the one the store holds.
  const properties = (): SchemaProperty[] => [...schema.getState().properties];
  const nameOf = (property: SchemaProperty) => property.property_name || property.name || '';

  async function setVisibleProperties(ids: string[]): Promise<void> {
    const view = currentViewOf(views.getState());
    if (view) await patches.change(view.id, { visible_properties: ids });
  }

  // Works out new settings from the columns and view of this moment, and does nothing without a
  // current view.
  async function changeShown(settingsFor: typeof showAll): Promise<void> {
    const view = currentViewOf(views.getState());
    if (view) await patches.change(view.id, settingsFor(properties(), view));
  }

  /** A view that lists its columns needs to be told of a new one; every other shows it anyway. */
  async function showProperty(propertyId: string, { currentViewId } = views.getState()): Promise<void> {
    // The newest views are combined with the id given, so a view changed meanwhile is not patched
    // from an old copy.
    const view = currentViewOf({ ...views.getState(), currentViewId });
    if (Array.isArray(view?.visible_properties)) {
      // A two-way relation within one database comes with its other side.
      const reverse = properties().find(({ property_config }) => property_config?.to_property_id === propertyId);
      // The other side goes in first, then the property itself. Without another side, both calls
      // name the same property.
      const shown = addVisibleProperty(properties(), view, reverse?.property_id ?? propertyId);
      const visible_properties = addVisibleProperty(properties(), { visible_properties: shown }, propertyId);
      await patches.change(view.id, { visible_properties });
    }
  }

  /** The view that is shown when it is asked for shows it, whichever one is shown by then. */
  async function addProperty(type: PropertyType, name?: string, config?: JsonRecord) {
    // Kept before the first wait, since the user may switch views while the server works.
    const asked = views.getState();
    try {
      const created = await operations().addProperty(databaseId, type, properties(), name, config);
      const loaded = await context.loadDatabaseProperties();
      // Loading may give nothing, or a list without the new property. It is then added by hand, so
      // that `showProperty` and the lookup below can find it.
      if (!loaded?.some(({ property_id }) => property_id === created.property_id)) {
        schema.setProperties([...properties(), created]);
      }
      await showProperty(created.property_id, asked);
      return schema.getState().byId.get(created.property_id) ?? created;
    } catch (error) {
      // The operation has shown the error.
      logger.warn('[NotionDatabase] No property was added:', error);
      return undefined;
    }
  }

  /** Stores a property's values under another id too, also in the rows that are not loaded. */
  async function copyPropertyValues(property: SchemaProperty, id: string): Promise<void> {
    // Read through the service, as the row store holds loaded rows only.
    const values = await readColumn(service.queryRows, databaseId, property);
    rows.change(values.keys(), (row) => ({
      ...row,
      properties: { ...row.properties, [id]: values.get(row.id) },
    }));
    // Each row sends just the new id: a row r1 with the value "a" becomes r1 with { [id]: "a" },
    // and its other values are not written.
    await service.saveValuesOfRows(new Map([...values].map(([rowId, value]) => [rowId, { [id]: value }])));
  }

  /** Links are not among the stored values of a row. */
  async function copyPropertyLinks(property: SchemaProperty, id: string): Promise<void> {
    // All links are gathered before the first is written, so the reading of rows is over by the
    // time they change.
    const linked: Array<[rowId: string, relatedIds: string[]]> = [];
    for await (const row of readEachRow(service.queryRows, databaseId)) {
      const relatedIds = linkedRowIds(row, property);
      if (relatedIds.length > 0) linked.push([row.id, relatedIds]);
    }
    await runConcurrently(linked, ([rowId, relatedIds]) => linkRow(rowId, relatedIds, id));
    // The new links were not put into the row store, so the rows are read again to show them.
    await context.refreshRows();
  }

  /** Shows a changed property at once and stores it. Gives what was stored, or nothing after telling the user. */
  async function changeProperty(before: SchemaProperty, draft: PropertyDraft, failure: string, added?: SelectOption) {
    const { property_id: id } = before;
    // Replaces one property in the list as it is now, so changes made to others meanwhile survive.
    const put = (changed: SchemaProperty) =>
      schema.setProperties(properties().map((held) => (held.property_id === id ? changed : held)));
    const shown = withDraft(before, draft);
    put(shown);
    // A further change may be on its way when the answer comes.
    const isCurrent = () => schema.getState().byId.get(id) === shown;
    try {
      // Built from the unchanged settings, this describes the property before the change and is
      // sent along with the draft.
      const opened = buildPropertyUpdate(before, before.property_config);
      const saved = await context.saveProperties(() =>
        added
          ? service.addPropertyOption(databaseId, id, added)
          : service.updateDatabaseProperty(databaseId, id, draft, opened),
      );
      if (isCurrent()) {
        // The server may have adjusted the draft. An answer that says the same leaves the store
        // alone.
        if (!dequal(withDraft(shown, saved), shown)) put(withDraft(shown, saved));
      } else if (added) {
        // Options that wait for the server arrive in any order, so a later one's answer may have lacked this one.
        void context.loadDatabaseProperties();
      }
      return saved;
    } catch (error) {
      logger.error(`${failure}:`, error);
      // If something newer is shown, putting the old property back would undo that as well.
      if (isCurrent()) put(before);
      notify({ message: failure, type: 'error' });
      return undefined;
    }
  }

  // Gives true only when the change was stored and, for an added option, when the stored settings
  // contain it.
  async function updatePropertyConfig(propertyId: string, config: JsonRecord, added?: SelectOption): Promise<boolean> {
    const before = schema.getState().byId.get(propertyId);
    if (!before) return false;
    const draft = buildPropertyUpdate(before, config);
    const saved = await changeProperty(before, draft, 'Failed to update property options', added);
    if (!saved) return false;
    // The server has taken a deleted option out of every row.
    const countOf = ({ options }: JsonRecord) => (Array.isArray(options) ? options.length : 0);
    // Going from three options to two reads the rows again; an equal or larger number does not.
    // The change is already stored, so a failed refresh does not make it fail.
    if (countOf(config) < countOf(before.property_config)) await context.refreshRows().catch(() => {});
    return !added || hasOption(saved.config, added);
  }

  const actions: PropertyActions = {
    async retryProperties() {
      schema.setState({ isRetrying: true });
      const loaded = await context.loadDatabaseProperties();
      // An earlier error stays in place when loading gives nothing.
      schema.setState({ isRetrying: false, ...(loaded && { error: null }) });
    },

    showProperty,
    async addPropertyFromMenu(type, name, config) {
      panels.setState({ isAddPropertyMenuOpen: false });
      // Such a type is not created yet: the dialog asks for its settings first. A call that brings
      // a config skips this.
      if (needsSettings(type) && !config) {
        actions.openPropertyDialog({ property_type: type });
        return undefined;
      }
      // Taken before the adding starts, to tell a new property from one that was there already.
      // The latter gives no new id, so typing does not rename it.
      const known = schema.getState().byId;
      // Not awaited here, so that keys are caught from the start and not only once the server has
      // answered. A failure gives undefined, as `addProperty` catches its errors.
      const adding = addProperty(type, name, config);
      const newId = adding.then((added) => (added && !known.has(added.property_id) ? added.property_id : null));
      // Whoever goes on typing means the name of what was just made.
      const place = Symbol('new property');
      catchTyping(place, {
        label: 'Name of the new property',
        // The typing may end before the property exists, so this waits for the id. A text like
        // "Due\ndate" becomes "Due date"; without a new property the text is dropped.
        onLeft: async (typed) => {
          const id = await newId;
          if (id) await actions.renameProperty(id, typed.replaceAll('\n', ' ').trim());
        },
      });
      const id = await newId;
      // Still typing: the text moves to the real id and the panel learns which property is being
      // named. Otherwise `onLeft` takes care of the name, or there is nothing to name.
      if (id && isCatchingTyping(place)) {
        moveTyping(place, id);
        panels.setState({ namedPropertyId: id });
      } else leaveTyping(place);
      return adding;
    },

    async renameProperty(propertyId, name) {
      const before = schema.getState().byId.get(propertyId);
      if (!before) return false;
      // The property itself is left out, or keeping its own name would count as a duplicate.
      const others = properties().filter(({ property_id }) => property_id !== propertyId);
      const draft = {
        ...buildPropertyUpdate(before, before.property_config),
        name: getUniquePropertyName(name, others),
      };
      return (await changeProperty(before, draft, 'Failed to rename property')) !== undefined;
    },

    // A property with no more than a type, as `addPropertyFromMenu` passes, opens the dialog for a
    // new one.
    openPropertyDialog: (property) => panels.setState({ toolbarPanel: null, propertyDialog: { property } }),

    async afterPropertySave({ property_id, name }, isNew) {
      try {
        // Loaded first, because `showProperty` looks through the known properties for the other
        // side of a relation.
        await context.loadDatabaseProperties();
        if (isNew) await showProperty(property_id);
        notify({ message: `Property "${name}" ${isNew ? 'created' : 'updated'} successfully`, type: 'success' });
      } catch (error) {
        logger.error('Error after property save:', error);
      }
    },

    async duplicateProperty(property) {
      if (!property.property_id || property.property_type === 'title') return;
      const draft = buildDuplicatePropertyDraft(property, properties());
      const copy = await addProperty(draft.type, draft.name, draft.config);
      if (!copy) return;
      // Adding a kind that a database has only once gives the existing property back, and copying
      // that onto itself would be pointless.
      if (copy.property_id === property.property_id) {
        notify({ message: `A database has "${nameOf(property)}" only once`, type: 'info' });
        return;
      }
      try {
        await copyPropertyValues(property, copy.property_id);
        if (property.property_type === 'relation') await copyPropertyLinks(property, copy.property_id);
        // Until now, the column had nothing to remind of.
        await restoreReminders(databaseId, copy, { ...copy, property_type: 'text' });
        notify({ message: `Property "${nameOf(property)}" duplicated`, type: 'success' });
      } catch (error) {
        logger.error('Failed to copy duplicated property values:', error);
        notify({ message: 'Property duplicated, but some values could not be copied', type: 'warning' });
        // The copied values were shown before they were stored, so the rows are read again to show
        // what the server really holds. The new column stays.
        await context.refreshRows().catch(() => {});
      }
    },

    async deleteProperty(property) {
      const id = property.property_id;
      if (!id || property.property_type === 'title' || property.is_system || isSystemProperty(property)) return;
      const before = properties();
      // Kept for undoing. Only rows that have a value count as holders, so an undo does not give
      // the others an empty entry; null counts as a value.
      const values = new Map(rows.getRows().map((row) => [row.id, row.properties[id]]));
      const holders = [...values].filter(([, value]) => value !== undefined).map(([rowId]) => rowId);
      schema.setProperties(before.filter(({ property_id }) => property_id !== id));
      rows.change(holders, (row) => removePropertyValues([row], id)[0] ?? row);
      try {
        await context.saveProperties(() => service.deleteDatabaseProperty(databaseId, id));
        const view = currentViewOf(views.getState());
        // A view that lists the deleted column gets a new list, worked out from the columns that
        // are left.
        if (view?.visible_properties?.includes(id)) {
          await setVisibleProperties(getVisiblePropertyIds(properties(), view));
        }
        notify({ message: `Property "${nameOf(property)}" deleted`, type: 'success' });
      } catch (error) {
        logger.error('Failed to delete property:', error);
        schema.setProperties(before);
        // Puts back this one value and leaves whatever else has changed in the row.
        rows.change(holders, (row) => ({ ...row, properties: { ...row.properties, [id]: values.get(row.id) } }));
        notify({ message: 'Failed to delete property', type: 'error' });
      }
    },

    updatePropertyConfig,

    async reorderSchemaProperties(movedId, targetId) {
      const before = properties();
      const moved = reorderProperties(before, movedId, targetId);
      // The same array means that nothing moved, so nothing is stored.
      if (moved === before) return;
      schema.setProperties(moved);
      // Read back from the store, because the check after a failure compares with the very array
      // held there.
      const shown = schema.getState().properties;
      const positions = moved.map((property) => ({ ...property, database_id: databaseId }));
      // After a failure the old order returns only if this one is still shown. If the columns have
      // changed since, the server is asked instead.
      try {
        // One after the other, or an earlier order could arrive last.
        await context.saveProperties(() =>
          runSerially(`property order ${databaseId}`, () => operations().updatePropertyPositions(positions)),
        );
      } catch {
        // The operation has shown the error.
        if (schema.getState().properties === shown) schema.setProperties(before);
        else await context.loadDatabaseProperties();
      }
    },

    async moveProperty(propertyId, direction) {
      const targetId = getAdjacentPropertyId(properties(), propertyId, direction);
      // Without a neighbour on that side, the property stays where it is.
      if (targetId) await actions.reorderSchemaProperties(propertyId, targetId);
    },

    // Within these callbacks `schema` is the list of properties, not the store. The toggle starts
    // from what the view shows now, so it also works for a view without a list of its own.
    toggleProperty: (propertyId) =>
      changeShown((schema, view) => showOnly(schema, view, toggleItem(getShownIds(schema, view), propertyId))),
    showAllProperties: () => changeShown(showAll),
    hideAllProperties: () => changeShown((schema, view) => showOnly(schema, view, [])),
  };
  return actions;
}
