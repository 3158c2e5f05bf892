import { watchWaiting } from '../../../core/app/historyNavigation';
import { navigateInApp } from '../../../core/links/openLink';
import type { Notifications } from '../../../core/notices/NotificationProvider';
import { isTemporary, saveWhenReachable } from '../../../data/autosave/reconnect';
import { beginTextWith, splitTyped } from '../../../data/pages/typedTitle';
import { isTouchFirst } from '../../../kit/hand/keys';
import { catchTyping, isCatchingTyping, keepCatchingTyping, leaveTyping } from '../../../kit/hand/typedAhead';
import { errorText } from '../../../shared/errorText';
import { logger } from '../../../shared/logger';
import { buildPagePath } from '../../../shared/pagePaths';
import { extractTitle, isUntitledTitle } from '../../../shared/titles';
import { getRowOpenMode } from '../../engine/layouts/viewFormats';
import type { OpenRow } from '../cells/cellProps';
import type { HostStore } from '../stores/hostStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';
import type { NewRows } from './newRows';

/** A click on one of these belongs to the control, and does not open the row. */
const ROW_CONTROLS =
  '.notion-row-checkbox, input[type="checkbox"], .notion-cell-content, .notion-cell-input, [data-card-badge]';

export function createRowOpener({
  host,
  views,
  newRows,
  saveName,
  editName,
  notify,
}: {
  host: HostStore;
  views: ViewStore;
  newRows: NewRows;
  saveName: (rowId: string, name: string) => void;
  editName: (rowId: string) => void;
  notify: Notifications['showNotification'];
}): OpenRow {
  /** The row was left before its page could take what was typed for it. */
  function keepTyped(rowId: string, typed: string): void {
    const { title, lines } = splitTyped(typed);
    if (title !== '') saveName(rowId, title);
    if (lines.length === 0) return;
    saveWhenReachable(() => newRows.stored(rowId), undefined, isTemporary)
      .then(() => beginTextWith(rowId, lines))
      .catch((error: unknown) => logger.error('Error saving the text of a new row:', error));
  }

  return (event, row) => {
    const target = event && 'target' in event ? event.target : null;
    if (target instanceof Element && target.closest(ROW_CONTROLS)) return;
    if (event && 'stopPropagation' in event && typeof event.stopPropagation === 'function') event.stopPropagation();
    const view = currentViewOf(views.getState());
    const { onRowClick } = host.getState();
    const open = () => {
      if (onRowClick) onRowClick(event, row, { openMode: getRowOpenMode(view?.format), viewId: view?.id });
      else navigateInApp(buildPagePath(row.id));
    };
    if (!newRows.isWaiting(row.id)) {
      open();
      return;
    }
    // A new row has no page until it is stored, and people name it at once. On a touch screen they tap a field first.
    const isNamed = isTouchFirst() || !isUntitledTitle(extractTitle(row));
    if (!isNamed && !keepCatchingTyping(row.id))
      catchTyping(row.id, { isRenaming: true, onLeft: (typed) => keepTyped(row.id, typed) });
    const isWaiting = watchWaiting();
    const openIfAwaited = () => {
      if (isCatchingTyping(row.id) || isWaiting()) open();
      else leaveTyping(row.id);
    };
    newRows.stored(row.id).then(openIfAwaited, (error: unknown) => {
      // The row shows that it is not stored, and keeps the name until it can be. Whoever is typing it goes on in the view.
      const isTyping = isCatchingTyping(row.id);
      leaveTyping(row.id);
      if (isTyping && newRows.isWaiting(row.id)) editName(row.id);
      notify({ message: `Could not open this row. ${errorText(error, 'It is not saved yet.')}`, type: 'error' });
    });
  };
}
