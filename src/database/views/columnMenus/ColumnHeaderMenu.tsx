/*
 * Builds the menu of a column's actions: sorting, editing, hiding, duplicating and deleting. It
 * does none of these itself but passes the property to the matching callback. To place itself it
 * starts from a hidden marker in the header cell and searches there for the button that opens the
 * menu, so the header needs to hand over no ref. Being rendered means being open, and the parent
 * removes it on onClose.
 */
import { ArrowDown, ArrowUp, Copy, EyeOff, PenLine, Trash2 } from 'lucide-react';
import { useRef } from 'react';
import { AnchoredMenu, DropdownMenuItem, DropdownMenuSeparator } from '../../../kit';
import type { SchemaProperty, SortDirection } from '../../../shared/databaseTypes';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { isSystemProperty } from '../../engine/rows/rows';
import styles from './menus.module.css';

interface ColumnHeaderMenuProps {
  property: SchemaProperty;
  /**
   * What this and the following callbacks return is dropped, so whoever passes them has to handle
   * a failure of their work.
   */
  onSort: (property: SchemaProperty, direction: SortDirection) => unknown;
  onEditProperty: (property: SchemaProperty) => unknown;
  onHideProperty: (property: SchemaProperty) => unknown;
  onDuplicateProperty: (property: SchemaProperty) => unknown;
  onDeleteProperty: (property: SchemaProperty) => unknown;
  onClose: () => void;
}

const PLACE = { margin: 8, gap: 2, align: 'end' } as const;

/** What can be done to a column. It stands in the header cell, beside the button that opens it. */
export function ColumnHeaderMenu({ property, onClose, ...props }: ColumnHeaderMenuProps) {
  // Marks the place in the document where this component was rendered. It is hidden and has no box
  // of its own, so it is a start for the search and not an anchor.
  const marker = useRef<HTMLSpanElement>(null);
  // A property without a name still gives the menu's heading and descriptions a word to use.
  const name = property.property_name || 'Property';
  // The title column can be sorted, edited and hidden, but neither duplicated nor deleted. System
  // properties can be duplicated but not deleted.
  const isTitle = property.property_type === 'title';
  // Takes the first element in the header cell that announces a menu, so another such button
  // placed before the opener would become the anchor. Outside a header cell, or without such a
  // button, the marker's parent is used, and null before the marker is mounted.
  const opener = () =>
    marker.current?.closest('th')?.querySelector<HTMLElement>('[aria-haspopup="menu"]') ??
    marker.current?.parentElement ??
    null;

  return (
    <>
      <span ref={marker} hidden />
      <AnchoredMenu
        label={`Column actions for ${name}`}
        anchor={opener}
        placement={PLACE}
        width={220}
        className="notion-db-property-menu-dropdown"
        onClose={onClose}
      >
        <div className={styles.heading}>
          <span className={styles.icon} aria-hidden>
            <PropertyTypeIcon type={property.property_type} />
          </span>
          <span className={styles.name}>{name}</span>
        </div>
        <DropdownMenuItem
          icon={<ArrowUp size={14} />}
          aria-description={`Sort ${name} ascending`}
          onClick={() => void props.onSort(property, 'asc')}
        >
          Sort ascending
        </DropdownMenuItem>
        <DropdownMenuItem
          icon={<ArrowDown size={14} />}
          aria-description={`Sort ${name} descending`}
          onClick={() => void props.onSort(property, 'desc')}
        >
          Sort descending
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem
          icon={<PenLine size={14} />}
          aria-description={`Edit ${name} property`}
          onClick={() => void props.onEditProperty(property)}
        >
          Edit property
        </DropdownMenuItem>
        <DropdownMenuItem
          icon={<EyeOff size={14} />}
          aria-description={`Hide ${name} property in this view`}
          onClick={() => void props.onHideProperty(property)}
        >
          Hide in view
        </DropdownMenuItem>
        <DropdownMenuItem
          icon={<Copy size={14} />}
          aria-description={`Duplicate ${name} property`}
          disabled={isTitle}
          onClick={() => void props.onDuplicateProperty(property)}
        >
          Duplicate property
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem
          icon={<Trash2 size={14} />}
          destructive
          aria-description={`Delete ${name} property`}
          disabled={isTitle || isSystemProperty(property)}
          onClick={() => void props.onDeleteProperty(property)}
        >
          Delete property
        </DropdownMenuItem>
      </AnchoredMenu>
    </>
  );
}
