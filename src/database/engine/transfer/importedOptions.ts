import type { RowProperties, SchemaProperty, SelectOption } from '../../../shared/databaseTypes';
import { isRecord, memoizeByText } from '../../../shared/objects';
import { addSelectOption, findOptionByName, nextOptionColor, normalizeSelectOptions } from '../values/options';
import { isChoice } from '../values/propertyTypes';

/** A column with more unknown names than this holds free text, which would flood the list of options. */
const MAX_NEW_OPTIONS = 100;

export const takesImportedOptions = ({ property_type }: SchemaProperty): boolean => isChoice(property_type);

/** The property's options followed by the names that only the rows know; null when there is nothing to add. */
export function withImportedOptions(property: SchemaProperty, rows: readonly RowProperties[]): SelectOption[] | null {
  const known = normalizeSelectOptions(property.property_config.options);
  const names = new Set(rows.flatMap((row): unknown => row[property.property_id] ?? []));
  const unknown = [...names].filter((name) => !findOptionByName(known, name) && !known.some(({ id }) => id === name));
  if (unknown.length > MAX_NEW_OPTIONS) return null;
  let options = known;
  for (const name of unknown) options = addSelectOption(options, { name, color: nextOptionColor(options) });
  return options.length > known.length ? options : null;
}

/** Replaces names by their options, as a cell stores them, so that the rows follow when an option is renamed. */
export function linkImportedOptions(property: SchemaProperty, rows: readonly RowProperties[]): RowProperties[] {
  const id = property.property_id;
  const options = normalizeSelectOptions(property.property_config.options);
  const find = memoizeByText((name) => findOptionByName(options, name) ?? name);
  const link = (name: unknown) => (typeof name === 'string' ? find(name) : name);
  return rows.map((row) => {
    const value = row[id];
    if (value === undefined) return row;
    if (Array.isArray(value)) return { ...row, [id]: [...new Set(value.map(link))] };
    const chosen = link(value);
    return { ...row, [id]: isRecord(chosen) ? chosen.id : chosen };
  });
}
