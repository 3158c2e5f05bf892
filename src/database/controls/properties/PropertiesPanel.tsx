/*
 * Shows the properties of a database in a popover, where they can be searched, ticked as visible,
 * dragged into order and opened for further actions. The search narrows the list, and row indexes,
 * first and last marks and drop targets all count within that narrowed list. Each change goes out
 * through a callback, and the panel shows its outcome when new props arrive. Scrolling during a
 * drag starts with the drag and has to be ended both when it finishes and when the panel unmounts.
 */
import { AutoScroller, defaultPreset } from '@dnd-kit/dom';
import { DragDropProvider, type DragEndEvent } from '@dnd-kit/react';
import { isSortable } from '@dnd-kit/react/sortable';
import { Plus, Search, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { Popover, PopoverSeparator } from '../../../kit';
import { scrollHeldList } from '../../../kit/edgeScroll';
import { HANDLE_SENSORS } from '../../../kit/hand/dragSensors';
import popup from '../../../kit/popup.module.css';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { filterPropertiesByQuery, getTitleOrFirstPropertyId } from '../../engine/layouts/visibility';
import styles from '../../views/columnMenus/menus.module.css';
import { scrollParentOf } from '../../views/scrolling/scrollParentOf';
import { SortablePropertyRow } from './SortablePropertyRow';

/**
 * What can be done to a single property. The panel gathers these handlers in a rest parameter and
 * spreads them through the row into the row's menu, so a handler added here gets there without
 * changes in between.
 */
export interface PropertyListActions {
  onToggleProperty: (propertyId: string) => unknown;
  /** Opens the property dialog. */
  onEditProperty: (property: SchemaProperty) => unknown;
  onDuplicateProperty?: (property: SchemaProperty) => unknown;
  onDeleteProperty?: (property: SchemaProperty) => unknown;
  onMoveProperty?: (propertyId: string, direction: 'up' | 'down') => unknown;
}

interface PropertiesPanelProps extends PropertyListActions {
  isOpen: boolean;
  onClose: () => void;
  /** The button that it hangs under. */
  anchor: () => HTMLElement | null;
  properties: readonly SchemaProperty[];
  /** Those that the view can show or hide. */
  choosablePropertyIds: readonly string[];
  visiblePropertyIds: readonly string[];
  /** Puts one property at the place of another. */
  onReorderProperty: (movedId: string, targetId: string) => unknown;
  /** Opens the settings of a new property. */
  onAddProperty: () => unknown;
  onShowAllProperties: () => unknown;
  onHideAllProperties: () => unknown;
}

/** The package's own scrolling runs away from whoever means the last entry in sight. */
const PLUGINS = defaultPreset.plugins.filter((plugin) => plugin !== AutoScroller);

const PLACE = { margin: 10, gap: 4, align: 'end' } as const;

/** All properties of a database: which of them the view shows, their order, and what can be done to each. */
export function PropertiesPanel({ isOpen, ...props }: PropertiesPanelProps) {
  // The query and the open row menu live in OpenPanel, so mounting it only while open makes each
  // opening start with an empty search and no menu.
  return isOpen ? <OpenPanel {...props} /> : null;
}

function OpenPanel({
  onClose,
  anchor,
  properties,
  choosablePropertyIds,
  visiblePropertyIds,
  onReorderProperty,
  onAddProperty,
  onShowAllProperties,
  onHideAllProperties,
  ...actions
}: Omit<PropertiesPanelProps, 'isOpen'>) {
  const [query, setQuery] = useState('');
  // A single id for the whole panel, so opening one row's menu closes that of another.
  const [menuId, setMenuId] = useState<string | null>(null);
  // Taken from the full list, not the searched one; otherwise a search that hides the title could
  // make another property count as it.
  const titleId = getTitleOrFirstPropertyId(properties);
  const shown = filterPropertiesByQuery(properties, query);
  /** Nothing can move above the title. */
  const firstMovable = shown[0]?.property_id === titleId ? 1 : 0;
  // Without choosable properties the bulk buttons vanish, and each row gets undefined instead of
  // false, which removes its checkbox rather than disabling it.
  const hasTicks = choosablePropertyIds.length > 0;
  const others = choosablePropertyIds.filter((id) => id !== titleId);
  // The title is left out of both lists because it cannot be hidden. With four choosable
  // properties and only the title visible, others has 3 entries and visible has 0, so "Hide all"
  // is disabled and "Show all" is not. Visible ids that are not choosable do not count.
  const visible = others.filter((id) => visiblePropertyIds.includes(id));

  // Holds the function that stops the current scrolling. It starts as one that does nothing, so it
  // can be called even if no drag has begun.
  const endScrolling = useRef(() => {});
  // Covers a panel that closes in the middle of a drag. The ref is read at unmount, so it stops
  // the scrolling started last.
  useEffect(() => () => endScrolling.current(), []);
  const onDragEnd = ({ canceled, operation: { source } }: DragEndEvent) => {
    // Comes before the check for a cancelled drag, since scrolling must stop in that case too.
    endScrolling.current();
    if (canceled || !isSortable(source)) return;
    // The drag has moved source.index, but shown still has the old order, so this finds the
    // property whose place is being taken. With Name, Stage, Area and Tags, dragging Tags from 3
    // to 1 reports Tags with Stage as its target. A row dropped where it started reports nothing.
    const target = shown[source.index];
    if (source.index !== source.initialIndex && target) void onReorderProperty(String(source.id), target.property_id);
  };

  return (
    <Popover
      label="Properties"
      anchor={anchor}
      placement={PLACE}
      width="min(320px, 100vw - 20px)"
      className="notion-db-property-menu-dropdown"
      initialFocus="input"
      backdrop="Close properties menu"
      onClose={onClose}
    >
      <div className={styles.heading}>Properties</div>
      <div className={popup.search}>
        <Search aria-hidden />
        <input
          type="text"
          placeholder="Search properties"
          aria-label="Search properties"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        {query && (
          <button type="button" aria-label="Clear property search" title="Clear search" onClick={() => setQuery('')}>
            <X aria-hidden />
          </button>
        )}
      </div>
      <button type="button" className={popup.line} onClick={() => void onAddProperty()}>
        <Plus className={styles.icon} aria-hidden />
        New property
      </button>
      {hasTicks && (
        <fieldset className={styles.bulk} aria-label="Bulk property visibility">
          <button
            type="button"
            aria-label="Show all database properties in this view"
            disabled={visible.length === others.length}
            onClick={() => void onShowAllProperties()}
          >
            Show all
          </button>
          <button
            type="button"
            aria-label="Hide all non-title database properties in this view"
            disabled={visible.length === 0}
            onClick={() => void onHideAllProperties()}
          >
            Hide all
          </button>
        </fieldset>
      )}
      <PopoverSeparator />
      <DragDropProvider
        sensors={HANDLE_SENSORS}
        plugins={PLUGINS}
        onDragStart={({ operation: { source } }, { dragOperation: { position } }) => {
          if (!source?.element) return;
          const list = scrollParentOf(source.element);
          // The starting height is fixed, while the current one is passed as a function, because
          // the pointer keeps moving after this handler has returned.
          endScrolling.current = scrollHeldList(list, position.initial.y, () => position.current.y);
        }}
        onDragEnd={onDragEnd}
      >
        {shown.map((property, index) => {
          // With the title on top firstMovable is 1, so rows 0 and 1 both count as first and
          // neither can move up. If a search hides the title it is 0, and only the top row counts.
          const id = property.property_id;
          return (
            <SortablePropertyRow
              {...actions}
              key={id}
              property={property}
              index={index}
              isTitle={id === titleId}
              isChoosable={hasTicks ? choosablePropertyIds.includes(id) : undefined}
              isVisible={visiblePropertyIds.includes(id)}
              isFirst={index <= firstMovable}
              isLast={index === shown.length - 1}
              isMenuOpen={menuId === id}
              onToggleMenu={(isMenuOpen) => setMenuId(isMenuOpen ? id : null)}
            />
          );
        })}
      </DragDropProvider>
      {shown.length === 0 && <p className={styles.nothing}>No matching properties</p>}
    </Popover>
  );
}
