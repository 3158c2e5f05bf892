/*
 * Ties a label, an input and an optional hint together by id, and gives its owner the typed text
 * instead of the event. Other input props are spread last, so a `placeholder` from the caller
 * replaces the label used by default.
 */
import type { ComponentProps, ReactNode } from 'react';
import { Input } from '../../kit/Input';
import styles from './forms.module.css';

interface FieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  id: string;
  label: string;
  hint?: ReactNode;
  onChange: (value: string) => void;
}

/** A labeled line to fill in. */
export function Field({ id, label, hint, onChange, ...props }: FieldProps) {
  // A falsy hint, such as the `false` from `EmailForm`, gives no id, as no paragraph is drawn for
  // it.
  const hintId = hint ? `${id}-hint` : undefined;
  return (
    <div className={styles.field}>
      <label htmlFor={id}>{label}</label>
      <Input
        id={id}
        placeholder={label}
        aria-describedby={hintId}
        onChange={(event) => onChange(event.target.value)}
        {...props}
      />
      {hint && (
        <p id={hintId} className={styles.hint}>
          {hint}
        </p>
      )}
    </div>
  );
}
