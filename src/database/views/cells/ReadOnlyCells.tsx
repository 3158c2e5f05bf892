/*
 * Renders cells that offer no editing: one component picks a formatter by property kind, the other
 * shows the user for a stored id. Both show the same placeholder when there is no value to show.
 * The table of formatters also defines which types count as read-only, through the derived type
 * and its guard.
 */
import { formatDateTimeForDisplay } from '../../engine/format';
import { formatUniqueIdValue } from '../../engine/values';
import { UserDisplay } from '../values/UserDisplay';
import valueStyles from '../values/values.module.css';
import { EMPTY, plainValueText } from '../values/valueTexts';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';

const READERS = {
  unique_id: formatUniqueIdValue,
  created_time: (value: unknown) => formatDateTimeForDisplay(value),
  last_edited_time: (value: unknown) => formatDateTimeForDisplay(value),
  formula: plainValueText,
  relation: plainValueText,
  rollup: plainValueText,
} as const;

export type ReadOnlyKind = keyof typeof READERS;
/**
 * Looks at own keys, so an inherited name such as 'toString' is not taken for a kind.
 */
export const isReadOnlyKind = (type: string): type is ReadOnlyKind => Object.hasOwn(READERS, type);

/** Values that nobody types: the system or other cells make them. */
export function ReadOnlyCell({ kind, value }: CellProps & { kind: ReadOnlyKind }) {
  const text = READERS[kind](value);
  return (
    <span className={text ? styles.readOnly : styles.empty} title={text || EMPTY}>
      {text || EMPTY}
    </span>
  );
}

export function AuthorCell({ value }: CellProps) {
  if (!value) return <span className={styles.empty}>{EMPTY}</span>;
  return (
    <span className={valueStyles.person}>
      <UserDisplay userId={String(value)} />
    </span>
  );
}
