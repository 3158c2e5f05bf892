import { ArrowDown, ArrowLeft, ArrowRight, ArrowUp, Copy, EyeOff, PenLine, Settings2, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import { AnchoredMenu, DropdownMenuItem, DropdownMenuSeparator } from '../../../kit';
import { InlineRename } from '../../../kit/InlineRename';
import type { PropertyType, SchemaProperty, SortDirection } from '../../../shared/databaseTypes';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { isSystemProperty } from '../../engine/rows/rows';
import { canChangeType } from '../../engine/values/canChangeType';
import styles from './menus.module.css';
import { TypeItems } from './TypeItems';

interface ColumnHeaderMenuProps {
  property: SchemaProperty | null | undefined;
  onSort: (property: SchemaProperty, direction: SortDirection) => unknown;
  /** Opens the property's settings; without it, the menu has no entry for them. */
  onEditProperty?: (property: SchemaProperty) => unknown;
  onRenameProperty?: (property: SchemaProperty, name: string) => unknown;
  onChangeType?: (property: SchemaProperty, type: PropertyType) => unknown;
  /** The columns beside this one that it can change places with. */
  leftId?: string | null;
  rightId?: string | null;
  onMoveProperty?: (propertyId: string, targetId: string) => unknown;
  onHideProperty: (property: SchemaProperty) => unknown;
  onDuplicateProperty: (property: SchemaProperty) => unknown;
  onDeleteProperty: (property: SchemaProperty) => unknown;
  onClose: () => void;
}

const PLACE = { margin: 8, gap: 2, align: 'end' } as const;

/** What can be done to a column. It stands in the header cell, beside the button that opens it. */
export function ColumnHeaderMenu(props: ColumnHeaderMenuProps) {
  const { property, onClose } = props;
  const marker = useRef<HTMLSpanElement>(null);
  const [isChoosingType, setChoosingType] = useState(false);
  const [isRenaming, setRenaming] = useState(false);
  if (!property) return null;

  const name = property.property_name || property.name || 'Property';
  const isTitle = property.property_type === 'title';
  const icon = <PropertyTypeIcon type={property.property_type} />;
  const run = (action: ((property: SchemaProperty) => unknown) | undefined) => () => void action?.(property);
  const opener = () =>
    marker.current?.closest('th')?.querySelector<HTMLElement>('[aria-haspopup="menu"]') ??
    marker.current?.parentElement ??
    null;

  return (
    <>
      <span ref={marker} hidden />
      <AnchoredMenu
        key={isChoosingType ? 'types' : 'actions'}
        label={isChoosingType ? `Type of ${name}` : `Column actions for ${name}`}
        anchor={opener}
        placement={PLACE}
        width={220}
        className="notion-db-property-menu-dropdown"
        onClose={onClose}
      >
        {isChoosingType ? (
          <TypeItems
            groups={['basic', 'select', 'people-files']}
            renderItem={({ type, label }, typeIcon) => (
              <DropdownMenuItem
                role="menuitemradio"
                aria-checked={type === property.property_type}
                icon={typeIcon}
                onClick={() => type !== property.property_type && void props.onChangeType?.(property, type)}
              >
                {label}
              </DropdownMenuItem>
            )}
          />
        ) : (
          <>
            <div className={styles.heading}>
              <span className={styles.icon} aria-hidden>
                {icon}
              </span>
              {isRenaming ? (
                <InlineRename
                  name={name}
                  aria-label={`New name of ${name}`}
                  className={styles.rename}
                  onRename={(next) => void props.onRenameProperty?.(property, next)}
                  onFinish={onClose}
                />
              ) : (
                <span className={styles.name}>{name}</span>
              )}
            </div>
            {props.onRenameProperty && (
              <DropdownMenuItem
                icon={<PenLine size={14} />}
                aria-label={`Rename ${name} property`}
                closeOnClick={false}
                onClick={() => setRenaming(true)}
              >
                Rename
              </DropdownMenuItem>
            )}
            {props.onChangeType && (
              <DropdownMenuItem
                icon={icon}
                aria-label={`Change type of ${name} property`}
                disabled={!canChangeType(property)}
                closeOnClick={false}
                onClick={() => setChoosingType(true)}
              >
                Change type
              </DropdownMenuItem>
            )}
            {props.onEditProperty && (
              <DropdownMenuItem
                icon={<Settings2 size={14} />}
                aria-label={`Edit ${name} property`}
                onClick={run(props.onEditProperty)}
              >
                Edit property
              </DropdownMenuItem>
            )}
            {(props.onRenameProperty || props.onChangeType) && <DropdownMenuSeparator />}
            <DropdownMenuItem
              icon={<ArrowUp size={14} />}
              aria-label={`Sort ${name} ascending`}
              onClick={run((sorted) => props.onSort(sorted, 'asc'))}
            >
              Sort ascending
            </DropdownMenuItem>
            <DropdownMenuItem
              icon={<ArrowDown size={14} />}
              aria-label={`Sort ${name} descending`}
              onClick={run((sorted) => props.onSort(sorted, 'desc'))}
            >
              Sort descending
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            {props.onMoveProperty &&
              (
                [
                  ['left', <ArrowLeft key="left" size={14} />, props.leftId],
                  ['right', <ArrowRight key="right" size={14} />, props.rightId],
                ] as const
              ).map(([side, arrow, targetId]) => (
                <DropdownMenuItem
                  key={side}
                  icon={arrow}
                  aria-label={`Move ${name} property ${side}`}
                  disabled={!targetId}
                  onClick={run(({ property_id }) => targetId && props.onMoveProperty?.(property_id, targetId))}
                >
                  Move {side}
                </DropdownMenuItem>
              ))}
            <DropdownMenuItem
              icon={<EyeOff size={14} />}
              aria-label={`Hide ${name} property in this view`}
              onClick={run(props.onHideProperty)}
            >
              Hide in view
            </DropdownMenuItem>
            <DropdownMenuItem
              icon={<Copy size={14} />}
              aria-label={`Duplicate ${name} property`}
              disabled={isTitle}
              onClick={run(props.onDuplicateProperty)}
            >
              Duplicate property
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem
              icon={<Trash2 size={14} />}
              destructive
              aria-label={`Delete ${name} property`}
              disabled={isTitle || isSystemProperty(property)}
              onClick={run(props.onDeleteProperty)}
            >
              Delete property
            </DropdownMenuItem>
          </>
        )}
      </AnchoredMenu>
    </>
  );
}
