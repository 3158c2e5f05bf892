/*
 * A native textarea with the shared field styles; the caller's class joins them instead of
 * replacing them.
 */
import type { ComponentProps } from 'react';
import { cx } from './cx';
import styles from './field.module.css';

export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return <textarea className={cx(styles.field, styles.textarea, className)} {...props} />;
}
Textarea.displayName = 'Textarea';
