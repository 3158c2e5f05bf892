import type { PropertyType, SchemaProperty } from '../../../shared/databaseTypes';
import { CHECKBOX_TYPES, DATE_TYPES, NUMBER_TYPES, typesHolding } from './propertyTypes';

/** The properties of a schema whose type is one of the given, in schema order. */
function ofTypes(types: readonly PropertyType[]) {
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

export const getDateProperties = ofTypes(DATE_TYPES);
export const getFilesProperties = ofTypes(typesHolding('files'));
export const getPlaceProperties = ofTypes(typesHolding('place'));
export const getNumberProperties = ofTypes(NUMBER_TYPES);
export const getPeopleProperties = ofTypes(typesHolding('people'));
export const getOptionProperties = ofTypes(typesHolding('option', 'options'));
export const getBoardGroupProperties = ofTypes(typesHolding('option'));
export const getTimelineGroupProperties = ofTypes(typesHolding('option', 'options', 'people'));
export const getCheckboxProperties = ofTypes(CHECKBOX_TYPES);
export const getChartGroupProperties = ofTypes(CHART_GROUP_TYPES);

export function getNonTitleProperties(schema: readonly SchemaProperty[]): SchemaProperty[] {
  return schema.filter((property) => property.property_type !== 'title');
}

/** What places the rows of a view on days: the chosen property, else the first date, else a time that every row has. */
export const findPlacingDate = (schema: readonly SchemaProperty[], chosenId: unknown): SchemaProperty | null =>
  schema.find(({ property_id }) => property_id === chosenId) ?? firstOfTypes(schema, DATE_TYPES);

/** The property whose type comes first in a list of types; the earlier in the schema among equals. */
export function firstOfTypes(schema: readonly SchemaProperty[], types: readonly PropertyType[]): SchemaProperty | null {
  for (const type of types) {
    const property = schema.find((candidate) => candidate.property_type === type);
    if (property) return property;
  }
  return null;
}
