import type { RowProperties, SchemaProperty } from '../../../shared/databaseTypes';
import { getDefaultsFromFilter } from '../../engine/rows/rows';
import { getPropertyOptions } from '../../engine/values/values';
import type { ViewRecord } from '../stores/viewStore';

/** What a new row starts with. A template's values go between the two: over `defaults`, under `values`. */
export function newRowValues(
  schema: readonly SchemaProperty[],
  view: ViewRecord | undefined,
  given: RowProperties = {},
): { defaults: RowProperties; values: RowProperties } {
  const statuses = schema.flatMap((property) => {
    const [first] = property.property_type === 'status' ? getPropertyOptions(property) : [];
    return first ? [[property.property_id, first.id ?? first.name]] : [];
  });
  // The filter's values keep the row in the view that it was added to.
  return {
    defaults: Object.fromEntries(statuses),
    values: { ...getDefaultsFromFilter(view?.query?.filter, schema), ...given },
  };
}
