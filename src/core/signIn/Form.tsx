import type { ReactNode } from 'react';
import styles from './forms.module.css';

/** The screen checks the fields itself, so that a mistake is told in its own words and not the browser's. */
export function Form({ onSubmit, children }: { onSubmit: () => void; children: ReactNode }) {
  return (
    <form
      className={styles.form}
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      {children}
    </form>
  );
}
