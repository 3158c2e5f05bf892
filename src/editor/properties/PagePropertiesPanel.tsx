/*
 * Shows a page's system properties and its own ones in a side panel, where they can be edited,
 * added and deleted. usePanelProperties supplies the page's own properties and the actions that
 * change them, and useRowCells presents the whole list as one row, so that the database's
 * EditableCell can draw the values. The title is the exception and comes ready-made from chrome.
 * Much of the rest looks after the focus, which has to land somewhere useful whenever a menu, a
 * dialog or the panel itself goes away.
 */
import { Plus, Trash2, X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useNotification } from '../../core/notices/NotificationProvider';
import { EditableCell } from '../../database/cells';
import { leadThroughValues } from '../../database/cells/restingFocus';
import { PropertyTypeIcon } from '../../database/controls';
import { copyValue } from '../../database/views/cards/copyValue';
import { PropertyTypeMenu } from '../../database/views/columnMenus/PropertyTypeMenu';
import { Button, cx, useOutsidePress } from '../../kit';
import { ConfirmTrashDialog } from '../../kit/ConfirmTrashDialog';
import { keepsKeys } from '../../kit/hand/keyOwner';
import { StateLine } from '../../kit/States';
import type { SchemaProperty } from '../../shared/databaseTypes';
import type { PageChrome } from '../page/notionPageProps';
import styles from './PagePropertiesPanel.module.css';
import { SYSTEM_PROPERTIES } from './panelProperties';
import { usePanelProperties } from './usePanelProperties';
import { useRowCells } from './useRowCells';

/**
 * Marks the controls that toggle the panel. Presses on them do not count as outside presses, and
 * closing gives the focus to the button among them.
 */
const TOGGLE = '[data-page-properties-toggle]';

function Item({
  property,
  isLocked,
  onDelete,
  onKeyDown,
  children,
}: {
  property: SchemaProperty;
  /**
   * Makes the value inert, so it takes neither focus nor clicks, while the name beside it stays as
   * it is.
   */
  isLocked: boolean;
  /**
   * Without it the item has no delete button. The panel leaves it out on a locked page, for system
   * properties and for the title.
   */
  onDelete?: () => void;
  onKeyDown: (event: KeyboardEvent) => void;
  children: ReactNode;
}) {
  return (
    <div className={cx('page-property-item', styles.item)} data-type={property.property_type}>
      <dt>
        <PropertyTypeIcon type={property.property_type} />
        <span>{property.property_name}</span>
        {onDelete && (
          <button type="button" aria-label="Delete property" title="Delete property" onClick={onDelete}>
            <Trash2 aria-hidden />
          </button>
        )}
      </dt>
      <dd className="notion-db-cell" inert={isLocked} {...keepsKeys} onKeyDown={onKeyDown}>
        {children}
      </dd>
    </div>
  );
}

