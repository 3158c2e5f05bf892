/*
 * Builds the automation drafts that the builder edits and fills the gaps that its form cannot
 * show. useAutomations passes each draft through prepareAutomationDraft at every render, so these
 * functions return new objects and leave their input alone.
 */
import { type DatabaseAutomation, normalizeAutomation } from '../../../shared/automationRecords';
import type { AutomationAction, SchemaProperty } from '../../../shared/databaseTypes';
import { createAutomationAction, createAutomationTrigger } from '../../engine/rows/automations';
import { isTyped, kindOf } from '../../engine/values/propertyTypes';

/** The properties that conditions and actions are offered for. */
export const editableProperties = (schema: readonly SchemaProperty[]) =>
  schema.filter(({ property_type: type }) => isTyped(type) || ['checkbox', 'option'].includes(kindOf(type)));

/**
 * Prefers the first editable property that is not the title, then takes the first property of any
 * type, then an empty string. A title and a status give the status; a title alone gives the title.
 */
export const defaultActionProperty = (schema: readonly SchemaProperty[]): string =>
  (editableProperties(schema).find(({ property_type }) => property_type !== 'title') ?? schema[0])?.property_id ?? '';

/**
 * No id is passed in: a draft without one is created by the next save, not updated.
 */
export const createDefaultAutomation = (databaseId: string): DatabaseAutomation =>
  normalizeAutomation({
    database_id: databaseId,
    name: 'New automation',
    triggers: [createAutomationTrigger()],
    actions: [createAutomationAction()],
  });

/** The draft that the builder edits: it always has a trigger and an action, and every edit names a property. */
export function prepareAutomationDraft(
  automation: DatabaseAutomation | undefined,
  databaseId: string,
  schema: readonly SchemaProperty[],
): DatabaseAutomation {
  const draft = automation ?? createDefaultAutomation(databaseId);
  const withProperty = (action: AutomationAction): AutomationAction => {
    const property_id = defaultActionProperty(schema);
    // An empty property_id counts as missing too. The other settings of the action are kept.
    if (action.type === 'edit_property' && !action.config?.property_id) {
      return { ...action, config: { ...action.config, property_id } };
    }
    if (action.type === 'edit_pages' && !action.config?.property_id) {
      return { ...action, config: { ...action.config, property_id } };
    }
    return action;
  };
  // The nested lists may be shared with the cached query result, so they are replaced here and
  // never written to.
  return {
    ...draft,
    triggers: draft.triggers.length > 0 ? draft.triggers : [createAutomationTrigger()],
    actions: (draft.actions.length > 0 ? draft.actions : [createAutomationAction()]).map(withProperty),
  };
}

/** A trigger or action with some of its settings changed. */
export const withConfig = <Step extends { config: object }>(step: Step, patch: object): Step => ({
  ...step,
  config: { ...step.config, ...patch },
});
