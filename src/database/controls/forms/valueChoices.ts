import type { SchemaProperty } from '../../../shared/databaseTypes';
import { compileNamedOptionFinder, isOptionId, normalizeSelectOptions } from '../../engine/values/options';
import { parseFormBoolean } from '../../engine/values/plainValues';
import { kindOf } from '../../engine/values/propertyTypes';
import { choicesOf } from './fields';

interface Choice {
  value: string;
  label: string;
}

const CHECKED = choicesOf({ true: 'Checked', false: 'Unchecked' });

/** The choices with the stored one, so that the control does not show another one in place of what is gone. */
export const withStoredChoice = (choices: readonly Choice[], value: string, label: string): Choice[] =>
  value === '' || choices.some((choice) => choice.value === value) ? [...choices] : [...choices, { value, label }];

interface ValueChoices {
  options: Choice[];
  value: string;
  /** Why the chosen one has no effect. */
  problem?: string;
}

/** A text such as "{{property.status}}" takes its value from the page that triggers the run. */
const hasToken = (value: string) => value.includes('{{');

/**
 * What a rule can choose from for a property, and which of it is chosen; null when the value is typed. Options are
 * stored by their ids, which outlive a new name; older rules name them.
 */
export function valueChoices(property: SchemaProperty | undefined, value: string): ValueChoices | null {
  if (property && kindOf(property.property_type) === 'checkbox') {
    const chosen = hasToken(value) ? value : String(parseFormBoolean(value) ?? value);
    return { options: withStoredChoice(CHECKED, chosen, chosen), value: chosen };
  }
  if (!property || kindOf(property.property_type) !== 'option') return null;
  const stored = normalizeSelectOptions(property.property_config.options);
  const option = compileNamedOptionFinder(stored)(value);
  const chosen = option?.id ?? value;
  const options = [{ value: '', label: 'No value' }, ...stored.map(({ id, name }) => ({ value: id, label: name }))];
  const isKnown = hasToken(value) || options.some((choice) => choice.value === chosen);
  const name = isOptionId(chosen, property.property_type) ? 'Deleted option' : chosen;
  return {
    options: withStoredChoice(options, chosen, isKnown ? chosen : name),
    value: chosen,
    problem: isKnown ? undefined : `"${property.property_name}" has no such option. Choose another one.`,
  };
}

/** A typed text means nothing to a property with choices, nor does a choice to another property. */
export const valueAfterPropertyChange = (
  value: string,
  before: SchemaProperty | undefined,
  after: SchemaProperty | undefined,
): string => (valueChoices(before, value) || valueChoices(after, value) ? '' : value);
