import { useLayoutEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { Pressable } from '../../../kit/Pressable';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { hasField } from '../../cells/cellText';
import { isReadOnlyKind } from '../../cells/ReadOnlyCells';
import { useRefusedText } from '../../cells/refusedTexts';
import { goOnAtEnd, leadTo, pressAtRest, valueIn } from '../../cells/restingFocus';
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

/** A press goes on in the cell of the value, which has the focus by then. Any other control there may undo something. */
function pressOpener(): void {
  const { activeElement: opener } = document;
  if (!(opener instanceof HTMLElement) || !opener.matches('[data-opens-value]')) return;
  opener.click();
  goOnAtEnd();
}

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
  const kind = kindOf(property.property_type);
  if (ALWAYS_LIVE.includes(kind)) return <ViewCell {...cell} />;
  const shown = text || 'Empty';
  const className = cx(styles.text, !text && styles.muted);
  if (isReadOnlyKind(kind) || (property.property_type === 'formula' && !isComputedProperty(property))) {
    return <span className={cx(className, styles.fixed)}>{shown}</span>;
  }
  if (isEdited || hasFailed || refused !== undefined) return <OpenValue {...cell} isEdited={isEdited} />;
  const isTyped = hasField(property.property_type) || kind === 'people';
  // The cell of a computed value has tools, such as one that computes it again, but no editor.
  const label = `${kind === 'result' ? 'Open' : 'Edit'} ${propertyNameOf(property, 'value')}: ${shown}`;
  return (
    <Pressable
      label={label}
      className={className}
      onPress={() => {
        actions.moveTo(cell);
        queueMicrotask(pressOpener);
      }}
      onKeyDown={(event) =>
        pressAtRest(event, (effect) => {
          if (isTyped || effect === 'end') actions.moveTo(cell);
        })
      }
    >
      {shown}
    </Pressable>
  );
}

interface OpenValueProps {
  rowId: string;
  propertyId: string;
  isEdited: boolean;
}

function OpenValue({ isEdited, ...cell }: OpenValueProps) {
  const box = useRef<HTMLDivElement>(null);
  useEditEnd(isEdited ? box : null);
  useLayoutEffect(() => {
    const value = isEdited && box.current && valueIn(box.current);
    if (value && !box.current?.contains(document.activeElement)) leadTo(value);
  }, [isEdited]);
  return (
    <div ref={box} className={styles.open}>
      <ViewCell {...cell} />
    </div>
  );
}
