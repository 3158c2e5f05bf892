/*
 * Draws a button property as a button with its configured label and color, and hands a press to
 * handleButtonClick together with what its actions may need: the row, the schema, a people search,
 * the cell update and the opening of the row. Failures come back through onFailure and are shown
 * as a notice.
 */
import { useNotification } from '../../core/notices/NotificationProvider';
import { cx } from '../../kit';
import { errorMessage } from '../../shared/errorText';
import { handleButtonClick, normalizeButtonConfig } from '../engine/rows/buttons';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { propertyConfigOf } from './values/valueTexts';

export function ButtonCell({ row, property, schema, onUpdateCell, onRowClick }: CellProps) {
  const { showNotification } = useNotification();
  const { label, color } = normalizeButtonConfig(propertyConfigOf(property));
  return (
    <button
      type="button"
      className={cx('notion-db-button-cell-button', `notion-db-button-cell-button-${color}`, styles.button)}
      style={{ background: `var(--color-${color})` }}
      onClick={(event) => {
        event.stopPropagation();
        handleButtonClick({
          row,
          property,
          properties: schema?.(),
          // Loaded on demand, so a table with buttons does not fetch this module until a search
          // for people is asked for.
          findPeople: async (names) => (await import('../session/importedPeople')).findPeople(names),
          onUpdateCell,
          onRowClick: () => onRowClick?.(event, row),
          onFailure: (error) => showNotification({ message: errorMessage(error) }),
        });
      }}
    >
      {label}
    </button>
  );
}
