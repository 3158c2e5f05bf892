/*
 * Renders one property as a row with a drag handle, a visibility checkbox and a button for its
 * menu of actions. Which row's menu is open is known to the panel; the row only reports presses
 * and hangs the menu from its own button. The handlers left in the rest parameter go on to that
 * menu, and the checkbox shares the toggling one with it.
 */
import { useSortable } from '@dnd-kit/react/sortable';
import { Ellipsis, GripVertical } from 'lucide-react';
import { useRef } from 'react';
import { Checkbox, cx } from '../../../kit';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { PROPERTY_TYPE_CONFIGS } from '../../engine/values/propertyTypes';
import styles from '../../views/columnMenus/menus.module.css';
import type { PropertyListActions } from './PropertiesPanel';
import { PropertyActionMenu } from './PropertyActionMenu';

interface SortablePropertyRowProps extends PropertyListActions {
  property: SchemaProperty;
  index: number;
  isTitle: boolean;
  /** Whether the view can show or hide it; undefined where that holds for none. */
  isChoosable: boolean | undefined;
  /**
   * The checkbox is ticked only if the property is choosable as well, so a visible one that the
   * view cannot toggle shows an empty, disabled box.
   */
  isVisible: boolean;
  isFirst: boolean;
  isLast: boolean;
  isMenuOpen: boolean;
  /**
   * Receives the wanted state, not a bare signal: the button sends the opposite of isMenuOpen, and
   * closing the menu sends false.
   */
  onToggleMenu: (isOpen: boolean) => void;
}

export function SortablePropertyRow({
  property,
  index,
  isTitle,
  isChoosable,
  isVisible,
  isFirst,
  isLast,
  isMenuOpen,
  onToggleMenu,
  ...actions
}: SortablePropertyRowProps) {
  const name = property.property_name;
  const id = property.property_id;
  // A type without a configuration shows its raw name instead.
  const typeName = PROPERTY_TYPE_CONFIGS[property.property_type]?.name ?? property.property_type;
  // The whole row moves, but handleRef limits the grip to the handle, so the checkbox and the menu
  // button keep their own clicks. The index must be the row's place in the list as shown, because
  // the panel uses it at the end of a drag to look up the target. Disabling it for the title keeps
  // that row in place.
  const { ref, handleRef, isDragSource } = useSortable({ id, index, disabled: isTitle });
  // The menu gets a function that reads this ref when asked, not the element itself, which does
  // not exist yet during the first render.
  const opener = useRef<HTMLButtonElement>(null);
  return (
    <div ref={ref} className={cx(styles.property, isDragSource && styles.dragged)}>
      <button
        ref={handleRef}
        type="button"
        className={styles.handle}
        disabled={isTitle}
        aria-label={isTitle ? `${name} cannot be reordered` : `Drag ${name}`}
      >
        <GripVertical aria-hidden />
      </button>
      {isChoosable !== undefined && (
        <Checkbox
          aria-label={`Toggle ${name} visibility`}
          checked={isVisible && isChoosable}
          disabled={isTitle || !isChoosable}
          onCheckedChange={() => void actions.onToggleProperty(id)}
        />
      )}
      <span className={styles.icon} aria-hidden>
        <PropertyTypeIcon type={property.property_type} />
      </span>
      <span className={styles.propertyName}>
        {name}
        <small>{isTitle && isChoosable ? 'Always shown' : typeName}</small>
      </span>
      <button
        ref={opener}
        type="button"
        className={styles.more}
        aria-label={`Property actions for ${name}`}
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        onClick={() => onToggleMenu(!isMenuOpen)}
      >
        <Ellipsis aria-hidden />
      </button>
      {isMenuOpen && (
        <PropertyActionMenu
          {...actions}
          property={property}
          isTitle={isTitle}
          isChoosable={isChoosable}
          isVisible={isVisible}
          isFirst={isFirst}
          isLast={isLast}
          anchor={() => opener.current}
          onClose={() => onToggleMenu(false)}
        />
      )}
    </div>
  );
}
