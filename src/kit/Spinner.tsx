import type { ComponentProps } from 'react';
import { cx } from './cx';
import styles from './Spinner.module.css';

export type SpinnerProps = ComponentProps<'span'> & { size?: 'default' | 'sm' | 'lg' | 'xl' };

/** Decoration beside a text that says what is going on; alone it needs `role="status"` and a label. */
export function Spinner({ size = 'default', className, ...props }: SpinnerProps) {
  return (
    <span
      aria-hidden={props.role ? undefined : true}
      className={cx(styles.spinner, styles[size], className)}
      {...props}
    />
  );
}
