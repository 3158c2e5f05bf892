/*
 * Shows the menu of actions for one row of the properties panel. It keeps no state of its own:
 * which entries are disabled, and whether the last toggle reads as hide or show, follows from the
 * props. Renaming and editing the type both call onEditProperty with the same property. Entries
 * with closeOnClick set to false leave the menu open for another press. The title keeps just the
 * two editing entries enabled, since each of the others is disabled for it.
 */
import { AnchoredMenu, DropdownMenuItem, DropdownMenuSeparator } from '../../../kit';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { isSystemProperty } from '../../engine/rows/rows';
import type { PropertyListActions } from './PropertiesPanel';

interface PropertyActionMenuProps extends PropertyListActions {
  property: SchemaProperty;
  isTitle: boolean;
  /**
   * Both undefined and false leave the visibility entry out. The row does tell them apart:
   * undefined removes its checkbox, false disables it.
   */
  isChoosable: boolean | undefined;
  isVisible: boolean;
  /**
   * Also true for the row right below the title, because nothing may move above the title.
   */
  isFirst: boolean;
  /**
   * Both marks are worked out from the searched list, so a search that leaves a single row
   * disables moving in both directions.
   */
  isLast: boolean;
  anchor: () => HTMLElement | null;
  onClose: () => void;
}

const PLACE = { margin: 10, gap: 4, align: 'end' } as const;

/** What can be done to one property of the panel. Its visibility and place can be changed again and again. */
export function PropertyActionMenu(props: PropertyActionMenuProps) {
  // The handlers for duplicating, moving and deleting are optional and are called only if they
  // were given.
  const { property, isTitle, isChoosable, isVisible, anchor, onClose } = props;
  const name = property.property_name;
  // Moving and toggling pass this id, whereas editing, duplicating and deleting pass the whole
  // property.
  const id = property.property_id;
  return (
    <AnchoredMenu
      label={`Property actions for ${name}`}
      anchor={anchor}
      placement={PLACE}
      width={220}
      className="notion-db-properties-action-menu"
      onClose={onClose}
    >
      <DropdownMenuItem aria-label={`Rename ${name} property`} onClick={() => props.onEditProperty(property)}>
        Rename
      </DropdownMenuItem>
      <DropdownMenuItem
        aria-description={`Edit ${name} property type and options`}
        onClick={() => props.onEditProperty(property)}
      >
        Edit type and options
      </DropdownMenuItem>
      <DropdownMenuItem
        closeOnClick={false}
        aria-label={`Duplicate ${name} property`}
        disabled={isTitle}
        onClick={() => props.onDuplicateProperty?.(property)}
      >
        Duplicate
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem
        closeOnClick={false}
        aria-description={`Move ${name} property up`}
        disabled={isTitle || props.isFirst}
        onClick={() => props.onMoveProperty?.(id, 'up')}
      >
        Move up
      </DropdownMenuItem>
      <DropdownMenuItem
        closeOnClick={false}
        aria-description={`Move ${name} property down`}
        disabled={isTitle || props.isLast}
        onClick={() => props.onMoveProperty?.(id, 'down')}
      >
        Move down
      </DropdownMenuItem>
      {isChoosable && (
        <DropdownMenuItem
          closeOnClick={false}
          aria-description={`${isVisible ? 'Hide' : 'Show'} ${name} property in this view`}
          disabled={isTitle}
          onClick={() => props.onToggleProperty(id)}
        >
          {isVisible ? 'Hide in view' : 'Show in view'}
        </DropdownMenuItem>
      )}
      <DropdownMenuSeparator />
      <DropdownMenuItem
        destructive
        aria-label={`Delete ${name} property`}
        disabled={isTitle || isSystemProperty(property)}
        onClick={() => void props.onDeleteProperty?.(property)}
      >
        Delete
      </DropdownMenuItem>
    </AnchoredMenu>
  );
}
