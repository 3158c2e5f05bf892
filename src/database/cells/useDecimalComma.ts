import { type InputEvent, useRef } from 'react';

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
        comma.current = { before: isTyped ? value : data.slice(0, at).replace(/[^\d.+-]/g, ''), hasDigits: !isTyped };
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
      return /^\d+$/.test(rest) && rest.length !== 3 ? `${whole}.${rest}` : text;
    },
  };
}
