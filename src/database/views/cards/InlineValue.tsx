import { type RefObject, useLayoutEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { Pressable } from '../../../kit/Pressable';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { hasField } from '../../cells/cellText';
import { isReadOnlyKind } from '../../cells/ReadOnlyCells';
import { useRefusedText } from '../../cells/refusedTexts';
import { effectOn, leadTo } from '../../cells/restingFocus';
import { goToEnd, isTextField } from '../../cells/valueField';
import { propertyNameOf } from '../../cells/values/valueTexts';
import { kindOf, type ValueKind } from '../../engine/values/propertyTypes';
import { isComputedProperty } from '../../engine/values/values';
import { useDatabaseSession } from '../../session/session';
import { isCell } from '../../session/stores/editStore';
import { useEditEnd } from '../shared/useEditEnd';
import { ViewCell } from '../shared/ViewCell';
import styles from './cards.module.css';

interface InlineValueProps {
  row: DatabaseRow;
  property: SchemaProperty;
  /** The value as text; each view cuts and formats it in its own way. */
  text: string;
}

/** Values that are changed by a click on what they show, and authors, whose names their cell looks up. */
const ALWAYS_LIVE: readonly ValueKind[] = ['checkbox', 'button', 'option', 'options', 'author'];

/**
 * A value on a card or in a line: its cell while that is edited, and a text otherwise. What was typed and cannot be stored
 * stays in its cell, which also offers to send again what could not be saved.
 */
export function InlineValue({ row, property, text }: InlineValueProps) {
  const { edit, rows, actions } = useDatabaseSession();
  const cell = { rowId: row.id, propertyId: property.property_id };
  const isEdited = useStore(edit, (state) => isCell(state.cell, cell.rowId, cell.propertyId));
  const hasFailed = useStore(rows, (state) => state.edits.get(row.id)?.[cell.propertyId]?.state === 'failed');
  const [refused] = useRefusedText(cell.rowId, cell.propertyId);
  const firstKey = useRef<KeyboardEvent>(null);
  const kind = kindOf(property.property_type);
  if (ALWAYS_LIVE.includes(kind)) return <ViewCell {...cell} />;
  const shown = text || 'Empty';
  const className = cx(styles.text, !text && styles.muted);
  if (isReadOnlyKind(kind) || (property.property_type === 'formula' && !isComputedProperty(property))) {
    return <span className={cx(className, styles.fixed)}>{shown}</span>;
  }
  if (isEdited || hasFailed || refused !== undefined)
    return <OpenValue {...cell} isEdited={isEdited} firstKey={firstKey} />;
  // The cell of a computed value has tools, such as one that computes it again, but no editor.
  const label = `${kind === 'result' ? 'Open' : 'Edit'} ${propertyNameOf(property, 'value')}: ${shown}`;
  return (
    <Pressable
      label={label}
      className={className}
      onPress={() => actions.moveTo(cell)}
      onKeyDown={(event) => {
        const effect = effectOn(event);
        const begins = effect === 'begin' && (hasField(property.property_type) || kind === 'people');
        if (!begins && effect !== 'end') return;
        firstKey.current = event.nativeEvent;
        actions.moveTo(cell);
      }}
    >
      {shown}
    </Pressable>
  );
}

interface OpenValueProps {
  rowId: string;
  propertyId: string;
  isEdited: boolean;
  /** The key that began the edit, if it is the first one of an entry. */
  firstKey: RefObject<KeyboardEvent | null>;
}

function OpenValue({ isEdited, firstKey, ...cell }: OpenValueProps) {
  const box = useRef<HTMLDivElement>(null);
  useEditEnd(isEdited ? box : null);
  useLayoutEffect(() => {
    const value = box.current;
    if (!value || !isEdited) return;
    const opener = value.querySelector<HTMLElement>('[data-opens-value]');
    const key = firstKey.current;
    firstKey.current = null;
    if (value.contains(document.activeElement)) return;
    // Any other control may undo something, so it only gets the focus.
    (opener ?? value.querySelector<HTMLElement>('button, a[href], [role="button"]'))?.focus();
    if (!key) opener?.click();
    if (!key && isTextField(opener)) goToEnd(opener);
    if (!key || !opener) return;
    leadTo(opener);
    opener.dispatchEvent(new KeyboardEvent('keydown', key));
  }, [isEdited, firstKey]);
  return (
    <div ref={box} className={styles.open}>
      <ViewCell {...cell} />
    </div>
  );
}
