import type { Notifications, TextNotice } from '../../../core/notices/NotificationProvider';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { extractTitle, UNTITLED } from '../../../shared/titles';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { compileFilter } from '../../engine/query/filter';
import type { SessionStores } from '../session';
import { mergedFilter } from './rowQuery';

/** Long enough to read it and to press its button. */
const SHOWN_MS = 10_000;

/** Says that a page is there though it cannot be seen, and leads to it. `others` came with it. */
export function hiddenRowNotice(
  row: DatabaseRow,
  reason: string,
  openRow: (row: DatabaseRow) => void,
  others = 0,
): TextNotice {
  const name = `"${extractTitle(row) || UNTITLED}"`;
  return {
    message:
      others > 0
        ? `${name} and ${others} more were added, but ${reason} them.`
        : `${name} was added, but ${reason} it.`,
    type: 'info',
    duration: SHOWN_MS,
    action: { label: 'Open', onClick: () => openRow(row) },
  };
}

interface HiddenRowContext extends Pick<SessionStores, 'rows' | 'display' | 'views' | 'host' | 'schema' | 'edit'> {
  notify: Notifications['showNotification'];
  openRow: (row: DatabaseRow) => void;
}

/**
 * Takes an answer that gives the rows their places, and tells of those which were just added here and now are out of sight.
 * Layouts tell of what they hide themselves: see `useRevealNewRow`.
 */
export function createHiddenRowTeller(context: HiddenRowContext) {
  const { rows, display, views, host, schema, edit, notify, openRow } = context;
  /** Those that an answer has placed. What moves them later is somebody's wish. */
  const placed = new Set<string>();

  function findReason(row: DatabaseRow): string | undefined {
    if (rows.getState().rows.has(row.id)) {
      const isShown = display.getState().entries.some(({ id }) => id === row.id);
      return isShown ? undefined : 'another page of this view shows';
    }
    const test = compileFilter(mergedFilter(host, views), schema.getState().properties, ON_DEVICE);
    if (views.getState().search.trim() && test?.(row) !== false) return 'the search hides';
    return test ? 'the filter hides' : undefined;
  }

  return (answer: readonly DatabaseRow[], takeAnswer: () => void): void => {
    const added = views.getState().addedIds.flatMap((id) => (placed.has(id) ? [] : (rows.getRow(id) ?? [])));
    takeAnswer();
    const answered = new Set(added.length > 0 ? answer.map(({ id }) => id) : []);
    const hidden = new Map<string, DatabaseRow[]>();
    for (const row of added) {
      // One that the server did not know yet when it answered stays where it is.
      if (!answered.has(row.id) && rows.getState().rows.has(row.id)) continue;
      placed.add(row.id);
      const reason = findReason(row);
      if (reason) hidden.set(reason, [row, ...(hidden.get(reason) ?? [])]);
      else edit.setState({ placedId: row.id });
    }
    for (const [reason, [last, ...others]] of hidden) {
      if (last) notify(hiddenRowNotice(last, reason, openRow, others.length));
    }
  };
}
