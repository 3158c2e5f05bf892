import type { SchemaProperty } from '../../../shared/databaseTypes';
import { decimalSignIn } from '../../engine/values/format';
import { withDecimalSign } from '../../engine/values/numberText';
import { toNumberValue } from '../../engine/values/plainValues';
import { readTypedNumber } from '../../engine/values/typedNumbers';

/** The number that was typed into a field for a property, where "1.250" means what it does in the device's language. */
export const readNumberField = (typed: string, property: SchemaProperty): number | null | undefined =>
  readTypedNumber(typed, decimalSignIn(property));

/** What a field shows of a stored number, so that it means the same when it is left or gone on with. */
export function numberFieldText(stored: unknown, property: SchemaProperty): string {
  const text = String(stored ?? '');
  const isDecimal = toNumberValue(text) !== null && !text.includes('e');
  return isDecimal ? withDecimalSign(text, decimalSignIn(property)) : text;
}
