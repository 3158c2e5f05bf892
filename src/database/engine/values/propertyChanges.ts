import { dequal } from 'dequal';
import type { JsonRecord, SelectOption } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { isRecord } from '../../../shared/objects';
import { findOptionByName, normalizeSelectOptions } from './options';
import { isChoice } from './propertyTypes';

export interface PropertyDefinition {
  name: string;
  type: string;
  config: JsonRecord;
}

/**
 * What somebody changed about a property, and nothing else of it: windows that change the same one leave each other's
 * changes alone.
 */
export interface PropertyChange {
  name?: string;
  type?: string;
  /** Changed settings; null takes one away. With another type, all settings of that one. */
  config?: JsonRecord;
  /** New and changed options by their id, with the changed fields; null takes one out. */
  options?: Readonly<Record<string, JsonRecord | null>>;
  /** The ids of all options, when their order has changed. */
  order?: readonly string[];
}

/** A type without options keeps those of its rows' earlier values under another key. */
const optionsOf = ({ options, kept_options }: JsonRecord): SelectOption[] =>
  normalizeSelectOptions(options ?? kept_options);

function changedFields(before: JsonRecord, after: JsonRecord): JsonRecord {
  const keys = Object.keys({ ...before, ...after }).filter((key) => !dequal(before[key], after[key]));
  return Object.fromEntries(keys.map((key) => [key, after[key] ?? null]));
}

const withFields = (before: JsonRecord, changes: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries({ ...before, ...changes }).filter(([, value]) => value !== null));

function findOptionChanges(before: readonly SelectOption[], after: readonly SelectOption[]) {
  const earlier = new Map(before.map((option) => [option.id, option]));
  const options: Record<string, JsonRecord | null> = {};
  for (const option of after) {
    const { id } = option;
    const changes = changedFields({ ...earlier.get(id) }, { ...option });
    if (Object.keys(changes).length > 0) options[id] = changes;
  }
  const ids = after.map(({ id }) => id);
  for (const { id } of before) if (!ids.includes(id)) options[id] = null;
  const unmoved = [...earlier.keys()].filter((id) => ids.includes(id)).concat(ids.filter((id) => !earlier.has(id)));
  return { ...(Object.keys(options).length > 0 && { options }), ...(!dequal(unmoved, ids) && { order: ids }) };
}

/** The settings of the present type, besides the options, which are compared one by one. */
function settingsOf(config: JsonRecord): JsonRecord {
  const { options: _options, kept_options: _kept, kept_settings: _earlier, ...settings } = config;
  return settings;
}

/** The settings that a property has, and those that it had as other types before, by type. */
export const settingsByType = ({ type, config }: Omit<PropertyDefinition, 'name'>): JsonRecord => ({
  ...asRecord(config.kept_settings),
  [type]: settingsOf(config),
});

/** Those to keep while a property is something else. What its rows and names are like is noted anew at each change. */
function keptSettings(byType: JsonRecord): JsonRecord {
  const kept = Object.entries(byType).map(([type, config]): [string, JsonRecord] => {
    const { had_other_type: _had, taken_keys: _taken, ...settings } = asRecord(config);
    return [type, settings];
  });
  return Object.fromEntries(kept.filter(([, settings]) => Object.keys(settings).length > 0));
}

export function findPropertyChange(before: PropertyDefinition, after: PropertyDefinition): PropertyChange {
  const isRetyped = before.type !== after.type;
  const [earlier, settings] = [settingsOf(before.config), settingsOf(after.config)];
  const config = isRetyped ? settings : changedFields(earlier, settings);
  return {
    ...(before.name !== after.name && { name: after.name }),
    ...(isRetyped && { type: after.type }),
    ...(Object.keys(config).length > 0 && { config }),
    ...(isChoice(after.type) && findOptionChanges(optionsOf(before.config), optionsOf(after.config))),
  };
}

/** The options with the changes in them. One that is new here and was made elsewhere by the same name is not doubled. */
function withOptionChanges(stored: readonly SelectOption[], { options = {}, order }: PropertyChange): SelectOption[] {
  const changed = stored.flatMap((option): SelectOption[] => {
    const changes = Object.hasOwn(options, option.id) ? options[option.id] : {};
    return changes ? normalizeSelectOptions([withFields({ ...option }, changes)]) : [];
  });
  const known = new Set(stored.map(({ id }) => id));
  for (const [id, fields] of Object.entries(options)) {
    if (known.has(id) || !fields || findOptionByName(changed, fields.name)) continue;
    // What was changed here and taken out elsewhere stays out.
    if (typeof fields.name === 'string' && fields.id === id)
      changed.push(...normalizeSelectOptions([withFields({}, fields)]));
  }
  if (!order) return changed;
  // One that was added elsewhere goes on following its neighbor.
  let place = -1;
  const placed = changed.map((option) => {
    const index = order.indexOf(option.id);
    if (index >= 0) place = index;
    return { option, place };
  });
  return placed.sort((a, b) => a.place - b.place).map(({ option }) => option);
}

/** The property as it is stored now, with a change laid into it. */
export function applyPropertyChange(stored: PropertyDefinition, change: PropertyChange): PropertyDefinition {
  const { name = stored.name, type = stored.type } = change;
  const { [type]: own, ...others } = settingsByType(stored);
  const known = optionsOf(stored.config);
  const kept_settings = keptSettings(others);
  return {
    name,
    type,
    config: {
      // Another type comes with all of its settings.
      ...withFields(type !== stored.type && change.config ? {} : asRecord(own), change.config ?? {}),
      ...(isChoice(type) && { options: withOptionChanges(known, change) }),
      // The rows still name them, and the type may be changed back.
      ...(!isChoice(type) && known.length > 0 && { kept_options: known }),
      ...(Object.keys(kept_settings).length > 0 && { kept_settings }),
    },
  };
}

/** A change as a request brings it. */
export function readPropertyChange(value: unknown): PropertyChange {
  const { name, type, config, options, order } = asRecord(value);
  return {
    ...(typeof name === 'string' && name.trim() !== '' && { name }),
    ...(typeof type === 'string' && type !== '' && { type }),
    ...(isRecord(config) && { config }),
    ...(isRecord(options) && {
      options: Object.fromEntries(
        Object.entries(options).map(([id, fields]) => [id, isRecord(fields) ? fields : null]),
      ),
    }),
    ...(Array.isArray(order) && { order: order.map(String) }),
  };
}
