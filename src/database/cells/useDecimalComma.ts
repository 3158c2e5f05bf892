import { type InputEvent, useRef } from 'react';

/** What a number field keeps of a pasted text: the first of several dots. */
const leftOf = (text: string) => text.replace(/[^\d.+-]/g, '').replace(/(?<=\..*)\./g, '');

/**
 * Number fields of browsers that write 12.5 drop a comma, and "12,5" becomes 125. This reads it as it was meant: only
 * three digits after a comma are thousands.
 */
export function useDecimalComma() {
  const comma = useRef<{ before: string; hasDigits: boolean } | null>(null);
  return {
    watchComma: ({ data, currentTarget: { value } }: InputEvent<HTMLInputElement>) => {
      const at = data.lastIndexOf(',');
      if (at >= 0) {
        // A pasted text takes the place of the selected number.
        const isTyped = data === ',';
        comma.current = { before: isTyped ? value : leftOf(data.slice(0, at)), hasDigits: !isTyped };
      } else if (comma.current) {
        const { before, hasDigits } = comma.current;
        // Without the digits behind it, the comma is gone too: another number is being typed or pasted.
        const isGone = data.length > 1 || !value.startsWith(before) || (hasDigits && value === before);
        comma.current = isGone ? null : { before, hasDigits: true };
      }
    },
    readComma: (text: string): string => {
      const whole = comma.current?.before;
      if (!whole || !text.startsWith(whole)) return text;
      const rest = text.slice(whole.length);
      // Dots before a comma part the thousands, so that no comma does. No thousands follow a zero.
      const isDecimal = /^\d+$/.test(rest) && (rest.length !== 3 || /^[+-]?0|\./.test(whole));
      return isDecimal ? `${whole.replace('.', '')}.${rest}` : text;
    },
  };
}
