/*
 * Renders inline text in a span whose classes carry tone and size, while the flags wrap the
 * children in semantic elements.
 */
import type { ComponentProps, ReactNode } from 'react';
import { cx } from './cx';
import styles from './Text.module.css';

interface TextProps extends ComponentProps<'span'> {
  type?: 'secondary' | 'success' | 'warning' | 'danger';
  size?: 'sm' | 'default' | 'lg' | 'xl';
  strong?: boolean;
  mark?: boolean;
  code?: boolean;
  delete?: boolean;
  underline?: boolean;
}

export function Text({
  type,
  size = 'default',
  strong,
  mark,
  code,
  delete: deleted,
  underline,
  className,
  children,
  ...props
}: TextProps) {
  // Each flag wraps what the ones before it built, so the order of these lines fixes the nesting:
  // with `strong` and `code`, the code element encloses the strong one.
  let content: ReactNode = children;
  if (strong) content = <strong>{content}</strong>;
  if (mark) content = <mark className={styles.mark}>{content}</mark>;
  if (code) content = <code className={styles.code}>{content}</code>;
  if (deleted) content = <del>{content}</del>;
  if (underline) content = <u>{content}</u>;
  return (
    <span className={cx(styles.text, type && styles[type], styles[`size-${size}`], className)} {...props}>
      {content}
    </span>
  );
}
