import { Fragment, type ReactNode } from 'react';
import { PopoverSeparator } from '../../../kit';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { getPropertyTypeGroups, type PropertyTypeItem } from '../../engine/values/presentation';

interface TypeItemsProps {
  /** Draws one entry: an item in a menu, a button in a popover. */
  renderItem: (item: PropertyTypeItem, icon: ReactNode) => ReactNode;
  /** A line behind the last group as well. */
  endsWithDivider?: boolean;
}

/** The property types in their groups. */
export function TypeItems({ renderItem, endsWithDivider = false }: TypeItemsProps) {
  const shown = getPropertyTypeGroups();
  return shown.map((group, index) => (
    <Fragment key={group.id}>
      {group.items.map((item) => (
        <Fragment key={item.type}>{renderItem(item, <PropertyTypeIcon type={item.type} />)}</Fragment>
      ))}
      {(endsWithDivider || index < shown.length - 1) && <PopoverSeparator />}
    </Fragment>
  ));
}
