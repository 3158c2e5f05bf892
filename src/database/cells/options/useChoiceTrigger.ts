import { type KeyboardEvent, type MouseEvent, type RefObject, useRef, useState } from 'react';
import { leadTo, passKeyOn, pressAtRest } from '../restingFocus';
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
    if (returnFocus && button.current) leadTo(button.current, 'closed');
  };

  const goOn = (event: KeyboardEvent) => {
    setOpenedBy(null);
    passKeyOn(event, button.current, 'entered');
  };

  const onClick = (event: MouseEvent) => {
    event.stopPropagation();
    if (isOpen) close();
    else setOpenedBy('press');
  };

  const onKeyDown = (event: KeyboardEvent) => {
    // After a press on a tag beside it, the button has the focus while its list is open.
    if (isOpen && event.key === 'Escape') {
      event.stopPropagation();
      return close();
    }
    const search = () => setOpenedBy('key');
    pressAtRest(event, search, isOpen ? close : search);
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
