/*
 * Draws one labelled row whose button opens a listbox of choices. The component keeps no state of
 * its own: the caller holds both the open flag and the chosen value, and hears of presses through
 * onToggle and onSelect. The button's ref goes to DateOptionsPortal, which places the list by it,
 * takes its width, and gives it the focus back on Escape and Tab.
 */
import { Check, ChevronDown } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { cx } from '../../../kit';
import popup from '../../../kit/popup.module.css';
import type { Choice } from '../../../shared/dateChoices';
import { DateOptionsPortal } from './DateOptionsPortal';
import styles from './dates.module.css';

interface DateOptionsMenuProps<Value extends string> {
  label: string;
  icon?: ReactNode;
  /** What the trigger says about the choice. */
  text: string;
  options: readonly Choice<Value>[];
  value: Value;
  isOpen: boolean;
  onToggle: (isOpen: boolean) => void;
  /**
   * A choice calls this alone and not onToggle, so the caller has to close the list itself.
   */
  onSelect: (value: Value) => void;
}

export function DateOptionsMenu<Value extends string>({
  label,
  icon,
  text,
  options,
  value,
  isOpen,
  onToggle,
  onSelect,
}: DateOptionsMenuProps<Value>) {
  const trigger = useRef<HTMLButtonElement>(null);
  return (
    <div className={cx(styles.row, styles.menuRow)}>
      <span className={styles.rowLabel}>
        {icon}
        {label}
      </span>
      <button
        ref={trigger}
        type="button"
        className={styles.button}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-label={`${label}: ${text}`}
        onClick={() => onToggle(!isOpen)}
      >
        <span className={styles.menuText}>{text}</span>
        <ChevronDown aria-hidden />
      </button>
      <DateOptionsPortal isOpen={isOpen} triggerRef={trigger} label={label} onClose={() => onToggle(false)}>
        {options.map((option) => (
          <button
            key={option.value}
            type="button"
            role="option"
            aria-selected={option.value === value}
            className={cx(popup.line, styles.menuOption)}
            onClick={() => {
              // The focus goes back before the choice is reported: the caller may close the list
              // in answer, and an option that is removed while it has the focus would drop it to
              // the document.
              trigger.current?.focus({ preventScroll: true });
              onSelect(option.value);
            }}
          >
            {option.label}
            {option.value === value && <Check aria-hidden />}
          </button>
        ))}
      </DateOptionsPortal>
    </div>
  );
}
