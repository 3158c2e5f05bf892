import { Fragment } from 'react';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { getPropertyTypeGroups, type PropertyTypeItem } from '../../engine/values/presentation';
import { MenuDivider, MenuItem } from './MenuItem';

interface TypeItemsProps {
  onChoose: (item: PropertyTypeItem) => void;
  /** Only these groups of types. */
  groups?: readonly string[];
  selected?: string;
  /** A line behind the last group as well. */
  endsWithDivider?: boolean;
  /** What the entries are in the surface that they stand in. */
  role?: 'menuitem' | 'menuitemradio' | 'button';
}

/** The property types in their groups. */
export function TypeItems({ onChoose, groups, selected, endsWithDivider = false, role }: TypeItemsProps) {
  const shown = getPropertyTypeGroups().filter((group) => !groups || groups.includes(group.id));
  return shown.map((group, index) => (
    <Fragment key={group.id}>
      {group.items.map((item) => (
        <MenuItem
          key={item.type}
          icon={<PropertyTypeIcon type={item.type} />}
          role={role}
          aria-checked={role === 'menuitemradio' ? item.type === selected : undefined}
          onClick={() => onChoose(item)}
        >
          {item.label}
        </MenuItem>
      ))}
      {(endsWithDivider || index < shown.length - 1) && <MenuDivider />}
    </Fragment>
  ));
}
