import type { JsonRecord, PropertyValue, SchemaProperty, SelectOption } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { compileStoredOptionFinder, findOptionByName, isOptionId } from '../../engine/values/options';
import { normalizeOptionName } from '../../engine/values/presentation';

/** An option as a value holds it: one of the property's, or what is left of one that the property no longer has. */
type ChosenOption = JsonRecord & { name?: unknown; color?: unknown };

/** The options as they are stored, wherever the property keeps them. */
export function storedOptionsOf(property: SchemaProperty): unknown {
  return (
    property.property_config?.options ?? property.config?.options ?? ('options' in property ? property.options : null)
  );
}

function keyText(value: unknown): string {
  const key = isRecord(value) ? value.name || value.value || value.label || '' : value;
  return normalizeOptionName(String(key ?? ''));
}

/** Whether a stored value means an option: by id, else by any of the option's names in any letter case. An id says it all. */
export function selectOptionMatches(value: unknown, option: JsonRecord | SelectOption | null | undefined): boolean {
  if (value === null || value === undefined || !option) return false;
  if (isRecord(value) && value.id && option.id) return value.id === option.id;
  const key = keyText(value);
  return [option.id, option.value, option.name, 'label' in option ? option.label : null]
    .filter((name) => name !== null && name !== undefined && name !== '')
    .some((name) => normalizeOptionName(String(name)) === key);
}

function readJson(value: unknown): unknown {
  if (typeof value !== 'string' || !/^\s*[{[]/.test(value)) return value;
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

/** The option that a stored value means; what the value itself says when the property has no such option. */
export function resolveSelectOption(stored: unknown, options: readonly SelectOption[]): ChosenOption | null {
  const value = readJson(stored);
  if (value === null || value === undefined || value === '') return null;
  const key = isRecord(value) ? value.id || value.name || value.value || value.label : value;
  const match = compileStoredOptionFinder(options)(key);
  if (match) return { ...match };
  if (isOptionId(key)) return null;
  const named = isRecord(value) && value.id ? null : findOptionByName(options, key);
  if (named) return { ...named };
  return isRecord(value) ? value : { name: String(value) };
}

/** The entries of a multi-select value as options. */
export function resolveSelectOptions(value: PropertyValue, options: readonly SelectOption[]): ChosenOption[] {
  if (!Array.isArray(value)) return [];
  return value.map((entry) => resolveSelectOption(entry, options)).filter((option) => option !== null);
}

/** What a typed text means among the choices that it leaves: the one that is called so, or the only one. */
export const meantChoice = <Choice>(left: readonly Choice[], isCalled: (choice: Choice) => boolean) =>
  left.find(isCalled) ?? (left.length === 1 ? left[0] : undefined);

/** The value of a multi-select after a click on an option: added, or taken out with every entry of its name. */
export function toggleOption(chosen: readonly ChosenOption[], option: ChosenOption): ChosenOption[] {
  const others = chosen.filter((entry) => entry.name !== option.name);
  return others.length < chosen.length ? others : [...chosen, option];
}

/** What a select or status cell stores for a chosen option: its id, else the name of one that has none yet. */
export function storedOptionValue(option: unknown): PropertyValue {
  if (!isRecord(option)) return option ?? null;
  return option.id || option.value || option.name || null;
}