/** The panel beside a page with its times, its authors and the properties that it keeps. */
export default function PagePropertiesPanel({
  chrome,
  onRequestClose,
}: {
  chrome: PageChrome;
  onRequestClose: () => void;
}) {
  const { page, isLocked } = chrome;
  const panel = useRef<HTMLElement>(null);
  const addButton = useRef<HTMLButtonElement>(null);
  const { showNotification } = useNotification();
  const [isAdding, setAdding] = useState(false);
  const { properties, isLoading, ...actions } = usePanelProperties(chrome);
  // The spread keeps the very objects of SYSTEM_PROPERTIES. The check for the delete button uses
  // includes, which compares by identity, so copies would become deletable.
  const listed = [...SYSTEM_PROPERTIES, ...properties];
  // One call serves the whole list and holds a single edited id, so at most one property is being
  // edited at a time.
  const cells = useRowCells(chrome, listed, actions.updatePanelPropertyValue);

  const surface = useOutsidePress(({ target }) => {
    // Notices and what other parts have opened stand outside the application's frame.
    const isInFrame = target instanceof Element && target.closest('.app-layout') && !target.closest(TOGGLE);
    // A press outside the frame or on a toggle does not start the closing below.
    if (!isInFrame) return false;
    // The page moves when the panel goes, and the click of a mouse would meet something else there.
    const press = new AbortController();
    // The click follows pointerup, so the timeout puts the closing into a later task, when the
    // click has already reached its target.
    const closeAfterClick = () => {
      press.abort();
      setTimeout(onRequestClose);
    };
    // The controller can stand as the options because addEventListener reads its signal property.
    // Whichever event comes first aborts it, which removes both listeners, so the panel is closed
    // once for each press.
    for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, closeAfterClick, press);
  });
  // A layout effect runs before the browser paints, so the panel does not appear first at a wrong
  // height.
  useLayoutEffect(() => {
    const place = () => {
      // The panel starts at the lower edge of the menu bar, but never above 44 pixels. A bar that
      // ends at 51.6 gives 52px, and a missing bar counts as 0 and gives 44px.
      const top = Math.max(
        44,
        Math.round(document.querySelector('.page-menu-bar')?.getBoundingClientRect().bottom ?? 0),
      );
      panel.current?.style.setProperty('--page-properties-panel-top', `${top}px`);
    };
    place();
    window.addEventListener('resize', place);
    return () => window.removeEventListener('resize', place);
  }, []);

  useEffect(() => {
    // From the page's menu the keyboard could reach the panel only through the whole bar and header.
    if (document.activeElement?.closest(`${TOGGLE}, [role="menu"]`)) panel.current?.focus({ preventScroll: true });
  }, []);

  // Used by Escape and the close button. An outside press calls onRequestClose directly instead,
  // so the focus stays with what was pressed.
  const close = () => {
    onRequestClose();
    document.querySelector<HTMLElement>(`button${TOGGLE}`)?.focus();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    leadThroughValues(event);
    // React passes events up from dialogs and menus even when their elements stand elsewhere in
    // the document. The contains test keeps an Escape in one of those from closing the panel too.
    const { key, target, currentTarget } = event;
    // In a field or a picker, Escape only ends that.
    const isOwn = target instanceof Element && currentTarget.contains(target) && !target.matches('input, textarea');
    if (key === 'Escape' && isOwn) close();
  };
  // Null means that the dialog is closed. Asking to delete only stores the property here, and
  // nothing is deleted before the dialog is confirmed.
  const [propertyToDelete, setPropertyToDelete] = useState<SchemaProperty | null>(null);
  const deleteProperty = (property: SchemaProperty) => {
    // The dialog gives the focus back first, so that the deletion can move it on.
    flushSync(() => setPropertyToDelete(null));
    // Waits until the closing dialog has given the focus back to the delete button. That button
    // disappears with its item, so the panel takes the focus before the deletion starts, and the
    // keyboard stays inside.
    queueMicrotask(() => {
      panel.current?.focus({ preventScroll: true });
      void actions.deletePanelProperty(property);
    });
  };

  return (
    <aside
      tabIndex={-1}
      onKeyDown={onKeyDown}
      ref={panel}
      {...surface}
      className={cx('page-properties-panel visible', styles.panel)}
      aria-label="Page properties"
    >
      <header>
        <h2>Properties</h2>
        <Button
          ref={addButton}
          id="panel-add-prop-btn"
          variant="ghost"
          size="icon"
          className="page-properties-add-btn"
          aria-label="Add page property"
          disabled={isLocked}
          onClick={() => setAdding(true)}
        >
          <Plus aria-hidden />
        </Button>
        <Button variant="ghost" size="icon" aria-label="Close properties" onClick={close}>
          <X aria-hidden />
        </Button>
      </header>
      <PropertyTypeMenu
        isOpen={isAdding}
        anchorSelector="#panel-add-prop-btn"
        onClose={() => setAdding(false)}
        onAddProperty={(type) => {
          // The item keeps the focus for as long as the menu stands.
          flushSync(() => setAdding(false));
          // The menu is already gone from the page at this point, so the button can take the focus
          // before the new property is added.
          addButton.current?.focus();
          void actions.addPanelProperty(type);
        }}
      />
      <dl className="page-properties-list notion-db-table-wrap-cells">
        {listed.map((property) => (
          <Item
            key={property.property_id}
            property={property}
            isLocked={isLocked}
            onKeyDown={(event) => copyValue(event, cells.row, property, showNotification)}
            onDelete={
              isLocked || SYSTEM_PROPERTIES.includes(property) || property.property_type === 'title'
                ? undefined
                : () => setPropertyToDelete(property)
            }
          >
            {property.property_type === 'title' ? (
              chrome.title
            ) : (
              <EditableCell
                row={cells.row}
                property={property}
                actions={cells.actions}
                mark={undefined}
                isEditing={cells.editedId === property.property_id}
                databaseId={page.id}
                schema={() => listed}
                onPropertyConfigUpdate={(_id, config) => actions.updatePanelPropertyConfig(property, config)}
                isOnRowPage
              />
            )}
          </Item>
        ))}
      </dl>
      {isLoading && (
        <StateLine state="loading" className="page-property-loading">
          Loading properties...
        </StateLine>
      )}
      <ConfirmTrashDialog
        isOpen={propertyToDelete !== null}
        variant="delete"
        title="Delete property"
        description={`Delete "${propertyToDelete?.property_name}"? Its value on this page goes with it. This action cannot be undone.`}
        confirmButtonText="Delete"
        onClose={() => setPropertyToDelete(null)}
        onConfirm={() => propertyToDelete && deleteProperty(propertyToDelete)}
      />
    </aside>
  );
}
