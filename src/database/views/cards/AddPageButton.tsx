/*
 * A click starts `addDatabaseRow` of the surrounding session without waiting for it, and `onClick`
 * comes after the spread `addsRow` so that no handler in there can replace it.
 */
import { Plus } from 'lucide-react';
import { cx } from '../../../kit';
import { addsRow } from '../../cells/addsRow';
import { useDatabaseSession } from '../../session/session';
import styles from './cards.module.css';

export function AddPageButton({ className }: { className?: string }) {
  const { actions } = useDatabaseSession();
  return (
    <button
      type="button"
      className={cx(styles.add, className)}
      {...addsRow}
      onClick={() => void actions.addDatabaseRow()}
    >
      <Plus size={16} aria-hidden />
      Add a page
    </button>
  );
}
