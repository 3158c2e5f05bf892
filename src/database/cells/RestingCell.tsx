import type { ReactNode } from 'react';
import { cx } from '../../kit';
import { Pressable } from '../../kit/Pressable';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { pressAtRest } from './restingFocus';
import { EMPTY } from './values/valueTexts';

interface RestingCellProps extends Pick<CellProps, 'row' | 'property' | 'label' | 'onCellClick'> {
  /** What is edited; the cell's label when left out. The value follows it. */
  name?: string;
  title?: string;
  /** The value in the cell's name, which has to contain the visible words; `title` when left out. */
  valueText?: string;
  className?: string;
  /** The edit begins with a press, not with a typed character. */
  onPress?: () => void;
  /** "Empty" without it. */
  children?: ReactNode;
}

/** A value that is not being edited. A click or any key that begins an entry starts the edit, and is the first in it. */
export function RestingCell({
  row,
  property,
  label,
  onCellClick,
  name,
  title,
  valueText = title,
  className,
  onPress,
  children,
}: RestingCellProps) {
  const edit = () => onCellClick?.(row.id, property.property_id);
  return (
    <Pressable
      data-opens-value
      label={`Edit ${name ?? label}: ${valueText ?? EMPTY}`}
      title={title ?? (children ? undefined : EMPTY)}
      className={cx(styles.resting, className)}
      onPress={() => {
        edit();
        onPress?.();
      }}
      onKeyDown={(event) => pressAtRest(event, edit)}
    >
      {typeof children === 'string' && children ? <span className={styles.line}>{children}</span> : children}
      {!children && <span data-quiet>{EMPTY}</span>}
    </Pressable>
  );
}
