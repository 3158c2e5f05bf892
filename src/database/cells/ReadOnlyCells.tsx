import { formatDateTimeForDisplay } from '../engine/values/format';
import { formatUniqueIdValue } from '../engine/values/values';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { UserDisplay } from './values/UserDisplay';
import valueStyles from './values/values.module.css';
import { EMPTY } from './values/valueTexts';

const READERS = {
  id: formatUniqueIdValue,
  time: (value: unknown) => formatDateTimeForDisplay(value),
} as const;

type ReadOnlyKind = keyof typeof READERS;
export const isReadOnlyKind = (kind: string): kind is ReadOnlyKind => Object.hasOwn(READERS, kind);

/** Values that nobody types: the system makes them. */
export function ReadOnlyCell({ kind, value, label, isOnRowPage }: CellProps & { kind: ReadOnlyKind }) {
  const text = READERS[kind](value);
  return (
    <span title={text || EMPTY} {...(isOnRowPage && { role: 'group', 'aria-label': label })}>
      <span className={styles.line} data-quiet={text ? undefined : ''}>
        {text || EMPTY}
      </span>
    </span>
  );
}

export function AuthorCell({ value }: CellProps) {
  return (
    <span>
      {value ? (
        <span className={valueStyles.person}>
          <UserDisplay userId={String(value)} />
        </span>
      ) : (
        <span data-quiet>{EMPTY}</span>
      )}
    </span>
  );
}
