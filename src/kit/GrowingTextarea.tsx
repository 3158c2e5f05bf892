import type { ComponentProps } from 'react';
import styles from './GrowingTextarea.module.css';

/** Is as high as its lines: not every browser can do that by itself, but a copy of the text behind the field can. */
export function GrowingTextarea({ value, className, ...props }: ComponentProps<'textarea'> & { value: string }) {
  return (
    <span className={styles.growing}>
      <textarea rows={1} value={value} className={className} {...props} />
      <span aria-hidden className={className} data-text={`${value || ' '}\n`} />
    </span>
  );
}
