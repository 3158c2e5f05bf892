/*
 * Draws the heading row: one cell per column, the first of them for the title, and a last cell
 * that adds properties. Which menu is open and which new name is being typed lie in the panels
 * store, so the parts steer each other without passing props. After a property is added, the
 * changed column ids make the last cell scroll the new heading into view, and the heading named in
 * the store shows a field for its name. Only the title cell holds the select-all checkbox; the
 * others have a menu button and can be dragged by their name.
 */
import { ChevronDown, Plus } from 'lucide-react';
import { memo, useEffect, useLayoutEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { handOverFocus, leaveFocusTo } from '../../../kit/hand/focusHandover';
import { dragHandle } from '../../../kit/hand/pressToDrag';
import { isCatchingTyping, takeKeysFor, typeAgain } from '../../../kit/hand/typedAhead';
import { InlineRename } from '../../../kit/InlineRename';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { getRowSelectionState } from '../../engine/layouts/selection';
import { entriesInSight } from '../../session/rows/collapsedGroups';
import { useDatabaseSession } from '../../session/session';
import { AddPropertyMenu } from '../columnMenus/AddPropertyMenu';
import { ColumnHeaderMenu } from '../columnMenus/ColumnHeaderMenu';
import { startColumnResize } from './columnResize';
import styles from './table.module.css';
import { useColumnHandle } from './tableDrag';

/** Selects all rows in sight; there while a row is selected, or the pointer is over the table. */
function SelectAll() {
  const { selection, display, views, actions } = useDatabaseSession();
  const selectedIds = useStore(selection, (state) => state.selectedIds);
  // Reduced to a boolean, so moving the pointer from one row to the next does not render this
  // again.
  const isHovering = useStore(selection, (state) => state.isHeadHovered || state.hoveredRowId !== null);
  const all = useStore(display, (state) => state.entries);
  // Rows inside collapsed groups are left out, so the state of the checkbox speaks only for what
  // can be seen.
  const entries = entriesInSight(all, useStore(views));
  // This return has to follow the store hooks, since React needs the same hooks in the same order
  // at each render.
  if (selectedIds.size === 0 && !isHovering) return null;
  // The selection state is worked out from ids, so the properties are passed empty.
  const rows = entries.flatMap((entry) => (entry.kind === 'row' ? [{ id: entry.id, properties: {} }] : []));
  const { selectableRowCount, checked, indeterminate } = getRowSelectionState(selectedIds, rows);
  if (selectableRowCount === 0) return null;
  return (
    <input
      type="checkbox"
      className="notion-select-all-checkbox"
      aria-label="Select all rows"
      ref={(element) => {
        // React has no prop for the half-checked state; it exists only on the element. The inline
        // ref is a new function at each render, so it runs again and keeps the state current.
        if (element) element.indeterminate = indeterminate;
      }}
      checked={checked}
      onChange={actions.selectAllRows}
    />
  );
}

interface SortableHeaderCellProps {
  propertyId: string;
  isTitle: boolean;
}

/** A new column's name is selected: what is typed next replaces it. */
function NewName({ property: { property_id, property_name } }: { property: SchemaProperty }) {
  const { panels, actions } = useDatabaseSession();
  // An effect runs once the field is in the document, which the keys held for this property need.
  // The void keeps the effect from returning a value that React would take for a cleanup.
  useEffect(() => void typeAgain(takeKeysFor(property_id)), [property_id]);
  return (
    <InlineRename
      className={styles.headerField}
      aria-label="Property name"
      name={property_name ?? ''}
      onPointerDown={(event) => event.stopPropagation()}
      onRename={(name) => void actions.renameProperty(property_id, name)}
      onKeyDownCapture={({ key, currentTarget }) => {
        // Caught on the way down, before the field itself handles the key and finishes. Leaving
        // the field in another way, such as by a click, does not send the focus to the add button.
        if (key !== 'Enter' && key !== 'Escape') return;
        // Found now, while the field is still in the document. The row outlives the field, so the
        // button can be looked up from it later.
        const row = currentTarget.closest('tr');
        leaveFocusTo(() => row?.querySelector('.notion-db-add-column button'));
      }}
      onFinish={() => panels.setState({ namedPropertyId: null })}
    />
  );
}

const SortableHeaderCell = memo(function SortableHeaderCell({ propertyId, isTitle }: SortableHeaderCellProps) {
  const { schema, panels, actions, views } = useDatabaseSession();
  const property = useStore(schema, (state) => state.byId.get(propertyId));
  // The store holds one id for the whole table, so opening the menu of one column closes that of
  // another.
  const isMenuOpen = useStore(panels, (state) => state.columnMenuId === propertyId);
  const isNamed = useStore(panels, (state) => state.namedPropertyId === propertyId);
  // Hooks may not be skipped, so the title asks for a handle too, but it is not attached below.
  const handle = useColumnHandle(propertyId, isTitle);
  if (!property) return <th />;
  // An empty name also falls back, so the labels built from it are never blank.
  const name = property.property_name || 'Property';
  const closeMenu = () => panels.setState({ columnMenuId: null });
  return (
    <th
      data-property-id={propertyId}
      scope="col"
      aria-label={name}
      className={cx('notion-db-header-cell', isTitle && 'title-header')}
    >
      <div className={styles.header}>
        {isTitle && (
          <span className={styles.gutter}>
            <SelectAll />
          </span>
        )}
        <div
          ref={isTitle ? undefined : handle}
          className={cx(!isTitle && `notion-db-header-drag-activator ${styles.dragName}`, styles.headerName)}
        >
          <span className={styles.typeIcon} aria-hidden>
            <PropertyTypeIcon type={property.property_type} />
          </span>
          <span data-name className={styles.headerText}>
            {name}
          </span>
          {isNamed && <NewName property={property} />}
        </div>
        {!isTitle && (
          <button
            type="button"
            className={styles.headerMenu}
            aria-label={`Open column actions for ${name}`}
            aria-haspopup="menu"
            aria-expanded={isMenuOpen}
            onPointerDown={(event) => event.stopPropagation()}
            onClick={() => panels.setState({ columnMenuId: isMenuOpen ? null : propertyId })}
          >
            <ChevronDown size={14} aria-hidden />
          </button>
        )}
        {isMenuOpen && (
          <ColumnHeaderMenu
            property={property}
            onSort={actions.sortByColumn}
            onEditProperty={actions.openPropertyDialog}
            onHideProperty={({ property_id }) => void actions.toggleProperty(property_id)}
            onDuplicateProperty={actions.duplicateProperty}
            onDeleteProperty={() => panels.setState({ propertyToDelete: property })}
            onClose={closeMenu}
          />
        )}
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a line of the list could not be dragged */}
      <div
        ref={dragHandle}
        role="separator"
        aria-orientation="vertical"
        aria-label={`Resize ${name} column`}
        title={`Resize ${name} column`}
        className={styles.resize}
        onPointerDown={(event) => startColumnResize(event, { property, isTitle, views, actions })}
      />
    </th>
  );
});

