/*
 * Offers a button that gives way to a text field, and hands the typed name to `onCreate` on Enter
 * or a press of the check button. The text is also mirrored into the ref `typed`, from which the
 * parent reads it when somebody presses beside the list. Focus follows each switch between button
 * and field.
 */
import { Check, Plus, X } from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { cx } from '../../../kit';
import popup from '../../../kit/popup.module.css';
import styles from './options.module.css';

interface OptionCreatorProps {
  /** What the field starts with: a name that was searched for and not found. */
  suggestion: string;
  onCreate: (name: string) => void;
  /** What is typed, which a press beside the list creates as well. */
  typed: RefObject<string>;
}

/** The button at the end of the list, which turns into a field for the new option's name. */
export function OptionCreator({ suggestion, onCreate, typed }: OptionCreatorProps) {
  // Null means that the button is shown; an empty string is an open field with nothing in it.
  const [name, setName] = useState<string | null>(null);
  const field = useRef<HTMLInputElement>(null);
  const opener = useRef<HTMLButtonElement>(null);
  const isOpen = name !== null;
  useEffect(() => {
    // Cancelling sets the name to null, which empties the ref, so a later press beside the list
    // doesn't find the abandoned name.
    typed.current = name ?? '';
  }, [typed, name]);
  const wasOpen = useRef(false);
  // Each switch removes the element that had the focus, so its successor must take it. `wasOpen`
  // keeps the button from taking the focus when the list first appears, and may be updated only
  // after it was compared.
  useEffect(() => {
    if (isOpen) field.current?.focus();
    else if (wasOpen.current) opener.current?.focus();
    wasOpen.current = isOpen;
  }, [isOpen]);

  if (name === null) {
    return (
      <button
        ref={opener}
        type="button"
        data-choice
        className={cx(popup.line, styles.quiet, styles.create)}
        onClick={() => setName(suggestion)}
      >
        <Plus aria-hidden />
        Create option
      </button>
    );
  }

  const create = () => {
    // Enter reaches this even while the check button is disabled, so blank names are stopped here
    // as well. The name is passed on with its outer spaces.
    if (name.trim()) onCreate(name);
  };
  return (
    <div className={styles.creator}>
      <input
        ref={field}
        type="text"
        placeholder="Option name"
        aria-label="Option name"
        value={name}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' && event.key !== 'Escape') return;
          event.preventDefault();
          // Otherwise Escape would go on to ChoiceDropdown and close the whole list instead of
          // this field alone. Other keys do go on, so Tab and the arrows work as elsewhere in the
          // list.
          event.stopPropagation();
          if (event.key === 'Enter') create();
          else setName(null);
        }}
      />
      <button
        type="button"
        className={styles.tool}
        aria-label="Create option"
        title="Create option"
        disabled={!name.trim()}
        onClick={create}
      >
        <Check aria-hidden />
      </button>
      <button
        type="button"
        className={styles.tool}
        aria-label="Cancel option creation"
        title="Cancel option creation"
        onClick={() => setName(null)}
      >
        <X aria-hidden />
      </button>
    </div>
  );
}
