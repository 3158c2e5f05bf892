import { type ReactNode, useState } from 'react';
import { cx } from '../../../kit';
import { Pressable } from '../../controls/properties';
import { normalizePropertyType } from '../../engine/propertyTypes';
import type { DatabaseRow, PropertyType, SchemaProperty } from '../../engine/types';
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

/** Types that are changed by a click on what they show. */
const ALWAYS_LIVE = new Set<PropertyType>(['checkbox', 'select', 'status', 'multi_select']);

/** A value on a card or in a line: text until it is clicked, then its cell, until the focus leaves that. */
export function InlineValue({ row, property, text, placeholder = '', renderCell }: InlineValueProps) {
  const [isOpen, setOpen] = useState(false);
  if (ALWAYS_LIVE.has(normalizePropertyType(property.property_type))) return renderCell(row, property);
  if (isOpen) {
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: only watches where the focus goes
      <div
        className={styles.inline}
        onBlur={({ currentTarget, relatedTarget }) => {
          if (relatedTarget && !currentTarget.contains(relatedTarget)) setOpen(false);
        }}
      >
        {renderCell(row, property)}
      </div>
    );
  }
  return (
    <Pressable
      label={`Edit ${propertyNameOf(property, 'value')}: ${text || 'empty'}`}
      className={cx(styles.text, !text && styles.placeholder)}
      onPress={() => setOpen(true)}
    >
      {text || placeholder}
    </Pressable>
  );
}
