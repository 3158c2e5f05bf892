import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { PageIcon } from '../../../comments/PageIcon';
import { beginsEntry, cx } from '../../../kit';
import { leaveFocusTo } from '../../../kit/hand/focusHandover';
import { Pressable } from '../../../kit/Pressable';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { findPageIcon } from '../../../shared/pageIcons';
import { useDatabaseSession } from '../../session/session';
import { isCell } from '../../session/stores/editStore';
import { ViewCell } from '../shared/ViewCell';
import styles from './cards.module.css';
import { previewTextOf } from './rowText';

interface RowTitleProps {
  row: DatabaseRow;
  property: SchemaProperty;
  showIcon?: boolean;
  /** A click on the text edits it. Otherwise only a new row's title is edited here. */
  isEditable?: boolean;
  className?: string;
}

/** The row being edited, which a virtual list must keep mounted. */
export const useEditedRowId = () => useStore(useDatabaseSession().edit, (state) => state.cell?.rowId);

/** A row's icon and title, or the title's editor while it is the edited cell. */
export function RowTitle({ row, property, showIcon = true, isEditable = true, className }: RowTitleProps) {
  const { edit, rows, actions } = useDatabaseSession();
  const propertyId = property.property_id;
  const isEditing = useStore(edit, (state) => isCell(state.cell, row.id, propertyId));
  const hasFailed = useStore(rows, (state) => state.edits.get(row.id)?.[propertyId]?.state === 'failed');
  const box = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = box.current;
    if (!isEditing || !element) return;
    // The whole card where it fits, and its title in any case.
    for (const shown of [element.closest('article'), element]) {
      shown?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
    }
  }, [isEditing]);
  // The keyboard goes on from the card.
  const endByKey = ({ key }: KeyboardEvent) => {
    if (key === 'Enter' || key === 'Escape') leaveFocusTo(() => box.current?.closest('article'));
  };

  const begin = () => actions.editCell(row.id, propertyId);
  const text = previewTextOf(row, property, Number.POSITIVE_INFINITY);
  const textClass = cx(styles.titleText, !text && styles.muted);
  return (
    <div ref={box} className={cx(styles.title, className)}>
      {showIcon && <PageIcon icon={findPageIcon(row)} />}
      {isEditing || hasFailed ? (
        // biome-ignore lint/a11y: only keeps clicks in the editor from opening the row
        <div className={styles.titleEditor} onClick={(event) => event.stopPropagation()} onKeyDownCapture={endByKey}>
          <ViewCell rowId={row.id} propertyId={propertyId} />
        </div>
      ) : isEditable ? (
        <Pressable
          label={`Edit ${text || 'Untitled'}`}
          title={text}
          className={textClass}
          onPress={begin}
          onKeyDown={(event) => beginsEntry(event) && begin()}
        >
          {text || 'Untitled'}
        </Pressable>
      ) : (
        <span className={textClass}>{text || 'Untitled'}</span>
      )}
    </div>
  );
}
