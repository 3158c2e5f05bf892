/*
 * Builds the record of what an edit to one value starts from, together with a function that turns
 * any value of that property into text for display.
 */
import { ON_DEVICE } from '../../database/engine/dates/calendar';
import { compileJoinedReader } from '../../database/engine/values/joinedValues';
import { getPropertyValue } from '../../database/engine/values/values';
import { compileValueText } from '../../database/engine/values/valueText';
import type { DatabaseRow, PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import type { EditOrigin } from '../../shared/records';

/** What a value of a row or page is changed from. */
export function originOfValue(property: SchemaProperty, stored: PropertyValue): EditOrigin {
  const read = compileJoinedReader(property);
  // Where the property has a joined reader, only what it reads counts as the origin; otherwise the
  // stored value itself does, marked as whole.
  return {
    ...(read ? { from: read(stored) } : { from: stored, isWhole: true }),
    sent: [],
    name: property.property_name,
    toText(value) {
      // The readers work on rows, so the value is wrapped in a throwaway row that holds nothing
      // else.
      const row = { id: '', properties: { [property.property_id]: value } } as DatabaseRow;
      return compileValueText(property, ON_DEVICE)(getPropertyValue(row, property));
    },
  };
}
