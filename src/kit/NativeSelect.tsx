/*
 * Renders a select from a flat list of options and reports the chosen value with its own type.
 * Options without a group come first, wherever they stand in the list, followed by one optgroup
 * for each group.
 */
import type { ComponentProps } from 'react';
import { cx } from './cx';
import styles from './field.module.css';

export interface NativeOption<Value extends string = string> {
  value: Value;
  label: string;
  disabled?: boolean;
  /** Options of the same group are listed under this heading. */
  group?: string;
}

export interface NativeSelectProps<Value extends string> extends Omit<ComponentProps<'select'>, 'value' | 'onChange'> {
  options: readonly NativeOption<Value>[];
  value: string;
  onValueChange: (value: Value) => void;
}

/** The platform's own select, for dense forms with plain text choices. */
export function NativeSelect<Value extends string>({
  options,
  onValueChange,
  className,
  ...select
}: NativeSelectProps<Value>) {
  const optionsOf = (group: string | undefined) =>
    options
      .filter((option) => option.group === group)
      .map(({ value, label, disabled }) => (
        <option key={value} value={value} disabled={disabled}>
          {label}
        </option>
      ));
  // An option without a group yields an empty array, which flatMap drops. The set keeps first-seen
  // order, so groups B, A, B are listed as B, A.
  const groups = new Set(options.flatMap(({ group }) => group ?? []));
  return (
    <select
      {...select}
      className={cx(styles.field, styles.select, className)}
      onChange={({ target }) => {
        // The DOM gives back a plain string; finding its option restores the Value type without a
        // cast.
        const chosen = options.find(({ value }) => value === target.value);
        if (chosen) onValueChange(chosen.value);
      }}
    >
      {optionsOf(undefined)}
      {[...groups].map((group) => (
        <optgroup key={group} label={group}>
          {optionsOf(group)}
        </optgroup>
      ))}
    </select>
  );
}
