/*
 * Draws the button below a column that shows a calculated result, or "Calculate" when there is
 * none, together with its menu of calculations. Whether the menu is open and which calculation is
 * chosen are the parent's to keep. A click on the button or a closing menu calls onToggle, and a
 * choice calls onSelect; the cell changes when new props arrive.
 */
import { Check } from 'lucide-react';
import { useRef } from 'react';
import { AnchoredMenu, cx, DropdownMenuItem } from '../../../kit';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { type ColumnCalculationResult, getCalculationOptions } from '../../engine/query/calculations';
import styles from './menus.module.css';

interface CalculationCellProps {
  property: SchemaProperty;
  summary?: ColumnCalculationResult | null;
  selectedCalculation?: string;
  isOpen: boolean;
  /**
   * Serves for opening and closing alike, so the parent has to flip its state for this column.
   */
  onToggle: (propertyId: string) => void;
  onSelect: (propertyId: string, calculationId: string) => unknown;
}

const PLACE = { margin: 8, gap: 4, side: 'above', maxHeight: 280 } as const;

/** What stands below a column: the result of a calculation over it, and the menu that picks the calculation. */
export function CalculationCell({
  property,
  summary,
  selectedCalculation = 'none',
  isOpen,
  onToggle,
  onSelect,
}: CalculationCellProps) {
  const trigger = useRef<HTMLButtonElement>(null);
  const id = property.property_id;
  // Without an id there is nothing to report to the callbacks, so no button appears. The ref above
  // must stay before this return, because hooks have to run in the same order on every render.
  if (!id) return null;
  const name = property.property_name || property.name || 'property';
  // For a column named Price with no calculation and no summary, the button is announced as "Add
  // calculation for Price: Calculate".
  const action = `${selectedCalculation === 'none' ? 'Add' : 'Change'} calculation for ${name}`;
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className={cx(styles.calculation, !summary && styles.noCalculation)}
        aria-label={`${action}: ${summary ? [summary.label, summary.value, summary.note].filter(Boolean).join(' ') : 'Calculate'}`}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => onToggle(id)}
      >
        {summary ? (
          <>
            <span>{summary.label}</span> <strong>{summary.value}</strong> {summary.note && <span>{summary.note}</span>}
          </>
        ) : (
          'Calculate'
        )}
      </button>
      {isOpen && (
        <AnchoredMenu
          label={`Calculation options for ${name}`}
          anchor={() => trigger.current}
          placement={PLACE}
          width="min(210px, 100vw - 16px)"
          className="notion-db-property-menu-dropdown"
          onClose={() => onToggle(id)}
        >
          {getCalculationOptions(property).map((option) => {
            const isChosen = option.id === selectedCalculation;
            return (
              <DropdownMenuItem
                key={option.id}
                role="menuitemradio"
                closeOnClick={false}
                aria-checked={isChosen}
                aria-label={`${option.label} ${name}`}
                onClick={() => {
                  // The item does not close the menu on a click, so it stays until the parent sets
                  // isOpen to false.
                  void onSelect(id, option.id);
                  // Puts the focus back on the button, so that the keyboard keeps its place if the
                  // menu goes away; preventScroll keeps the table from jumping.
                  trigger.current?.focus({ preventScroll: true });
                }}
              >
                {option.label}
                {isChosen && <Check className={styles.check} aria-hidden />}
              </DropdownMenuItem>
            );
          })}
        </AnchoredMenu>
      )}
    </>
  );
}
