import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { cx } from '../../../kit';
import { Pressable } from '../../../kit/Pressable';
import { useOutsidePress } from '../../../kit/useOutsidePress';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { kindOf, normalizePropertyType, type ValueKind } from '../../engine/values/propertyTypes';
import { isComputedProperty } from '../../engine/values/values';
import { isInDatePopover } from '../dates';
import { isReadOnlyKind } from '../ReadOnlyCells';
import { useRefusedText } from '../refusedTexts';
import styles from './values.module.css';
import { propertyNameOf } from './valueTexts';

interface InlineValueProps {
  row: DatabaseRow;
  property: SchemaProperty;
  /** The value as text; each view cuts and formats it in its own way. */
  text: string;
  placeholder?: string;
  /** The cell that edits the value. */
  renderCell: (row: DatabaseRow, property: SchemaProperty) => ReactNode;
}

/** Values that are changed by a click on what they show, and authors, whose names their cell looks up. */
const ALWAYS_LIVE: readonly ValueKind[] = ['checkbox', 'button', 'option', 'options', 'author'];

/** Lists of choices, date pickers and dialogs stand outside the cell that opens them. */
const isInEditorsPopup = (element: Element | null): boolean =>
  isInDatePopover(element) || Boolean(element?.closest('.notion-property-dropdown, [data-isolated-dialog]'));

/**
 * A value on a card or in a line: text until it is pressed, then its cell, until the focus leaves that. What was typed and
 * cannot be stored stays in its cell.
 */
export function InlineValue({ row, property, text, placeholder = '', renderCell }: InlineValueProps) {
  const [isOpen, setOpen] = useState(false);
  const [refused] = useRefusedText(row.id, property.property_id);
  const resting = useRef<HTMLDivElement>(null);
  const wasOpen = useRef(false);
  const isPressedAway = useRef(false);
  // An editor that closes takes the focus with it. Whoever pressed beside it has left the row.
  useEffect(() => {
    const hasLostFocus = wasOpen.current && document.activeElement === document.body && !isPressedAway.current;
    if (hasLostFocus) resting.current?.focus({ preventScroll: true });
    wasOpen.current = isOpen;
    isPressedAway.current = false;
  }, [isOpen]);
  const type = normalizePropertyType(property.property_type);
  const kind = kindOf(type);
  if (ALWAYS_LIVE.includes(kind)) return renderCell(row, property);
  const className = cx(styles.text, !text && styles.placeholder);
  if (isReadOnlyKind(kind) || (type === 'formula' && !isComputedProperty(property))) {
    return <span className={cx(className, styles.fixed)}>{text || placeholder}</span>;
  }
  // Its cell has tools, such as one that computes the value again, but no editor.
  const isComputed = kind === 'result';
  if (isOpen || refused !== undefined) {
    return (
      <OpenValue isPressedAway={isPressedAway} onEnter={() => setOpen(true)} onLeave={() => setOpen(false)}>
        {renderCell(row, property)}
      </OpenValue>
    );
  }
  return (
    <Pressable
      ref={resting}
      label={`${isComputed ? 'Open' : 'Edit'} ${propertyNameOf(property, 'value')}: ${text || placeholder || 'empty'}`}
      className={className}
      onPress={() => setOpen(true)}
    >
      {text || placeholder}
    </Pressable>
  );
}

interface OpenValueProps {
  /** Whether the last press was beside the value and all that belongs to it. */
  isPressedAway: RefObject<boolean>;
  onEnter: () => void;
  onLeave: () => void;
  children: ReactNode;
}

function OpenValue({ isPressedAway, onEnter, onLeave, children }: OpenValueProps) {
  const box = useRef<HTMLDivElement>(null);
  const frame = useRef(0);
  // The press that opened the cell also starts its edit, where the cell says what does that. Any other control may undo
  // something, so it only gets the focus.
  useLayoutEffect(() => {
    const opener = box.current?.querySelector<HTMLElement>('[data-opens-value]');
    if (opener && !(opener instanceof HTMLTextAreaElement)) return opener.click();
    (opener ?? box.current?.querySelector<HTMLElement>('button, a[href], [role="button"]'))?.focus();
  }, []);
  useEffect(() => () => cancelAnimationFrame(frame.current), []);

  useOutsidePress(box, ({ target }) => {
    isPressedAway.current = target instanceof Element && !isInEditorsPopup(target);
  });

  const isInside = (element: Element | null) => box.current?.contains(element) || isInEditorsPopup(element);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only watches where the focus goes
    <div
      ref={box}
      className={styles.inline}
      onFocus={onEnter}
      onBlur={() => {
        cancelAnimationFrame(frame.current);
        frame.current = requestAnimationFrame(() => {
          if (!isInside(document.activeElement)) onLeave();
        });
      }}
    >
      {children}
    </div>
  );
}
