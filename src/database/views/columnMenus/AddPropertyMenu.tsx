/*
 * Builds the popover for adding a column from two lists: the plain property types, and suggested
 * properties that pass a name along with their type. It keeps no state; the parent decides through
 * showPropertyMenu whether it is there, and hears through onClose that it should go.
 */
import type { RefObject } from 'react';
import { Popover, PopoverItem } from '../../../kit';
import type { PropertyType } from '../../../shared/databaseTypes';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { SUGGESTED_PROPERTIES } from '../../engine/values/presentation';
import styles from './menus.module.css';
import { TypeItems } from './TypeItems';

interface AddPropertyMenuProps {
  showPropertyMenu: boolean;
  /** A ready-named property comes with its name. */
  addProperty: (type: PropertyType, name?: string) => unknown;
  onClose: () => void;
  /**
   * Handed on as a function that reads the ref when asked, because the ref can still be null while
   * this renders.
   */
  anchorRef: RefObject<HTMLElement | null>;
}

const PLACE = { margin: 10, gap: 4, align: 'end', maxHeight: 400 } as const;

/** Under the "+" behind the last column: every type, and properties that many databases have. */
export function AddPropertyMenu({ showPropertyMenu, addProperty, onClose, anchorRef }: AddPropertyMenuProps) {
  // Closed means not rendered, so the popover mounts anew on opening and its initial focus applies
  // again.
  if (!showPropertyMenu) return null;
  return (
    <Popover
      label="Add database property"
      anchor={() => anchorRef.current}
      placement={PLACE}
      width={220}
      initialFocus="[data-choice]"
      className="notion-db-property-menu-dropdown"
      onClose={onClose}
    >
      <div className={styles.heading}>Property Types</div>
      <TypeItems
        endsWithDivider
        renderItem={({ type, label }, icon) => (
          <PopoverItem icon={icon} onClick={() => addProperty(type)}>
            {label}
          </PopoverItem>
        )}
      />
      <div className={styles.heading}>Popular Properties</div>
      {SUGGESTED_PROPERTIES.map(({ name, type }) => (
        <PopoverItem
          key={name}
          icon={<PropertyTypeIcon type={type} />}
          title={`Add ${name} (${type})`}
          onClick={() => addProperty(type, name)}
        >
          {name}
        </PopoverItem>
      ))}
    </Popover>
  );
}
