import { decimalSignOf } from '../../engine/values/numberText';
import { toNumberValue } from '../../engine/values/plainValues';
import { readTypedNumber } from '../../engine/values/typedNumbers';

/** The number that was typed into a field, where "1.250" means what it does in the device's language. */
export const readNumberField = (typed: string): number | null | undefined => readTypedNumber(typed, decimalSignOf());

/** What a field shows of a stored number, so that it means the same when it is left or gone on with. */
export function numberFieldText(stored: unknown): string {
  const text = String(stored ?? '');
  const isDecimal = decimalSignOf() === 'comma' && toNumberValue(text) !== null && !text.includes('e');
  return isDecimal ? text.replace('.', ',') : text;
}
