import { type ChangeEvent, type CompositionEvent, type InputEvent, useRef } from 'react';

/** What a number field keeps of a pasted text: the first of several dots. */
const leftOf = (text: string) => text.replace(/[^\d.+-]/g, '').replace(/(?<=\..*)\./g, '');

type TextEvent = InputEvent<HTMLInputElement> | CompositionEvent<HTMLInputElement>;

interface Comma {
  before: string;
  hasDigits: boolean;
  /** The field shows a dot in its place. */
  isShown?: boolean;
}

/**
 * Number fields of browsers that write 12.5 drop a comma, and "12,5" becomes 125. This reads it as it was meant, and
 * shows it so: only three digits after a comma are thousands.
 */
export function useDecimalComma() {
  const comma = useRef<Comma | null>(null);
  const readComma = (text: string): string => {
    const { before: whole = '', isShown } = comma.current ?? {};
    if (!whole || !text.startsWith(whole)) return text;
    const behind = text.slice(whole.length);
    const rest = isShown ? behind.replace('.', '') : behind;
    if (!/^\d+$/.test(rest)) return text;
    // Dots before a comma part the thousands, so that no comma does. No thousands follow a zero.
    const isDecimal = rest.length !== 3 || /^[+-]?0|\./.test(whole);
    return isDecimal ? `${whole.replace('.', '')}.${rest}` : whole + rest;
  };
  const watchComma = ({ data, nativeEvent, currentTarget: { value } }: TextEvent) => {
    const at = data.lastIndexOf(',');
    if (at >= 0) {
      const isTyped = data === ',';
      const digits = leftOf(data.slice(at + 1));
      // What a keyboard has composed stands in the field already. A pasted text takes the place of the selected number.
      const isThere = isTyped || nativeEvent.type === 'compositionend';
      const before = isThere ? value.slice(0, value.length - digits.length) : leftOf(data.slice(0, at));
      comma.current = { before, hasDigits: !isTyped };
    } else if (comma.current) {
      const { before, hasDigits } = comma.current;
      // Without the digits behind it, the comma is gone too: another number is being typed or pasted.
      const isGone = data.length > 1 || !value.startsWith(before) || (hasDigits && value === before);
      comma.current = isGone ? null : { ...comma.current, hasDigits: true };
    }
  };
  const showComma = (field: HTMLInputElement) => {
    const { current } = comma;
    const text = readComma(field.value);
    if (!current) return;
    const isShown = current.isShown || text !== field.value;
    const before = isShown ? current.before.replace('.', '') : current.before;
    comma.current = text.includes('.') ? { ...current, before, isShown } : null;
    // Even the same text would move the caret to the end.
    if (text !== field.value) field.value = text;
  };
  return {
    watchComma,
    readComma,
    showComma,
    /** All that a number field needs which only reports its text. */
    commaProps: (onText: (text: string) => void) => {
      const report = (field: HTMLInputElement) => {
        showComma(field);
        onText(field.value);
      };
      return {
        onBeforeInput: watchComma,
        onCompositionEnd: (event: CompositionEvent<HTMLInputElement>) => {
          watchComma(event);
          report(event.currentTarget);
        },
        onChange: (event: ChangeEvent<HTMLInputElement>) => report(event.target),
      };
    },
  };
}
