import type { ReactNode } from 'react';
import styles from './ScreenHeader.module.css';

interface ScreenHeaderProps {
  /** A quiet line above the title. */
  kicker?: string;
  title: ReactNode;
  description?: ReactNode;
  /** Buttons or a status; they stand beside the title, or below it where there is no room. */
  children?: ReactNode;
}

/** The heading of a whole screen. */
export function ScreenHeader({ kicker, title, description, children }: ScreenHeaderProps) {
  return (
    <header className={styles.header}>
      <div className={styles.texts}>
        {kicker && <p className={styles.kicker}>{kicker}</p>}
        <h1>{title}</h1>
        {description && <p className={styles.description}>{description}</p>}
      </div>
      {children}
    </header>
  );
}
