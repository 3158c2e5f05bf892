import type { ComponentProps } from 'react';
import { cx } from './cx';
import styles from './StatusBadge.module.css';

export type BadgeVariant = 'success' | 'error' | 'warning' | 'neutral';

/** A state or a short fact in a small pill. */
export function StatusBadge({
  variant = 'neutral',
  className,
  ...props
}: ComponentProps<'span'> & { variant?: BadgeVariant }) {
  return <span className={cx(styles.badge, className)} data-variant={variant} {...props} />;
}
