import { type ComponentProps, useState } from 'react';
import { Input } from '.';

interface DraftFieldProps<Value> extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  value: Value | '';
  /** What a text means: trimmed, rounded, kept within limits. */
  parse: (text: string) => Value;
  onChange: (value: Value) => void;
}

/**
 * A field whose value is put in order as it is typed. The field itself keeps what was typed until it is left, so that a
 * blank between two words or the first digit of a longer number stays.
 */
export function DraftField<Value extends string | number>({
  value,
  parse,
  onChange,
  onFocus,
  onBlur,
  ...input
}: DraftFieldProps<Value>) {
  const [draft, setDraft] = useState<string | null>(null);
  return (
    <Input
      {...input}
      value={draft ?? value}
      onFocus={(event) => {
        setDraft(String(value));
        onFocus?.(event);
      }}
      onChange={(event) => {
        setDraft(event.target.value);
        onChange(parse(event.target.value));
      }}
      onBlur={(event) => {
        setDraft(null);
        onBlur?.(event);
      }}
    />
  );
}

/** A whole number within limits; the lowest for a text that holds no number. */
export function wholeNumberWithin(lowest: number, highest = Number.MAX_SAFE_INTEGER) {
  return (text: string) => Math.min(highest, Math.max(lowest, Math.trunc(Number(text)) || lowest));
}
