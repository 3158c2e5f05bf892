import type { ReactNode } from 'react';
import { cx } from '../../kit/cx';
import styles from './EmptyState.module.css';

interface EmptyStateProps {
  title: string;
  text?: string;
  icon?: ReactNode;
  /** "alert" for a failure, "status" while loading. */
  role?: 'alert' | 'status';
  /** "h2" below the heading of a screen. */
  heading?: 'h1' | 'h2';
  className?: string;
  children?: ReactNode;
}

/** Says why a screen has nothing to show, and what to do next. */
export function EmptyState({ title, text, icon, role, heading: Heading = 'h1', className, children }: EmptyStateProps) {
  return (
    <div className={cx(styles.box, className)} role={role} aria-busy={role === 'status' || undefined}>
      {icon}
      <Heading className={styles.title}>{title}</Heading>
      {text && <p className={styles.text}>{text}</p>}
      {children}
    </div>
  );
}
