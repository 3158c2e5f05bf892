import type { SchemaProperty } from '../../../shared/databaseTypes';
import { entriesOf } from './chosenEntries';
import { compileTextReader } from './earlierValues';
import { kindOf, typesHolding, type ValueKind } from './propertyTypes';

/** Half of one address or number and half of another make no third one. */
export const TEXTS: ReadonlySet<string> = new Set(typesHolding('text'));
const LISTS: readonly ValueKind[] = ['options', 'people', 'files'];

/**
 * Reads a text or a list as it is laid together with what others have written there meanwhile. Gives nothing for a property
 * of other values, which replace each other.
 */
export function compileJoinedReader(property: SchemaProperty): ((stored: unknown) => string | unknown[]) | undefined {
  if (LISTS.includes(kindOf(property.property_type))) return entriesOf;
  return TEXTS.has(property.property_type) ? compileTextReader(property) : undefined;
}
