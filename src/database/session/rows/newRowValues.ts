import type { DatabaseAccessConfig, DatabaseRow, RowProperties, SchemaProperty } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { type Day, dayKey, today } from '../../engine/layouts/days';
import { layoutOf } from '../../engine/layouts/layouts';
import { isRowVisibleToUser } from '../../engine/rows/access';
import { getDefaultsFromFilter, getFirstStatuses } from '../../engine/rows/rows';
import { findPlacingDate, getPeopleProperties } from '../../engine/values/propertyLists';
import { toRichText } from '../../engine/values/text';
import { compileRawAccessor } from '../../engine/values/values';
import { currentViewOf, type ViewRecord, type ViewState } from '../stores/viewStore';

/** Some layouts show only rows with a date. */
function placeOnDay(schema: readonly SchemaProperty[], view: ViewRecord | undefined, day: Day): RowProperties {
  const dateSetting = layoutOf(view)?.dateSetting;
  if (!dateSetting) return {};
  const property = findPlacingDate(schema, view?.format[dateSetting]);
  return property?.property_type === 'date' ? { [property.property_id]: { start: dayKey(day) } } : {};
}

/** The day of a row that is added by hand: in a calendar one of the period that is shown. */
export const newRowDay = (state: ViewState): Day =>
  (currentViewOf(state)?.view_type === 'calendar' ? state.calendarDay : null) ?? today();

/** Filters name people by a text, while a row names them by id. Whoever a filter finds stands in one of the `rows`. */
function identifyPeople(values: RowProperties, schema: readonly SchemaProperty[], rows: readonly DatabaseRow[]) {
  const identified = { ...values };
  for (const property of getPeopleProperties(schema)) {
    const named = values[property.property_id];
    if (!Array.isArray(named)) continue;
    const known = rows.flatMap(compileRawAccessor(property)).filter(isRecord);
    identified[property.property_id] = named.map(
      (person) => known.find(({ name, email, id }) => id && person === (name || email || id)) ?? person,
    );
  }
  return identified;
}

/** Where only the people that a row names can see it, whoever adds it is one of them. */
export function nameMaker(values: RowProperties, access: DatabaseAccessConfig, userId: string | null): RowProperties {
  const { person_property_id: id } = access;
  const row = { id: '', properties: values };
  if (!id || !userId || isRowVisibleToUser({ row, userId, config: access })) return values;
  const named = values[id];
  return { ...values, [id]: [...(Array.isArray(named) ? named : []), { id: userId }] };
}

const isRelation = ({ property_type }: SchemaProperty) => property_type === 'relation';

/** What the rows are called that a new one is linked to, so that it passes the view's filter; by relation. */
export const getLinkedNames = (schema: readonly SchemaProperty[], view: ViewRecord | undefined): RowProperties =>
  getDefaultsFromFilter(view?.query?.filter, schema.filter(isRelation));

interface NewRowSource {
  given?: RowProperties;
  day?: Day;
  rows?: readonly DatabaseRow[];
  /** What a form or a file has a field for. An empty field is an empty value. */
  askedIds?: readonly string[];
}

/** What a new row starts with. A template's values go between the two: over `defaults`, under `values`. */
export function buildNewRowDefaults(
  schema: readonly SchemaProperty[],
  view: ViewRecord | undefined,
  { given = {}, day, rows = [], askedIds = [] }: NewRowSource,
): { defaults: RowProperties; values: RowProperties } {
  const asked = schema.filter(({ property_id }) => askedIds.includes(property_id));
  const empty = asked.map(({ property_id, property_type }) => [
    property_id,
    property_type === 'title' ? toRichText('') : null,
  ]);
  // The filter's values keep the row in the view that it was added to.
  const settable = schema.filter((property) => !isRelation(property));
  const filtered = identifyPeople(getDefaultsFromFilter(view?.query?.filter, settable), schema, rows);
  return {
    defaults: { ...getFirstStatuses(schema), ...(day !== undefined && placeOnDay(schema, view, day)) },
    values: { ...filtered, ...Object.fromEntries(empty), ...given },
  };
}
