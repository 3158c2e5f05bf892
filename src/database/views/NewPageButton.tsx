import { Plus } from 'lucide-react';
import { cx } from '../../kit';
import { useDatabaseSession } from '../session/session';
import styles from './NewPageButton.module.css';

interface NewPageButtonProps {
  buttonText?: string;
  variant?: 'toolbar' | 'table-row';
}

/** Adds a row and puts the cursor into its name. */
export function NewPageButton({ buttonText = 'New', variant = 'toolbar' }: NewPageButtonProps) {
  const { actions } = useDatabaseSession();
  return (
    <div className={cx('notion-db-toolbar-new-control', `is-${variant}`)}>
      <button
        type="button"
        className={variant === 'toolbar' ? styles.newButton : styles.newRow}
        aria-label="New page"
        onClick={() => void actions.addDatabaseRow()}
      >
        <Plus size={variant === 'toolbar' ? 14 : 16} aria-hidden />
        {buttonText}
      </button>
    </div>
  );
}
