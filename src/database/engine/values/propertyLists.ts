import type { PropertyType, SchemaProperty } from '../../../shared/databaseTypes';

/** The properties of a schema whose type is one of the given, in schema order. */
function ofTypes(...types: PropertyType[]) {
  return (schema: readonly SchemaProperty[]): SchemaProperty[] =>
    schema.filter((property) => types.includes(property.property_type));
}

/** The types that a chart can group by, in order of preference. */
export const CHART_GROUP_TYPES: readonly PropertyType[] = [
  'status',
  'select',
  'multi_select',
  'checkbox',
  'people',
  'date',
  'place',
  'title',
  'text',
  'rich_text',
];

export const getDateProperties = ofTypes('date', 'created_time', 'last_edited_time');
export const getFilesProperties = ofTypes('files');
export const getPlaceProperties = ofTypes('place');
export const getNumberProperties = ofTypes('number');
export const getPeopleProperties = ofTypes('people');
export const getOptionProperties = ofTypes('status', 'select', 'multi_select');
export const getBoardGroupProperties = ofTypes('status', 'select');
export const getTimelineGroupProperties = ofTypes('status', 'select', 'multi_select', 'people');
export const getCheckboxProperties = ofTypes('checkbox');
export const getChartGroupProperties = ofTypes(...CHART_GROUP_TYPES);

export function getNonTitleProperties(schema: readonly SchemaProperty[]): SchemaProperty[] {
  return schema.filter((property) => property.property_type !== 'title');
}

/** The property whose type comes first in a list of types; the earlier in the schema among equals. */
export function firstOfTypes(schema: readonly SchemaProperty[], types: readonly PropertyType[]): SchemaProperty | null {
  for (const type of types) {
    const property = schema.find((candidate) => candidate.property_type === type);
    if (property) return property;
  }
  return null;
}
