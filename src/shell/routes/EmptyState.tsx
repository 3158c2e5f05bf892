import type { ReactNode } from 'react';
import styles from './EmptyState.module.css';

interface EmptyStateProps {
  title: string;
  text?: string;
  icon?: ReactNode;
  /** "alert" for a failure, "status" while something is on its way. */
  role?: 'alert' | 'status';
  children?: ReactNode;
}

/** Says why a screen has nothing to show, and what to do next. */
export function EmptyState({ title, text, icon, role, children }: EmptyStateProps) {
  return (
    <div className={styles.box} role={role} aria-busy={role === 'status' || undefined}>
      {icon}
      <h1 className={styles.title}>{title}</h1>
      {text && <p className={styles.text}>{text}</p>}
      {children}
    </div>
  );
}
