/*
 * Shows a view's icon and name in the menu and saves changes to either. Typing changes only local
 * state; the name is saved on blur, on Enter or on unmounting, each time through commitName. The
 * icon button opens a popover, and a pick there closes it and is saved at once if it differs from
 * the present icon.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { cx, Input, Popover, usePopover } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import type { ViewRecord } from '../../session/stores/viewStore';
import { ViewIcon } from '../viewTabs/ViewIcon';
import { MenuSection } from './MenuSection';
import styles from './menu.module.css';
import { ViewIconPicker } from './ViewIconPicker';

/** The view's icon and name. */
export function ViewIdentity({ view }: { view: ViewRecord }) {
  const { viewList } = useDatabaseSession();
  const [name, setName] = useState(view.name);
  // Kept in a ref because nothing on screen depends on it, and because a commit right after a key
  // press must see the new value without waiting for a render.
  const isEdited = useRef(false);
  const picker = usePopover();

  const commitName = () => {
    // Blank names and unchanged ones are not saved: with a view named "Tasks", typing " Tasks "
    // trims to the same name and sends nothing.
    if (isEdited.current && name.trim() !== '' && name.trim() !== view.name)
      void viewList.handleRenameView(view.id, name.trim());
    // Clearing the mark keeps the blur that follows an Enter from renaming a second time.
    isEdited.current = false;
  };
  // Closing the menu removes the field without a blur event.
  const commitOnClose = useEffectEvent(commitName);
  // The empty dependency list limits the cleanup to unmounting, and the effect event lets it still
  // see the latest name and view.
  useEffect(() => () => commitOnClose(), []);

  return (
    <MenuSection title="View options">
      <div className={styles.identity}>
        <button type="button" title="Change icon" aria-label="Change icon" {...picker.trigger}>
          <ViewIcon view={view} />
        </button>
        <Input
          className={cx('notion-view-name-input', styles.name)}
          aria-label="View name"
          placeholder={view.name || 'Enter view name'}
          value={name}
          onChange={({ target }) => {
            isEdited.current = true;
            setName(target.value);
          }}
          onBlur={commitName}
          onKeyDown={(event) => {
            // Escape leaves the typed text in place but drops the mark, so a following blur or
            // unmount saves nothing. Further typing sets the mark again.
            if (event.key === 'Escape') isEdited.current = false;
            if (event.key === 'Enter') commitName();
          }}
        />
      </div>
      {picker.isOpen && (
        <Popover
          label="View icon"
          className="notion-view-icon-picker-full"
          width="min(348px, 100vw - 20px)"
          {...picker.popover}
        >
          <ViewIconPicker
            viewId={view.id}
            onClose={picker.close}
            onPick={(picked) => {
              picker.close();
              if (picked !== view.config?.icon) void viewList.handleChangeViewIcon(view.id, picked);
            }}
          />
        </Popover>
      )}
    </MenuSection>
  );
}
