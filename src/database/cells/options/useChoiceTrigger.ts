import { type KeyboardEvent, type MouseEvent, type RefObject, useRef, useState } from 'react';
import { effectOn, letKeysLeadOn, passKeyOn } from '../restingFocus';
import styles from './options.module.css';

/** What a list of choices gets from the value that has opened it. */
export interface ChoiceDropdownHost {
  /** The element that it is anchored to. */
  anchor: RefObject<HTMLElement | null>;
  /** Opened by a key: what is typed next is searched for. */
  focusSearch: boolean;
  /** After a press elsewhere the focus stays there. */
  onClose: (returnFocus?: boolean) => void;
  /** Closes, and the key leads on from the value. */
  onLeadOn: (event: KeyboardEvent) => void;
}

/** The button that covers a value and opens its list of choices. `dropdown` is null while the list is closed. */
export function useChoiceTrigger() {
  const anchor = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const [openedBy, setOpenedBy] = useState<'press' | 'key' | null>(null);
  const isOpen = openedBy !== null;

  const close = (returnFocus = true) => {
    setOpenedBy(null);
    if (!returnFocus) return;
    button.current?.focus({ preventScroll: true });
    letKeysLeadOn(false);
  };

  const goOn = (event: KeyboardEvent) => {
    setOpenedBy(null);
    if (button.current) passKeyOn(event, button.current);
  };

  const onClick = (event: MouseEvent) => {
    event.stopPropagation();
    if (isOpen) close();
    else setOpenedBy('press');
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const effect = effectOn(event);
    if (effect === 'open') event.preventDefault();
    const isClosing = isOpen && (effect === 'open' || effect === 'drop');
    if (!isClosing && (isOpen || (effect !== 'open' && effect !== 'begin' && effect !== 'end'))) return;
    event.stopPropagation();
    if (isClosing) close();
    // The search field takes the focus before a character is written, so that it lands there.
    else setOpenedBy('key');
  };

  const dropdown: ChoiceDropdownHost | null = isOpen
    ? { anchor, focusSearch: openedBy === 'key', onClose: close, onLeadOn: goOn }
    : null;
  return {
    anchor,
    trigger: {
      ref: button,
      className: styles.trigger,
      'aria-haspopup': 'listbox' as const,
      'aria-expanded': isOpen,
      onClick,
      onKeyDown,
    },
    dropdown,
  };
}
