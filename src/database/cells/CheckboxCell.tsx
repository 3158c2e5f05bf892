import { useId } from 'react';
import { Checkbox } from '../../kit';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { restHere } from './restingFocus';

/** A box to check; on a row's page with a word beside it that can be pressed as well. */
export function CheckboxCell({ value, label, isOnRowPage, onSave }: CellProps & { onSave: (next: boolean) => void }) {
  const id = useId();
  const change = (next: boolean) => {
    onSave(next);
    restHere('entered');
  };
  return (
    <span className={styles.box}>
      <Checkbox id={id} aria-label={label} checked={Boolean(value)} onCheckedChange={change} />
      {isOnRowPage && (
        <label htmlFor={id} aria-hidden>
          {value ? 'Checked' : 'Unchecked'}
        </label>
      )}
    </span>
  );
}
