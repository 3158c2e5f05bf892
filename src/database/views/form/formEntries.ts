import { dequal } from 'dequal';
import { linkValueToText } from '../../../core/links/linkValues';
import type {
  DatabaseRow,
  JsonRecord,
  PropertyValue,
  RowProperties,
  SchemaProperty,
} from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { numberFieldText, readNumberField } from '../../cells/values/numberFields';
import { personNameOf } from '../../cells/values/valueTexts';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { buildRowPropertiesFromValues } from '../../engine/values/formValues';
import { kindOf } from '../../engine/values/propertyTypes';
import { compileStoredAccessor, findOption, getPropertyOptions, getPropertyValue } from '../../engine/values/values';

/** What fields hold, by property. */
export type FormEntries = Readonly<JsonRecord>;

/** The key of an option in a list of choices. */
export function optionKey(option: unknown): string {
  const { id, value, name } = asRecord(option);
  return String(id || value || name);
}

/** A typed value as the field of its property holds it. An option that was deleted cannot be chosen. */
function toEntry(property: SchemaProperty, value: PropertyValue): unknown {
  const kind = kindOf(property.property_type);
  const list = (Array.isArray(value) ? value : [value]).filter(Boolean);
  const chosenKeys = () => {
    const options = getPropertyOptions(property);
    return list.flatMap((one) => findOption(options, optionKey(one)) ?? []).map(optionKey);
  };
  if (kind === 'number') return numberFieldText(value, property);
  if (kind === 'option') return chosenKeys()[0] ?? '';
  if (kind === 'options') return chosenKeys();
  if (kind === 'people') return list.map(personNameOf).join(', ');
  return kind === 'url' ? linkValueToText(value) : value;
}

/** What the fields hold before anybody enters something: the first values of a new row. */
export const firstEntries = (fields: readonly SchemaProperty[], first: DatabaseRow): FormEntries =>
  Object.fromEntries(
    fields.map((property) => [property.property_id, toEntry(property, getPropertyValue(first, property))]),
  );

const isBlank = (entry: unknown): boolean => !entry || (Array.isArray(entry) && entry.length === 0);

/** What was entered, with one more entry. What is as it was at first counts as not entered. */
export function withEntry(entered: FormEntries, first: FormEntries, id: string, entry: unknown): FormEntries {
  const { [id]: _before, ...others } = entered;
  const isFirst = dequal(entry, first[id]) || (isBlank(entry) && isBlank(first[id]));
  return isFirst ? others : { ...others, [id]: entry };
}

/** A field of people holds their names. Those that stood there at first stay the same people when others join them. */
function readPeople(entry: unknown, first: PropertyValue): unknown {
  const known = new Map((Array.isArray(first) ? first : []).map((person) => [personNameOf(person), person]));
  const names = typeof entry === 'string' ? entry.split(',').map((name) => name.trim()) : [];
  return names.some((name) => known.has(name)) ? names.filter(Boolean).map((name) => known.get(name) ?? name) : entry;
}

/** The values that a submitted form gives to its row: what was entered, and all else that stood in its fields. */
export function submittedValues(
  fields: readonly SchemaProperty[],
  first: DatabaseRow,
  entered: FormEntries,
): RowProperties {
  const shown = firstEntries(fields, first);
  const isLeft = ({ property_id: id }: SchemaProperty) => !(id in entered) && !isBlank(shown[id]);
  const left = fields.filter(isLeft).map((property) => [property.property_id, compileStoredAccessor(property)(first)]);
  const others = fields.filter((property) => !isLeft(property));
  const numbers = others
    .filter(({ property_type }) => kindOf(property_type) === 'number')
    .map((property) => [property.property_id, readNumberField(String(entered[property.property_id] ?? ''), property)]);
  const people = others
    .filter(({ property_type }) => kindOf(property_type) === 'people')
    .map((property) => [
      property.property_id,
      readPeople(entered[property.property_id], getPropertyValue(first, property)),
    ]);
  const values = { ...entered, ...Object.fromEntries([...numbers, ...people]) };
  return { ...Object.fromEntries(left), ...buildRowPropertiesFromValues(others, values, ON_DEVICE) };
}
