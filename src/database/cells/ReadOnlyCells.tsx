/*
 * Renders unique IDs, times and authors as plain spans, with no handler that could start an edit.
 * Values that come out blank show the `EMPTY` text, marked quiet.
 */
import { normalizeDateConfig } from '../engine/dates/dates';
import { formatDateTitle } from '../engine/values/format';
import { formatUniqueIdValue } from '../engine/values/values';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { UserDisplay } from './values/UserDisplay';
import { useShownDate } from './values/useShownDate';
import valueStyles from './values/values.module.css';
import { EMPTY } from './values/valueTexts';

type ReadOnlyKind = 'id' | 'time';
/**
 * Narrows the type too, so a kind that passes this check can be handed to `ReadOnlyCell`.
 */
export const isReadOnlyKind = (kind: string): kind is ReadOnlyKind => kind === 'id' || kind === 'time';

/** Values that nobody types: the system makes them. */
export function ReadOnlyCell({ kind, value, property, label, isOnRowPage }: CellProps & { kind: ReadOnlyKind }) {
  // The spread comes first, so `include_time` wins over the property's own setting.
  const config = { ...normalizeDateConfig(property.property_config), include_time: true };
  // Hooks must run in the same order on each render, so this one is called for IDs too, with
  // `false` in place of a date.
  const time = useShownDate(kind === 'time' && value, config);
  const text = kind === 'time' ? time : formatUniqueIdValue(value);
  const title = kind === 'time' ? formatDateTitle(value, config) : text;
  return (
    <span title={title || EMPTY} {...(isOnRowPage && { role: 'group', 'aria-label': label })}>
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
