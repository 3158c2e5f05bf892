import { type RefObject, useEffect } from 'react';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { keysIn } from '../../../kit/hand/keyOwner';
import { DATABASE_TOOLBAR_PANELS } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';
import { copyValue } from '../../views/cards/copyValue';

/** The databases on the screen, in the order in which they were opened. */
const shown = new Set<HTMLElement>();

const isFirst = (screen: HTMLElement): boolean =>
  [...shown].every((other) => (screen.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_PRECEDING) === 0);

/** Database-wide shortcuts, and copying of the value that has the focus. The first database of a screen also has them while no place there takes the keys. */
export function useDatabaseShortcuts(screen: RefObject<HTMLElement | null>): void {
  const { panels, actions, rows, schema } = useDatabaseSession();
  const { showNotification } = useNotification();
  useEffect(() => {
    const element = screen.current;
    if (!element) return;
    shown.add(element);
    const onKey = (event: KeyboardEvent) => {
      const { key } = event;
      // A key that begins an entry has opened its field by now.
      const keys = keysIn(element) ?? (isFirst(element) ? keysIn(null) : null);
      if (keys === null || keys === 'text') return;
      const isCommand = event.ctrlKey || event.metaKey;
      if (isCommand === event.shiftKey || event.altKey || event.defaultPrevented) return;
      if (event.shiftKey) {
        if (key.toLowerCase() !== 'f') return;
        event.preventDefault();
        actions.togglePanel(DATABASE_TOOLBAR_PANELS.FILTER);
      } else if (key.toLowerCase() === 'n') {
        event.preventDefault();
        void actions.addDatabaseRow();
      } else if (key.toLowerCase() === 'f') {
        event.preventDefault();
        panels.setState({ isSearchOpen: true });
        requestAnimationFrame(() => element.querySelector<HTMLInputElement>('[data-row-search]')?.focus());
      } else {
        const cell = document.activeElement?.closest<HTMLElement>('[data-property-id]');
        const row = rows.getRow(cell?.closest<HTMLElement>('[data-row-id]')?.dataset.rowId ?? '');
        const property = schema.getState().byId.get(cell?.dataset.propertyId ?? '');
        if (row && property) copyValue(event, row, property, showNotification);
      }
    };
    document.addEventListener('keydown', onKey);
    return () => {
      document.removeEventListener('keydown', onKey);
      shown.delete(element);
    };
  }, [screen, panels, actions, rows, schema, showNotification]);
}
