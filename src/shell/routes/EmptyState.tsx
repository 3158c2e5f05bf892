import type { ReactNode } from 'react';
import styles from './EmptyState.module.css';

interface EmptyStateProps {
  title: string;
  text?: string;
  icon?: ReactNode;
  /** "alert" for a failure, "status" while loading. */
  role?: 'alert' | 'status';
  /** "h2" below the heading of a screen. */
  heading?: 'h1' | 'h2';
  children?: ReactNode;
}

/** Says why a screen has nothing to show, and what to do next. */
export function EmptyState({ title, text, icon, role, heading: Heading = 'h1', children }: EmptyStateProps) {
  return (
    <div className={styles.box} role={role} aria-busy={role === 'status' || undefined}>
      {icon}
      <Heading className={styles.title}>{title}</Heading>
      {text && <p className={styles.text}>{text}</p>}
      {children}
    </div>
  );
}
