import { AnchoredMenu, DropdownMenuItem } from '../../../kit';
import type { PropertyType } from '../../../shared/databaseTypes';
import styles from './menus.module.css';
import { TypeItems } from './TypeItems';

interface PropertyTypeMenuProps {
  isOpen: boolean;
  onAddProperty: (type: PropertyType) => unknown;
  onClose: () => void;
  /** Finds the button that it hangs under. */
  anchorSelector?: string;
}

const PLACE = { margin: 10, gap: 4, align: 'end' } as const;

/** The plain list of types, for a page's own properties. It stays open until its owner closes it. */
export function PropertyTypeMenu({
  isOpen,
  onAddProperty,
  onClose,
  anchorSelector = '.notion-db-add-btn',
}: PropertyTypeMenuProps) {
  if (!isOpen) return null;
  return (
    <AnchoredMenu
      label="Property type"
      anchor={() => document.querySelector<HTMLElement>(anchorSelector)}
      placement={PLACE}
      width={200}
      backdrop="Close property menu"
      onClose={onClose}
    >
      <div className={styles.heading}>Property type</div>
      <TypeItems
        renderItem={({ type, label }, icon) => (
          <DropdownMenuItem icon={icon} closeOnClick={false} onClick={() => onAddProperty(type)}>
            {label}
          </DropdownMenuItem>
        )}
      />
    </AnchoredMenu>
  );
}
