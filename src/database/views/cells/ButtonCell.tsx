/*
 * Draws a button property as a clickable button in its cell. Label and colour come from the
 * property's configuration, not from the row's value, and a click hands the row, the property and
 * the cell's callbacks to the button engine.
 */
import { cx } from '../../../kit';
import { handleButtonClick, normalizeButtonConfig } from '../../engine/buttons';
import { propertyConfigOf } from '../values/valueTexts';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';

export function ButtonCell({ row, property, schema, onUpdateCell, onRowClick }: CellProps) {
  const { label, color } = normalizeButtonConfig(propertyConfigOf(property));
  return (
    <button
      type="button"
      className={cx('notion-db-button-cell-button', `notion-db-button-cell-button-${color}`, styles.button)}
      style={{ background: `var(--color-${color})` }}
      onClick={(event) => {
        // Keeps the click from also reaching handlers around the button.
        event.stopPropagation();
        handleButtonClick({
          row,
          property,
          properties: schema?.(),
          onUpdateCell,
          onRowClick: () => onRowClick?.(event, row),
        });
      }}
    >
      {label}
    </button>
  );
}
