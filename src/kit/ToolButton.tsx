import type { ComponentProps } from 'react';
import { cx } from './cx';
import styles from './ToolButton.module.css';

/** A small icon button. The label is its accessible name and, unless a title is given, its tooltip. */
export function ToolButton({ label, className, ...button }: ComponentProps<'button'> & { label: string }) {
  return <button type="button" title={label} aria-label={label} className={cx(styles.tool, className)} {...button} />;
}
