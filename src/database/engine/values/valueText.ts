import type { PropertyValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { formatComputedValue } from '../computed/display';
import { compileTimeTest } from '../dates/dates';
import { compileDateFormat, compileDateRangeFormat, formatNumberValue } from './format';
import { formatPlaceValue, formatUniqueIdValue, isChecked } from './plainValues';
import { holdsTime, kindOf } from './propertyTypes';
import { extractTextFromRichText } from './text';

/** What an option, a person or a file is called; the text of anything else. */
export function nameOf(element: unknown): string {
  if (!isRecord(element)) return extractTextFromRichText(element);
  return extractTextFromRichText(
    element.name || element.value || element.email || element.url || element.id || element,
  );
}

/** The same for each element of a list, or for a single value. */
export const namesOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(nameOf) : [nameOf(value)]);

/** Reads the typed values of a property as its cells show them, to whoever has only a line of text for them. */
export function compileValueText(property: SchemaProperty, time: TimeContext): (value: PropertyValue) => string {
  const config = property.property_config;
  switch (kindOf(property.property_type)) {
    case 'number':
      return (value) => formatNumberValue(value, config);
    case 'checkbox':
      return (value) => (isChecked(value) ? 'Checked' : 'Unchecked');
    case 'id':
      return formatUniqueIdValue;
    case 'place':
      return formatPlaceValue;
    case 'date': {
      const showsTime = compileTimeTest(property, time);
      const day = compileDateRangeFormat({ ...config, include_time: false }, time);
      const withTime = compileDateRangeFormat({ ...config, include_time: true }, time);
      return (value) => (showsTime(value) ? withTime : day)(value);
    }
    case 'time':
      return compileDateFormat(config, time);
    case 'option':
    case 'options':
    case 'people':
    case 'files':
      return (value) => namesOf(value).filter(Boolean).join(', ');
    case 'result':
    case 'links':
      return (value) => formatComputedValue(value, property, time);
    case 'text':
    case 'url':
    case 'contact':
    case 'author':
    case 'button':
      return nameOf;
  }
}

/** The same for what several rows have in common: a day, as the times of its rows differ. */
export const compileGroupText = (property: SchemaProperty, time: TimeContext): ((value: PropertyValue) => string) =>
  holdsTime(property.property_type)
    ? compileDateFormat({ ...property.property_config, include_time: false }, time)
    : compileValueText(property, time);
