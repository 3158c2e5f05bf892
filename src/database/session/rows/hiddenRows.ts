import type { Notifications, TextNotice } from '../../../core/notices/NotificationProvider';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { extractTitle, UNTITLED } from '../../../shared/titles';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { compileFilter } from '../../engine/query/filter';
import type { SessionStores } from '../session';
import type { NewRows } from './newRows';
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
  newRows: NewRows;
  findTrashedRows: (rowIds: readonly string[]) => Promise<string[]>;
}

/**
 * Takes an answer that gives the rows their places, and tells of those which were just added here and now are out of sight.
 * Layouts tell of what they hide themselves: see `useRevealNewRow`.
 */
export function createHiddenRowTeller(context: HiddenRowContext) {
  const { rows, display, views, host, schema, edit, notify, openRow, newRows, findTrashedRows } = context;

  function findReason(row: DatabaseRow): string | undefined {
    if (rows.getState().rows.has(row.id)) {
      const isShown = display.getState().entries.some(({ id }) => id === row.id);
      return isShown ? undefined : 'another page of this view shows';
    }
    const test = compileFilter(mergedFilter(host, views), schema.getState().properties, ON_DEVICE);
    if (views.getState().search.trim() && test?.(row) !== false) return 'the search hides';
    return test ? 'the filter hides' : undefined;
  }

  async function tell(added: readonly DatabaseRow[], reason: string): Promise<void> {
    // Somebody may have left the view, and deleted a row on its own page.
    const trashedIds = await findTrashedRows(added.map(({ id }) => id)).catch((): string[] => []);
    const [last, ...others] = added.filter(({ id }) => !trashedIds.includes(id));
    if (last) notify(hiddenRowNotice(last, reason, openRow, others.length));
  }

  return (answer: readonly DatabaseRow[], takeAnswer: () => void): void => {
    const added = [...newRows.unplaced].flatMap((id) => rows.getRow(id) ?? []);
    takeAnswer();
    const answered = new Set(added.length > 0 ? answer.map(({ id }) => id) : []);
    const hidden = new Map<string, DatabaseRow[]>();
    for (const row of added) {
      // One that the server did not know yet when it answered stays where it is.
      if (!answered.has(row.id) && rows.getState().rows.has(row.id)) continue;
      // What moves it later is somebody's wish.
      newRows.unplaced.delete(row.id);
      const reason = findReason(row);
      if (reason) hidden.set(reason, [row, ...(hidden.get(reason) ?? [])]);
      else edit.setState(({ arrivedIds }) => ({ arrivedIds: [...arrivedIds, row.id] }));
    }
    for (const [reason, hiddenRows] of hidden) void tell(hiddenRows, reason);
  };
}
