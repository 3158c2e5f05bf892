/*
 * Shows a small form that asks for a layout and a name and adds a view to the database. Layout and
 * name live here until the form is submitted, and are gone once the popover closes.
 */
import { type FormEvent, useRef, useState } from 'react';
import { Button, Input, Popover, type PopoverProps } from '../../../kit';
import { isTypedKey } from '../../../kit/hand/keys';
import { LAYOUTS, NEW_LAYOUTS, type ViewType } from '../../engine/layouts/layouts';
import { useDatabaseSession } from '../../session/session';
import { LayoutChoices } from './LayoutChoices';
import styles from './viewTabs.module.css';

interface AddViewMenuProps extends Pick<PopoverProps, 'anchor' | 'onClose'> {
  onCreate: () => void;
}

export function AddViewMenu({ anchor, onCreate, onClose }: AddViewMenuProps) {
  const { viewList } = useDatabaseSession();
  const [layout, setLayout] = useState<ViewType>('table');
  const [name, setName] = useState('');
  const nameField = useRef<HTMLInputElement>(null);

  const create = (event: FormEvent) => {
    event.preventDefault();
    // Called while the form still stands, so that the caller can arrange where the focus goes
    // before closing removes the focused field. The popover does not wait for the view to be
    // added: a failure leaves it closed, and the name has to be typed again. A name of mere spaces
    // is sent as an empty one.
    onCreate();
    onClose();
    // The view list has logged the failure and told the user.
    viewList.addView(layout, name.trim()).catch(() => {});
  };

  return (
    <Popover label="Add a database view" anchor={anchor} width={328} onClose={onClose}>
      <form
        className={styles.addForm}
        onSubmit={create}
        // What is typed on a layout is the view's name.
        onKeyDown={(event) => isTypedKey(event) && nameField.current?.focus()}
      >
        <h3>Add a view</h3>
        <Input
          ref={nameField}
          aria-label="View name"
          placeholder={LAYOUTS[layout].name}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
        <LayoutChoices layouts={NEW_LAYOUTS} value={layout} onChange={setLayout} />
        <Button type="submit" size="sm">
          Create view
        </Button>
      </form>
    </Popover>
  );
}
