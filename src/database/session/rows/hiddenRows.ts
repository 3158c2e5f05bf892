import type { Notifications, TextNotice } from '../../../core/notices/NotificationProvider';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { extractTitle, UNTITLED } from '../../../shared/titles';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { compileFilter } from '../../engine/query/filter';
import type { SessionStores } from '../session';
import type { NewRows } from './newRows';
import { mergedFilter } from './rowQuery';
import type { RowsInUse } from './rowsInUse';

/** Long enough to read it and to press its button. */
const SHOWN_MS = 10_000;

/** Half a sentence, or all that there is to say. */
type Reason = string | TextNotice | undefined;

/**
 * Follows each row that is added here until an answer that knows its stored values tells where it stands, and says so once if
 * it is out of sight. What moves it later is somebody's wish.
 */
export interface HiddenRows {
  /** Whether the layout is there, and why it hides a row, if it does. */
  isDrawn: boolean;
  findReason?: (row: DatabaseRow) => Reason;
  /** Looks where the new rows are, now or after taking an answer that was asked for at this time. */
  look(askedAt?: number, takeAnswer?: () => void): void;
}

interface HiddenRowContext extends Pick<SessionStores, 'rows' | 'display' | 'views' | 'host' | 'schema'> {
  notify: Notifications['showNotification'];
  openRow: (row: DatabaseRow) => void;
  newRows: NewRows;
  inUse: RowsInUse;
  findTrashedRows: (rowIds: readonly string[]) => Promise<string[]>;
}

export function createHiddenRows(context: HiddenRowContext): HiddenRows {
  const { rows, display, views, host, schema, notify, openRow, newRows, inUse, findTrashedRows } = context;

  function findReason(row: DatabaseRow, isKnown: boolean): Reason {
    const test = compileFilter(mergedFilter(host, views), schema.getState().properties, ON_DEVICE);
    const isSearched = views.getState().search.trim() !== '';
    const isFound = test?.(row) !== false;
    const isHeld = rows.getState().rows.has(row.id);
    // What may still go with the next answer is told of then.
    if (!isKnown) return isHeld && isFound && !isSearched ? hiddenRows.findReason?.(row) : undefined;
    if (!isHeld && isFound && isSearched) return 'the search hides';
    if (!isHeld) return test ? 'the filter hides' : undefined;
    const isShown = display.getState().entries.some(({ id }) => id === row.id);
    return isShown ? hiddenRows.findReason?.(row) : 'another page of this view shows';
  }

  async function tell(added: readonly DatabaseRow[], reason: string): Promise<void> {
    // Somebody may have left the view, and deleted a row on its own page.
    const trashedIds = await findTrashedRows(added.map(({ id }) => id)).catch((): string[] => []);
    const [last, ...others] = added.filter(({ id }) => !trashedIds.includes(id));
    if (!last) return;
    const name = `"${extractTitle(last) || UNTITLED}"`;
    const what = others.length > 0 ? `${name} and ${others.length} more were` : `${name} was`;
    notify({
      message: `${what} added, but ${reason} ${others.length > 0 ? 'them' : 'it'}.`,
      type: 'info',
      duration: SHOWN_MS,
      action: { label: 'Open', onClick: () => openRow(last) },
    });
  }

  function tellOfHidden(added: readonly DatabaseRow[], askedAt: number): void {
    const hidden = new Map<string, DatabaseRow[]>();
    for (const before of added) {
      const row = rows.getRow(before.id) ?? before;
      if (!newRows.unplaced.has(row.id) || inUse.findWrittenId() === row.id) continue;
      const isKnown = rows.isKnown(row.id, askedAt);
      const reason = findReason(row, isKnown);
      if (reason || (isKnown && hiddenRows.isDrawn)) newRows.unplaced.delete(row.id);
      if (typeof reason === 'string') hidden.set(reason, [row, ...(hidden.get(reason) ?? [])]);
      else if (reason) notify(reason);
    }
    for (const [reason, hiddenRows] of hidden) void tell(hiddenRows, reason);
  }

  const hiddenRows: HiddenRows = {
    isDrawn: false,
    look(askedAt = Number.NEGATIVE_INFINITY, takeAnswer) {
      const added = [...newRows.unplaced].flatMap((id) => rows.getRow(id) ?? []);
      takeAnswer?.();
      // By then, the layout has drawn them.
      queueMicrotask(() => tellOfHidden(added, askedAt));
    },
  };
  return hiddenRows;
}