/**
 * Scrolls by the smallest distance that brings an element into view, and not at all when it is
 * there already.
 */
const NEAREST = { block: 'nearest', inline: 'nearest' } as const;

function AddPropertyCell({ columnIds }: { columnIds: readonly string[] }) {
  const { panels, actions } = useDatabaseSession();
  const isOpen = useStore(panels, (state) => state.isAddPropertyMenuOpen);
  const button = useRef<HTMLButtonElement>(null);
  // The columns as of the last layout, against which the effect tells which one is new. On mount
  // both lists are the same, so nothing counts as new.
  const shownIds = useRef(columnIds);
  useLayoutEffect(() => {
    // Going from a, b to a, b, c gives 2. Removing or reordering columns gives -1, and the table
    // does not scroll.
    const newColumn = columnIds.findIndex((id) => !shownIds.current.includes(id));
    // Must be stored before the return below. Otherwise a column that came while nobody was typing
    // would still count as new at the next change.
    shownIds.current = columnIds;
    // Whoever has just asked for it here may type its name already.
    if (newColumn < 0 || !isCatchingTyping()) return;
    // The new column moves the button out of sight. Most stand beside it, but dates and authors of rows do not.
    button.current?.scrollIntoView?.(NEAREST);
    // Header cells stand in the order of the column ids, so the index also finds the cell among
    // the row's children. This scroll comes last, so the new column wins if both do not fit.
    button.current?.closest('tr')?.children[newColumn]?.scrollIntoView?.(NEAREST);
  }, [columnIds]);
  return (
    <th className="notion-db-add-column" colSpan={2}>
      <button
        ref={button}
        type="button"
        className={styles.addProperty}
        title="Add a property"
        aria-label="Add a property"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => panels.setState({ isAddPropertyMenuOpen: !isOpen })}
      >
        <Plus size={16} aria-hidden />
      </button>
      <AddPropertyMenu
        showPropertyMenu={isOpen}
        addProperty={(...chosen) => {
          // The menu closes, and would take the focus with it.
          button.current?.focus({ preventScroll: true });
          return actions.addPropertyFromMenu(...chosen);
        }}
        onClose={() => panels.setState({ isAddPropertyMenuOpen: false })}
        anchorRef={button}
      />
    </th>
  );
}

/**
 * The first id is taken for the title, so the caller has to pass the title column first.
 */
export const TableHeader = memo(function TableHeader({ columnIds }: { columnIds: readonly string[] }) {
  return (
    <thead ref={handOverFocus}>
      <tr>
        {columnIds.map((id, index) => (
          <SortableHeaderCell key={id} propertyId={id} isTitle={index === 0} />
        ))}
        <AddPropertyCell columnIds={columnIds} />
      </tr>
    </thead>
  );
});
