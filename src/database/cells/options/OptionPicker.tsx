import { ChevronDown, Plus, X } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useRef, useState } from 'react';
import { cx, isTypedKey } from '../../../kit';
import { isRecord } from '../../../shared/objects';
import { OptionDropdown } from './OptionDropdown';
import { OptionPill } from './OptionPill';
import styles from './options.module.css';
import { resolveSelectOption } from './optionValues';
import { type OptionHost, useOptionList } from './useOptionList';

interface OptionPickerProps extends OptionHost {
  /** Receives the button that opens the options. */
  focusRef?: RefObject<HTMLElement | null>;
}

const nameOf = (option: unknown) => String((isRecord(option) ? option.name : option) ?? '');

/** The value of a select, status or multi-select property, and the list to choose it from. */
export function OptionPicker({ focusRef, ...host }: OptionPickerProps) {
  const { property, value } = host;
  const list = useOptionList(host);
  const anchor = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [openedBy, setOpenedBy] = useState<'press' | 'key' | null>(null);
  const isOpen = openedBy !== null;

  const entries = Array.isArray(value) ? value : [];
  const chosen = list.isMultiple ? null : resolveSelectOption(value, list.options);
  const label = `${property.property_name || property.name || 'Property'} property`;
  const names = list.isMultiple ? entries.map(nameOf).join(', ') || 'Empty' : nameOf(chosen);

  const close = (returnFocus = true) => {
    setOpenedBy(null);
    if (returnFocus) button.current?.focus({ preventScroll: true });
  };

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape' && isOpen) {
      event.stopPropagation();
      close();
    } else if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault();
      event.stopPropagation();
      if (isOpen) close();
      else setOpenedBy('key');
    } else if (!isOpen && isTypedKey(event)) {
      // The search field takes the focus before the character is written, so that it lands there.
      event.stopPropagation();
      setOpenedBy('key');
    }
  };

  return (
    <div ref={anchor} className={cx(styles.picker, list.isMultiple && styles.multiple)}>
      <button
        ref={(element) => {
          button.current = element;
          if (focusRef) focusRef.current = element;
        }}
        type="button"
        className={styles.trigger}
        aria-label={names ? `${label}: ${names}` : label}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        onClick={(event) => {
          event.stopPropagation();
          if (isOpen) close();
          else setOpenedBy('press');
        }}
        onKeyDown={onKeyDown}
      />
      <div className={styles.chosen}>
        {list.isMultiple ? (
          <>
            {entries.map((entry, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same option can be stored twice, and a click removes one
              <OptionPill key={index} name={nameOf(entry)} color={isRecord(entry) ? entry.color : undefined}>
                <button
                  type="button"
                  className={styles.removeEntry}
                  tabIndex={-1}
                  aria-label={`Remove ${nameOf(entry)}`}
                  onClick={(event) => {
                    event.stopPropagation();
                    host.onUpdate?.(entries.filter((_, place) => place !== index));
                  }}
                >
                  <X aria-hidden />
                </button>
              </OptionPill>
            ))}
            <Plus data-quiet className={styles.hint} aria-hidden />
          </>
        ) : chosen ? (
          <OptionPill name={names} color={chosen.color} />
        ) : (
          <span data-quiet className={styles.placeholder}>
            Select an option
            <ChevronDown aria-hidden />
          </span>
        )}
      </div>
      {isOpen && (
        <OptionDropdown anchor={anchor} list={list} host={host} focusSearch={openedBy === 'key'} onClose={close} />
      )}
    </div>
  );
}
