import { type ComponentProps, type ReactNode, useId } from 'react';
import { Checkbox, NativeSelect, type NativeSelectProps } from '../../../kit';
import { DraftField } from '../../../kit/DraftField';
import styles from './forms.module.css';

/** A label above its control, which takes the given id. */
export function Field({ label, children }: { label: string; children: (id: string) => ReactNode }) {
  const id = useId();
  return (
    <div className={styles.field}>
      <label htmlFor={id}>{label}</label>
      {children(id)}
    </div>
  );
}

export function SelectField<Value extends string>({ label, ...select }: NativeSelectProps<Value> & { label: string }) {
  return <Field label={label}>{(id) => <NativeSelect id={id} {...select} />}</Field>;
}

type InputProps<Value> = Omit<ComponentProps<'input'>, 'value' | 'onChange'> & {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
};

/** Keeps what is typed while it has the focus, so that its owner may trim the value. */
export function TextField({ label, ...input }: InputProps<string>) {
  return <Field label={label}>{(id) => <DraftField id={id} parse={String} {...input} />}</Field>;
}

/** Reports NaN for an empty field; its owner clamps the number or falls back to a default. */
export function NumberField({ label, ...input }: Omit<InputProps<number>, 'value'> & { value: number | '' }) {
  return (
    <Field label={label}>{(id) => <DraftField id={id} type="number" parse={Number.parseFloat} {...input} />}</Field>
  );
}

interface CheckFieldProps {
  label: string;
  checked: boolean;
  disabled?: boolean;
  onChange: (isChecked: boolean) => void;
}

export function CheckField({ label, onChange, ...checkbox }: CheckFieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox renders its input
    <label className={styles.check} data-disabled={checkbox.disabled || undefined}>
      <Checkbox {...checkbox} onCheckedChange={(isChecked) => onChange(isChecked)} />
      {label}
    </label>
  );
}

/** Fields side by side where there is room. */
export const FieldRow = ({ children }: { children: ReactNode }) => <div className={styles.row}>{children}</div>;

export const Hint = ({ children }: { children: ReactNode }) => <p className={styles.hint}>{children}</p>;

export function Alert({ id, children }: { id?: string; children: ReactNode }) {
  return (
    <p id={id} role="alert" className={styles.alert}>
      {children}
    </p>
  );
}

/** Choices from a record of labels by value. */
export const choicesOf = (labels: Readonly<Record<string, string>>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));
