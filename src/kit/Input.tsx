/*
 * Gives a native input the shared field styles, to which a caller's className is added.
 */
import type { ComponentProps } from 'react';
import { cx } from './cx';
import styles from './field.module.css';

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return <input className={cx(styles.field, styles.input, className)} {...props} />;
}
Input.displayName = 'Input';
