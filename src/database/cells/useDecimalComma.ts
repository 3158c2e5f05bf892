import { type InputEvent, useRef } from 'react';

/**
 * Number fields of browsers that write 12.5 drop a comma, and "12,5" becomes 125. This reads it as it was meant: only
 * three digits after a comma are thousands.
 */
export function useDecimalComma() {
  const beforeComma = useRef<string | null>(null);
  return {
    watchComma: ({ data, currentTarget }: InputEvent<HTMLInputElement>) => {
      const at = data?.lastIndexOf(',') ?? -1;
      // A pasted text takes the place of the selected number.
      if (at >= 0) beforeComma.current = data === ',' ? currentTarget.value : data.slice(0, at).replaceAll(',', '');
    },
    readComma: (text: string): string => {
      const whole = beforeComma.current;
      if (!whole || !text.startsWith(whole)) return text;
      const rest = text.slice(whole.length);
      return /^\d+$/.test(rest) && rest.length !== 3 ? `${whole}.${rest}` : text;
    },
  };
}
